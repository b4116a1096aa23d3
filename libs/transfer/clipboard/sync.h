// Keeps this PC's clipboard in step with those of the peers: what the person copies here goes to every session that
// may have it, what a peer copied comes to this clipboard and isn't sent on as if it were new.
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "proto/clipboard.h"
#include "proto/files.h"
#include "proto/pack.h"
#include "proto/policy.h"
#include "transfer/clipboard/text_out.h"
#include "transfer/clipboard/worker.h"

namespace qz::clip {

// What is under way between the two clipboards of one session. It lives as long as the session.
struct Exchange {
    // From the peer
    proto::TextAssembly text_parts;
    proto::ImageAssembly image_parts;
    std::optional<proto::ClipText2Assembly> text;
    bool text_delivered = false;

    // To the peer
    std::optional<ClipText2Out> text_out;
    struct ImageOut {
        std::uint32_t id;
        std::shared_ptr<const Bytes> image;
        std::size_t next = 0;
    };
    std::optional<ImageOut> image_out;
    bool only_text_parts = false;  // an older peer
    bool refusal_noted = false;
};

// One session as it stands at the moment of a call.
struct Peer {
    std::uint64_t session;  // never that of another one
    Exchange& exchange;
    bool incoming;                                 // the peer works on this PC; else the person here views the peer's
    bool connected;                                // let in, not held back, and with a road
    std::uint32_t rights;                          // proto::policy::Right
    std::size_t room;                              // messages that the road takes now
    std::function<bool(ByteView)> send;            // on the clipboard channel
    std::function<void(const std::string&)> note;  // in the session's action log

    bool ready() const { return connected && rights & proto::policy::clipboard; }
    bool takes_files() const;  // copied on this PC
    bool gives_files() const;  // to this PC's clipboard
};

// Peers are given in their order: the incoming ones, then the one whose PC the person here views. Calls never wait.
class Sync {
public:
    explicit Sync(std::unique_ptr<Access> access = clipboard_access());

    // Does what is due, and says how soon to call again.
    Clock::duration step(std::span<const Peer> peers);
    // Files that were copied here since the last call, for send_copied_files. To be called when no others are on
    // their way.
    std::vector<std::string> take_files(std::span<const Peer> peers);

    // A payload of the clipboard channel, from a ready peer. Returns what the user is told, if anything.
    std::string_view take(const Peer& peer, ByteView payload);
    // Puts what came from a peer into this clipboard; false when it is nothing that a clipboard takes.
    bool accept(const Peer& peer, Value value);

    bool to_viewed = true;       // whether what is copied here also goes to the PC that the person views
    bool files_allowed = false;  // whether this PC takes files

private:
    struct Pending {
        Value value;
        std::uint64_t from;
        Instant received;
    };
    struct InFlight {
        std::shared_ptr<Cancel> cancel;
        Grant grant;
        std::uint64_t session;  // that it is done for
        bool files, write;
    };
    struct Found {
        Snapshot content;
        std::uint64_t session;
    };
    struct Known {  // what the peers have, or gave
        std::string text, files;
        std::uint64_t image = 0;
    };

    std::optional<Pending> pending_;
    std::optional<InFlight> in_flight_;
    std::optional<Found> found_;
    Known known_;
    Instant next_read_, next_publication_;
    std::uint32_t parts_id_ = 1, text_id_ = 1;
    Worker worker_;
};

}  // namespace qz::clip
