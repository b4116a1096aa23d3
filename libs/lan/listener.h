// This PC's ear on the local network. It answers discovery and questions about the PC itself; everything else that is
// well-formed, allowed and not too frequent goes to the host as a LanEvent.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "lan/allow.h"
#include "lan/events.h"

namespace qz::lan {

// What the host may change at any time. It outlives the listener.
struct ListenerRules {
    std::vector<lan_allow::Cidr> allowed;  // empty: every private address
    std::optional<std::string> number;     // this PC's, as it is shown
    bool visible = false;                  // answers discovery and questions about the PC
    bool direct = false;                   // takes session requests
    std::set<Address> known;               // of devices that had sessions here: strangers don't use up their share
    std::set<std::string> devices;         // their fingerprints: nor does whoever only forges the address of one
    // Whether a session of this name has begun. Nothing: any may have.
    std::function<bool(std::string_view session_id)> expects;
};

class LanListener {
public:
    using Collect = std::function<proto::DiagnosticsCard()>;  // runs on the pool

    static Result<LanListener> start(Loop& loop, std::uint16_t port, std::string_view pc_name,
                                     const ListenerRules& rules, LanEvents events, Pool& pool, Collect collect);
    LanListener(LanListener&&) noexcept = default;
    LanListener& operator=(LanListener&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~LanListener();

    Endpoint address() const;
    // Answers leave from the port that was asked, and from the address (From::own). A lost one is asked for again.
    void send(const Endpoint& to, ByteView datagram, const Address& own) const;

private:
    struct State;
    explicit LanListener(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;
};

// How many datagrams of a kind are handled within a second: of each source, and of all together.
template <class Source>
class LanRateBook {
public:
    explicit LanRateBook(std::size_t of_one, std::size_t of_all = SIZE_MAX) : of_one_(of_one), of_all_(of_all) {}
    // Counts the datagram when it may be handled.
    bool rate_ok(const Source& source) {
        const auto now = Clock::now();
        if (now - since_ >= 1s) {
            since_ = now;
            handled_ = 0;
            sources_.clear();
        }
        if (handled_ >= of_all_ || sources_[source] >= of_one_) return false;
        ++handled_;
        ++sources_[source];
        return true;
    }

private:
    std::size_t of_one_, of_all_, handled_ = 0;
    std::map<Source, std::size_t> sources_;
    Instant since_{};
};

// A PC's name and number as discovery shows them: no control characters, at most 40 characters; nine digits or nothing.
std::string discovery_name(std::string_view text);
std::optional<std::string> discovery_id(std::string_view text);

}  // namespace qz::lan
