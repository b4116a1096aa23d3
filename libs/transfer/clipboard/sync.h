// Keeps this PC's clipboard in step with those of the peers: what the person copies here goes to every session that
// may have it; what a peer copied comes to this clipboard and isn't sent on as if it were new. What lay there before
// stays: before the session began, or another person came to the screen.
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "proto/cipher.h"
#include "proto/clipboard.h"
#include "proto/policy.h"
#include "transfer/clipboard/files_out.h"
#include "transfer/clipboard/image_out.h"
#include "transfer/clipboard/text_out.h"
#include "transfer/clipboard/worker.h"

namespace qz::clip {

using SharedValue = std::shared_ptr<const Value>;

// What is under way between the clipboards of one session. It lives as long as the session.
struct Exchange {
    // From the peer
    proto::TextAssembly text_parts;
    proto::ImageAssembly image_parts;
    std::optional<proto::ClipText2Assembly> text;
    bool text_delivered = false;

    // To the peer
    std::optional<ClipText2Out> text_out;
    std::optional<ImageOut> image_out;
    std::optional<FilesOut> files_out;
    bool only_text_parts = false;  // an older peer

    // The look at this clipboard that found what lay there when the session began: only what is copied later goes out.
    // 0 for a session that comes back.
    std::optional<std::uint64_t> since;
    std::uint64_t known = 0;  // the mark of what lies at the peer, too, as far as we know
    // Copied while files were on their way, which will replace it there, or without a road: it goes out afterwards.
    SharedValue later;
    bool refusal_noted = false;
};

// One session as it stands at the moment of a call.
struct Peer {
    std::uint64_t session;  // never that of another one
    Exchange& exchange;
    bool incoming;         // the peer works on this PC
    bool viewed = false;   // its PC is the one that the person here looks at
    bool beside = false;   // that of another session, too, which gets the files that are copied here
    bool connected;        // let in, not held back, and with a road
    std::uint32_t rights;  // proto::policy::Right
    std::size_t room;      // messages that the road takes now
    std::function<bool(proto::Channel, ByteView)> send;
    std::function<void(const std::string&)> note;  // in the session's action log
    std::function<void(const std::string&)> tell;  // to the person here
    // For single messages that no peer acknowledges, and for long rows.
    std::function<bool(proto::Channel, ByteView)> send_surely = send, send_blindly = send;
    std::size_t blind_room = room;
    double loss = 0;          // share of the messages that the road loses; 0 where none ever gets lost
    bool away = false;        // it can't be reached just now
    bool gets_later = false;  // what is copied now: another road is searched, or the specialist isn't in there yet
    bool gets_file = false;   // another one: copied ones wait for it
    Instant heard = Clock::now();

    bool ready() const { return connected && rights & proto::policy::clipboard; }
};
using Peers = std::span<const Peer>;  // all sessions

// Belongs to the loop thread. Its functions never wait.
class Sync {
public:
    struct Setup {
        std::function<transfer::Worker()> threads;  // for the files of one copy, of which a dead drive may keep some
        std::function<std::uint32_t()> next_file;   // the number of the next file that goes the older way
        std::function<bool()> files_allowed;        // whether this PC takes any
        std::unique_ptr<Access> clipboard = clipboard_access();
    };
    explicit Sync(Setup setup);
    ~Sync();

    // Does what is due, and says how soon to call again.
    Clock::duration step(Peers peers);

    // A payload of the clipboard channel from a ready peer. True when something that he copied is whole with it.
    bool take(const Peer& peer, ByteView payload);
    // Puts what a peer copied into this clipboard, within seconds; false when it is nothing that a clipboard takes.
    bool accept(const Peer& peer, Value value);
    bool takes_files(const Peer& peer) const;  // whether files from this peer may be put there

    bool to_viewed = true;  // whether this clipboard is also in step with that of a viewed PC

private:
    using May = bool (Sync::*)(const Peer&) const;
    struct Pending {
        Value value;
        std::uint64_t from;
        Instant received;
    };
    struct InFlight {
        Grant grant;
        std::uint64_t session;  // for which it is done
        May may;                // as long as this holds for it
        bool write;
    };
    struct News {
        SharedValue content;  // null when it can't travel
        std::uint64_t look;
    };

    bool in_step(const Peer& peer) const;
    bool reads(const Peer& peer) const;  // what is copied here
    bool reads_files(const Peer& peer) const;
    May may_read(const SharedValue& content) const;
    May may_write(const Value& value) const;

    void forget_lost(Peers peers, Instant now);
    void follow_screen(Peers peers);
    bool take_output(Peers peers);
    void take_found(Found found);
    void start_next(Peers peers, Instant now);
    void start(Command command, std::uint64_t session, May may, Clock::duration time);

    std::vector<const Peer*> readers(Peers peers) const;
    void publish(Peers peers);
    void send(const Peer& peer, const SharedValue& content);
    void send(const Peer& peer, const Text& value);
    bool send_on(const Peer& peer);
    bool send_files(const Peer& peer);
    void send_later(const Peer& peer);
    std::optional<std::string> take(const Peer& peer, const proto::ClipText2& message);

    Setup setup_;
    std::optional<Pending> pending_;  // from a peer
    std::optional<InFlight> in_flight_;
    std::optional<News> found_;  // here
    std::uint64_t lies_ = 0;     // the mark of what the last look found
    std::uint64_t looks_ = 0;
    std::optional<std::uint64_t> at_screen_;  // the person's logon
    Instant next_read_, next_publication_, stepped_;
    std::uint32_t parts_id_ = 1, text_id_ = 1;
    Worker worker_;
};

}  // namespace qz::clip
