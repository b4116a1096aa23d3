// How this PC lets others in over the local network, up to the point where the access password decides.
//
// A peer commits to its key share and gets our commitment; it shows its share and gets ours, with the port on which the
// session goes on. Older peers show their share at once. Then the peer sends the check code that it has computed.
#pragma once
#include <deque>
#include <vector>

#include "lan/session.h"
#include "platform/places.h"

namespace qz::lan {

class LanDoor {
public:
    // The key outlives the door.
    LanDoor(Loop& loop, const DeviceKey& key, platform::Path state_dir)
        : loop_(loop), key_(key), state_dir_(std::move(state_dir)) {}

    // What the host knows at the moment.
    struct House {
        bool has_password;
        bool has_place;  // for one more incoming session
    };

    // Each gives what is to be sent to the peer, as it is or in `session.seat.answer`. An error's text is the reason of
    // the refusal to send; with the code `ignored` nothing is sent.
    Result<Bytes> on_commit(const From<CommitRequest>& request, House house);
    Result<LanSession> on_reveal(const From<Reveal>& reveal, House house);
    Result<LanSession> on_one_step(const From<OneStepRequest>& request, House house);

    // Whether a peer has begun this session and not shown its share yet.
    bool expects(std::string_view session_id) const;

    enum Refusal : int { ignored = 21001, no_password, not_listed };

    // Wrong passwords of each device. To be reset when the access password changes.
    PasswordGuards book;

private:
    // A peer that has not shown its share yet.
    struct Pending {
        From<CommitRequest> request;
        LanHalf half;
        std::shared_ptr<PasswordGuard> guard;
        Bytes answer;
        Instant since;
    };
    Result<std::shared_ptr<PasswordGuard>> admit(const std::string& session_id, const PublicKey& device_key,
                                                 House house);
    void note_opened(const std::string& session_id);

    Loop& loop_;
    const DeviceKey& key_;
    platform::Path state_dir_;
    std::vector<Pending> pending_;    // the oldest first
    std::deque<std::string> opened_;  // the last ones. Whoever asks for one again repeats what he has recorded.
};

// A request or reveal for a session that has a seat already: whether it is the same peer, which gets its answer again.
bool is_repeat(const LanSeat& seat, const Endpoint& from);

enum class CodeCheck {
    ignored,    // not from that peer, or no longer needed
    confirmed,  // both ends have the same key
    wrong,      // somebody sits between them: refuse with `wrong_code` and end the session
};
CodeCheck check_code(LanSeat& seat, const From<CheckCode>& code);
inline constexpr auto wrong_code = "код сверки не сошёлся";

}  // namespace qz::lan
