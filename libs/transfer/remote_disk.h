// The disk of this PC as the specialist sees and changes it, and on his side the listing of the peer's disk.
//
// Between the PCs a path looks like C:\folder\name. Here C: is the root folder, and the only drive.
#pragma once
#include <deque>
#include <functional>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "channel/events.h"
#include "proto/disk.h"
#include "transfer/intake.h"
#include "transfer/older/send.h"

namespace qz::transfer {

inline constexpr std::size_t most_rows = 400;                  // of a folder in its listing
inline constexpr std::string_view only_so_many = "показано ";  // begins what follows on one that was cut

// Not empty or too long, absolute, and not leading upwards.
bool is_peer_path(std::string_view path);
// Nothing for another path, or another drive.
std::optional<Path> from_peer_path(std::string_view path);
std::string to_peer_path(const Path& path);
// The folder that it lies in, as the peer writes it; empty for a drive.
std::string parent_disk(std::string_view path);

// Serves one peer, a request after the other; a drive that is slow to answer, or never does, holds up no other one. The
// peer may look everywhere, and change what lies in the folder for received files and in the folders that it has looked
// at, or below them.
class DiskServer {
public:
    // `uploading`: the peer lays down a file here now.
    DiskServer(
        const Intake& intake, OlderSend::Peer peer, std::function<bool()> uploading = [] { return false; })
        : intake_(intake), peer_(std::move(peer)), uploading_(std::move(uploading)) {}

    void on(const proto::disk::Ask& message, Instant now = Clock::now());
    void on(const proto::disk::Remove& message, Instant now = Clock::now());
    void on(const proto::disk::Rename& message, Instant now = Clock::now());
    void step(Instant now = Clock::now());  // sends of the answers what the road takes
    bool busy() const;

    // Finds the folder that the peer wants to upload to; fails when the peer may not write there.
    IncomingFile::Place upload_place(std::string folder) const;

private:
    struct Answer {
        std::vector<Bytes> payloads;
        std::optional<Path> seen = {};  // a folder that the peer has now looked at
        std::size_t entries = 0;        // in it
    };
    // A change in a folder: of the entry `name`.
    using Change = std::function<Result<>(const platform::Handle& folder, const std::string& name)>;

    static Result<Answer> list(const std::string& path);
    static Result<Answer> change(const std::string& path, const std::vector<Path>& open, const Change& change);
    std::vector<Path> open_folders() const;
    struct Request {
        std::optional<std::string> listed;  // the folder that the peer wants to see, if it is no change
        std::function<Result<Answer>()> work;
        Instant since;                // when it was asked, then when its work began
        Pending<Answer> answer = {};  // from then on
        bool given_up = false;        // the peer was told that the drive doesn't answer
    };
    void add(Request request);
    void start_next(Instant now);
    void take(const Answer& answer);

    const Intake& intake_;
    OlderSend::Peer peer_;
    std::function<bool()> uploading_;
    std::vector<Path> seen_;
    std::list<Request> requests_;
    std::deque<Bytes> answers_;
};

// Puts the pages of a listing together.
class Listing {
public:
    std::optional<event::DiskList> add(proto::disk::Page page);  // the whole, with its last page

private:
    event::DiskList list_;
    std::uint16_t next_ = 0;
};

// What the specialist reads when the peer could not do what he asked.
std::string disk_status_line(std::string_view text);

}  // namespace qz::transfer
