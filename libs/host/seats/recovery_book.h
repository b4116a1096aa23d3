// Remembers the sessions that this PC opened, so that they come back by themselves, without a new password, after the
// control server or the host was away for a moment. It outlives the runs of the host.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/secret.h"
#include "proto/keys.h"
#include "transfer/clipboard/sync.h"

namespace qz::host {

class OutSeats;
struct Seat;

// A session to open again.
struct Resume {
    std::string peer, session;
    std::uint32_t user;  // whose it is (Seat::user)
    SecretText access;
    std::uint64_t connects;  // of its record
    enum Kind : std::uint8_t {
        peer_restarts,  // the specialist had the peer's PC restarted
        link_lost,
    } kind;
    Instant planned, due;  // the first try, then the next one
    std::uint8_t tries = 0;
};

class RecoveryBook {
public:
    // This user here asks for a session with `peer`. What was known of the session is forgotten.
    void begin(const std::string& session, std::string peer, std::uint32_t user);
    // Keeps the password that the specialist gave for the seat's session.
    void cache_access(const Seat& seat, const SecretText& password);
    // The PC let this seat in by a key that its restart ends: it comes back by the password of an earlier one.
    void share_access(const OutSeats& seats, const Seat& seat);
    void clear_session(const std::string& session);             // also its planned resumes
    void give_up(const std::string& peer, std::uint32_t user);  // what this user has open there stays

    // Plans to open the seat's session again. False when its password isn't known.
    bool plan(const Seat& seat, Resume::Kind kind);
    // Forgets what no open seat and no planned resume stands for. For every turn.
    void sweep(const OutSeats& seats);

    struct Record {
        SecretText access;
        std::uint32_t user;
        std::string peer;
        std::uint64_t connects = 0;
        std::optional<proto::PublicKey> device;  // that has the password
        std::optional<std::uint8_t> screen;      // that the specialist has pinned
        clip::Followed copies;
        std::optional<Instant> lost;  // since then it shall come back
    };
    // Of a resume that still counts; null when its session was begun anew or given up.
    Record* record_of(const Resume& resume);
    // The session's, if it still counts.
    Resume* planned(std::string_view session);
    // The session has its peer again.
    void came_back(const std::string& session);
    // The session came back under a new number. The record goes on with it.
    void moved(const Resume& resume, const std::string& new_session);

    std::vector<Resume> resumes;  // planned, the oldest first

    // Keys by which PCs let in further sessions of a user of this one (sessions/linked_keys.h). By the number or
    // address that he dialled; none is for another device than the one that gave it.
    struct LinkKey {
        proto::PublicKey device;
        Key32 key;
    };
    std::map<std::pair<std::uint32_t, std::string>, LinkKey> link_keys;

private:
    static void note(Record& record, const Seat& seat);
    std::map<std::string, Record> records_;  // by session
};

}  // namespace qz::host
