// Keeps this PC's clipboard in step with those of the peers. Each copy gets the next number when it is found here or
// begins to come from a peer. What comes replaces only copies with smaller numbers.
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

// How far a session has followed this clipboard.
struct Followed {
    // The newest copy that the peer knows of, whichever end made it. While that is older than what lies here, the peer
    // is still to get what lies here, or to hear that it doesn't come.
    std::uint64_t knows = 0;
    // The last copy here that doesn't go to the peer; nothing until the first look at this clipboard.
    std::optional<std::uint64_t> skips;

    // The copy that both know of lies at one end only. It isn't sent again by itself.
    void lost() {
        if (skips) skips = std::max(*skips, knows);
        knows = 0;
    }
};

// What is under way between the clipboards of one session. It lives as long as the session.
struct Exchange {
    // From the peer
    proto::TextAssembly text_parts;
    proto::ImageAssembly image_parts;
    std::optional<proto::ClipText2Assembly> text;
    bool text_delivered = false;
    std::uint64_t coming = 0;  // the number of the text or image that began last

    // To the peer
    std::optional<ClipText2Out> text_out;
    std::optional<ImageOut> image_out;
    std::optional<FilesOut> files_out;
    bool only_text_parts = false;  // an older peer

    Followed copies;
    bool refusal_noted = false;

    // For the session that takes this one's place: what was on its way isn't there.
    Followed left() const {
        return {.knows = text_out || image_out || files_out ? 0 : copies.knows, .skips = copies.skips};
    }
};

// One session as it stands at the moment of a call.
struct Peer {
    std::uint64_t session;  // never that of another one
    Exchange& exchange;
    bool incoming;         // the peer works on this PC
    bool viewed = false;   // its PC is the one that the person here looks at
    bool beside = false;   // another session with the same PC gets the files that are copied here
    bool begun = true;     // what is copied from now on is for it, at once or later
    bool connected;        // it may go now: there is a road, and nothing is owed
    std::uint32_t rights;  // proto::policy::Right
    std::size_t room;      // messages that the road takes now
    std::function<bool(proto::Channel, ByteView)> send;
    std::function<void(const std::string&)> note;  // in the session's action log
    std::function<void(const std::string&)> tell;  // to the person here
    // For single messages that no peer acknowledges, and for long rows.
    std::function<bool(proto::Channel, ByteView)> send_surely = send, send_blindly = send;
    std::size_t blind_room = room;
    double loss = 0;         // share of the messages that the road loses; 0 where none ever gets lost
    bool away = false;       // it can't be reached just now
    bool gets_file = false;  // another one: copied ones wait for it
    Instant heard = Clock::now();

    bool ready() const { return begun && connected && rights & proto::policy::clipboard; }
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
    // Something that a peer has copied begins to come. Gives its number.
    std::uint64_t begins(const Peer& peer);
    // It is whole: puts it into this clipboard, within seconds, unless something newer lies there. False when it is
    // nothing that a clipboard takes, and for files that stay out of it.
    bool accept(const Peer& peer, Value value, std::uint64_t number);

    bool to_viewed = true;  // whether this clipboard is also in step with that of a viewed PC

private:
    // What lies on this clipboard.
    struct Copy {
        std::uint64_t number = 0;  // 0 until the first look
        std::uint64_t mark = 0;    // of its content
        SharedValue content;       // null when nobody has copied it, as far as is known
        std::uint64_t from = 0;    // the session that brought it; 0: somebody copied it here
        Instant since;
    };
    struct Brought {  // by a peer, and not here yet
        std::uint64_t number, from;
        bool files;
        Instant since;
    };
    struct Pending {
        Brought copy;
        Value value;
    };
    struct InFlight {
        Grant grant;
        std::optional<Brought> written;        // else it only looks
        std::vector<std::uint64_t> first_for;  // the sessions whose first look it is
    };
    enum class Turn { now, later, never };

    bool shares(const Peer& peer) const;   // this clipboard may go there now
    bool in_step(const Peer& peer) const;  // copies go both ways at once: the specialist also looks at that PC
    bool may_write(Peer peer, bool files) const;
    Turn turn_of(const Peer& peer) const;  // for what lies here

    void forget_lost(Peers peers, Instant now);
    void follow_screen(Peers peers);
    void drop_coming();  // what was to lie here, and a look that is under way
    void take_output(Output output, Peers peers);
    void take_found(Found found, Peers peers);
    void start_next(Peers peers, Instant now);

    void publish(const Peer& peer);
    bool send(const Peer& peer, const SharedValue& content);
    bool send(const Peer& peer, const Text& value);
    bool send_on(const Peer& peer);
    bool send_files(const Peer& peer);
    std::optional<std::string> take(const Peer& peer, const proto::ClipText2& message);

    Setup setup_;
    Copy here_;
    std::optional<Pending> pending_;
    std::optional<InFlight> in_flight_;
    std::optional<std::uint64_t> at_screen_;  // the person's logon
    Instant next_look_, stepped_;
    std::uint32_t parts_id_ = 1, text_id_ = 1;
    Worker worker_;
};

}  // namespace qz::clip
