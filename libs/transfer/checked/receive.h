// Receives files and folders by version 2 of file transfer: checked by their digest, and confirmed once they lie under
// their final name. A lost message costs nothing, and whatever is asked again gets the same answer again.
#pragma once
#include <list>
#include <optional>

#include "proto/files.h"
#include "transfer/chunk_order.h"
#include "transfer/intake.h"

namespace qz::transfer {

using proto::File2Msg;

class CheckedReceiver {
public:
    // `gate` asks the owner's rights before each new file, and tells a refusal itself.
    CheckedReceiver(Intake& intake, std::function<void(const File2Msg&)> reply, std::function<bool()> gate)
        : intake_(intake), reply_(std::move(reply)), gate_(std::move(gate)) {}

    // Probe, Offer, FolderOffer, Chunk, Commit and Cancel; the others are answers to what this PC sends.
    void on_message(const File2Msg& message, Instant now = Clock::now());
    // Answers what has been done meanwhile, and ends what takes too long or is no longer allowed. Every 20 ms or so.
    void step(Instant now = Clock::now());
    bool busy() const { return receive_ || check_; }
    // A file comes, or the peer has announced one and may still be reading it.
    bool expects_one(Instant now = Clock::now()) const;
    void announced_in_vain() { awaits_offer_ = false; }  // the peer can't send it after all
    // So long the peer could not be reached: that time does not count.
    void excuse(Clock::duration away) {
        if (receive_) receive_->active += away;
    }

    // The session is over: nothing more comes.
    void end();
    // The owner changed the largest size: what is on its way ends, and the peer learns it with its next message.
    void revoke();

private:
    using Id = proto::file2::Id;
    struct Announced {
        std::string name;  // empty: cancelled before it was offered
        std::uint64_t size = 0;
        proto::file2::Digest sha256{};
        std::optional<std::uint32_t> files;  // of a folder
        bool operator==(const Announced&) const = default;
    };
    struct Receipt {
        Id id;
        Announced file;
        std::optional<Progress> progress;  // while it arrives, once the peer knows that it may send
        std::optional<File2Msg> final;     // the outcome; later ones don't change it
    };
    struct Receive {
        Id id;
        std::shared_ptr<const void> place;
        IncomingFile file;
        ChunkOrder chunks;
        Instant active;
    };
    struct Check {
        Id id;
        std::shared_ptr<const void> place;
        Instant started;
        Pending<Result<Path>> published;
    };

    void on(const proto::file2::Probe& message, Instant now);
    void on(const proto::file2::Offer& message, Instant now);
    void on(const proto::file2::FolderOffer& message, Instant now);
    void on(const proto::file2::Chunk& message, Instant now);
    void on(const proto::file2::Commit& message, Instant now);
    void on(const proto::file2::Cancel& message, Instant now);
    void on(const auto&, Instant) {}

    void on_offer(const Id& id, Announced file, Instant now);
    const char* refusal(const Announced& file) const;
    void take_back(const Id& id, Instant now);
    void start_check(Instant now);
    void step_receive(Instant now);
    void step_check(Instant now);
    Receipt* receipt(const Id& id);
    Receipt& new_receipt(const Id& id, Announced file);
    Receipt* arriving(const Id& id);
    void settle(Receipt& receipt, const proto::file2::Fail& failure);
    void refuse(const Id& id, std::string_view reason);
    void fail_transfer(const Id& id, std::string_view reason);

    Intake& intake_;
    std::function<void(const File2Msg&)> reply_;
    std::function<bool()> gate_;
    struct Probed {
        Id id;
        Instant at;
    };
    std::optional<Probed> probed_;  // last
    bool awaits_offer_ = false;     // for it
    std::list<Receipt> receipts_;   // the oldest first
    std::optional<Receive> receive_;
    std::optional<Check> check_;
};

}  // namespace qz::transfer
