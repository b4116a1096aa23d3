// Receives files in the ways that know no digest. Older senders take silence for success, so they are told of every
// file that is refused, dropped or short. The others learn how much has come, with Have at the start, Ack for each
// piece and Have once the file lies in its place. Each of these receives one file at a time, and deletes what it could
// not finish.
#pragma once
#include <deque>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "proto/disk.h"
#include "transfer/chunk_order.h"
#include "transfer/intake.h"

namespace qz::transfer {

// A file that arrives.
struct Arrival {
    Arrival(const Intake& intake, IncomingFile file, std::string name, std::uint64_t size, Instant now)
        : file(std::move(file)), progress(intake.report, std::move(name), size, now) {}

    // Fails when the piece does not fit, or when the disk or the session takes no more.
    Result<> add(Intake& intake, std::uint64_t offset, ByteView piece, Instant now);
    std::uint64_t done() const { return chunks.done(); }
    bool whole() const { return done() == progress.size(); }
    proto::disk::Ack ack() const { return {progress.name(), done()}; }
    std::optional<proto::disk::Ahead> ahead(Instant now);  // goes beside it

    IncomingFile file;
    Progress progress;
    ChunkOrder chunks;
};

// One that is whole, and is being laid under its name.
class Publishing {
public:
    // `keep`: leaves the file where it is when no name is free.
    explicit Publishing(Arrival arrival, bool keep = false);

    bool ready() const { return path_.ready(); }
    // Ends the progress, and writes the log.
    Result<Path> take(const Intake& intake);
    const std::string& name() const { return progress_.name(); }
    std::uint64_t size() const { return progress_.size(); }

private:
    Progress progress_;
    Pending<Result<Path>> path_;
};

// Uploads into a folder that the specialist has open on this PC's disk.
class OlderUploadReceiver {
public:
    using FindPlace = std::function<IncomingFile::Place(std::string folder)>;
    OlderUploadReceiver(Intake& intake, std::function<void(ByteView)> reply, FindPlace find_place)
        : intake_(intake), reply_(std::move(reply)), find_place_(std::move(find_place)) {}

    void on(const proto::disk::Aim& message, Instant now = Clock::now());
    void on(const proto::disk::Data& message, Instant now = Clock::now());
    void on(const proto::disk::Done& message);
    void on(const proto::disk::Cancel&) { arrival_.reset(); }
    void step();
    bool busy() const { return arrival_ || !publishing_.empty(); }
    void revoke() { arrival_.reset(); }

private:
    void drop(std::string_view reason);
    void answer(const proto::DiskMsg& message) const { reply_(proto::pack(message)); }

    Intake& intake_;
    std::function<void(ByteView)> reply_;
    FindPlace find_place_;
    std::optional<Arrival> arrival_;
    std::string folder_;  // of the last upload
    std::deque<Publishing> publishing_;
    bool settled_ = false;                        // it arrived whole; its end may be repeated
    std::optional<proto::disk::Have> laid_down_;  // the answer to that end, once the file is published
};

// The old file channel: files, and what the peer copied to its clipboard.
class OlderFileReceiver {
public:
    using Shelf = std::function<void(std::vector<Path>)>;  // gets the files of one copy once all are there
    // `confirm` goes over the disk channel. `new_shelf` is called when copied files begin to come.
    OlderFileReceiver(Intake& intake, std::function<void(const proto::FileMsg&)> reply,
                      std::function<void(const proto::DiskMsg&)> confirm, std::function<Shelf()> new_shelf)
        : intake_(intake), reply_(std::move(reply)), confirm_(std::move(confirm)), new_shelf_(std::move(new_shelf)) {}

    void on(const proto::file::Offer& message, Instant now = Clock::now());
    void on(const proto::file::ShelfOffer& message, Instant now = Clock::now());
    void on(const proto::file::Chunk& message, Instant now = Clock::now());
    void on(const proto::file::End& message);
    void on(const proto::file::ShelfDone&) { shelf_done_ = true; }
    void on(const proto::disk::Abort& message);
    void step();
    bool busy() const { return arrival_ || !publishing_.empty() || shelf_done_; }
    bool fetches() const { return busy() && !for_clipboard_; }
    void revoke() { arrival_.reset(); }

private:
    void start(std::uint32_t id, const std::string& name, std::uint64_t size, bool for_clipboard, Instant now);
    void refuse(std::string_view reason) const;
    void drop(std::string_view reason);

    Intake& intake_;
    std::function<void(const proto::FileMsg&)> reply_;
    std::function<void(const proto::DiskMsg&)> confirm_;
    std::function<Shelf()> new_shelf_;
    std::uint32_t id_ = 0;  // of the last file
    bool for_clipboard_ = false;
    std::optional<std::uint32_t> settled_;        // the last one that arrived whole; its end may be repeated
    std::optional<proto::disk::Have> laid_down_;  // the answer to that end, once the file is published
    std::optional<Arrival> arrival_;
    struct Whole {
        std::uint32_t id;
        Publishing file;
        bool for_clipboard;
    };
    std::deque<Whole> publishing_;
    Shelf shelf_;  // of the copy that comes
    std::vector<Path> on_shelf_;
    std::string folder_;  // of this copy alone, so that its files keep their names
    bool shelf_done_ = false;
};

// Files that older peers offer over the disk channel. They learn how much has arrived, and send again what has not.
class OlderOfferReceiver {
public:
    OlderOfferReceiver(Intake& intake, std::function<void(ByteView)> reply)
        : intake_(intake), reply_(std::move(reply)) {}

    void on(const proto::disk::FileStart& message, Instant now = Clock::now());
    void on(const proto::disk::FileData& message, Instant now = Clock::now());
    void on(const proto::disk::FileEnd& message);
    void on(const proto::disk::Abort& message);
    void step();
    bool busy() const { return arrival_ || publishing_; }
    void revoke();

private:
    void answer(const std::optional<Bytes>& payload) const;
    void drop();
    bool arrives(const std::string& name) const;

    Intake& intake_;
    std::function<void(ByteView)> reply_;
    std::set<std::string> names_;  // of this session; none comes twice
    std::shared_ptr<const void> place_;
    std::optional<Arrival> arrival_;
    std::optional<Publishing> publishing_;
    int unconfirmed_ = 0;  // pieces
};

}  // namespace qz::transfer
