// Sends a file that the specialist asked for, on the PC that has it. It goes the checked way if the peer answers that
// it knows it; then a lost message does not cost the file.
#pragma once
#include "transfer/checked/send.h"
#include "transfer/older/send.h"

namespace qz::transfer {

class PullJob {
public:
    struct Peer {
        CheckedSend::Peer checked;
        OlderSend::Peer older;
        std::function<void(std::string reason)> refuse;  // the file can't be had
    };
    // `path` as the peer writes it; `number` tells old transfers apart.
    PullJob(const Worker& worker, Peer peer, Report report, std::string path, std::uint32_t number,
            Instant now = Clock::now());

    void on_reply(const File2Msg& message, Instant now = Clock::now());
    void refused(std::string reason);  // the older way, by the peer
    void confirmed(const auto& answer) {
        if (older_) older_->confirmed(answer);
    }
    // Every 3 ms; false once the job has ended and told how. `older_free`: no other file goes the older way.
    bool step(Instant now = Clock::now(), bool older_free = true);
    void excuse(Clock::duration away);  // the peer could not be reached
    // The peer said nothing at all: that doesn't make it an older one.
    void excuse_silence(Clock::duration time) { asked_ += time; }
    void cancel();  // tells the peer, and the people here
    bool goes_older() const { return older_.has_value(); }
    bool offered() const { return older_ || (checked_ && checked_->offered()); }
    // Only the peer's last word is awaited.
    bool all_sent() const { return older_ ? older_->all_sent() : checked_ && checked_->all_sent(); }

private:
    Result<> start(Instant now);
    void tell(const std::string& failure);

    Worker worker_;
    Peer peer_;
    Report report_;
    std::uint32_t number_;
    Pending<Result<Source>> opening_;
    std::optional<Source> source_;
    Instant asked_;  // when the peer was first asked for the checked way
    std::optional<CheckedSend> checked_;
    std::optional<OlderSend> older_;
    bool refused_ = false;
};

}  // namespace qz::transfer
