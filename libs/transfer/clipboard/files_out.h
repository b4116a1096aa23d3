// Sends copied files to one peer, so that they can be pasted there.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "transfer/older/send.h"

namespace qz::clip {

class FilesOut {
public:
    // The way to the peer, as it is at the moment.
    struct Road {
        std::function<bool(ByteView)> send, send_surely;
        std::size_t room = 0;  // messages that it takes now
        Instant heard;         // the peer's last sign of life
        std::function<void(ByteView)> cancel;
        // Each file is told of once: `left_out` has those that are empty, too large, or not his to read.
        std::function<void(const std::string& name, std::uint64_t size, bool ok)> ended;
        std::function<void(const std::string& name, const std::string& why)> left_out;
    };
    // Opens the files with the rights of the person whose clipboard named them.
    FilesOut(transfer::Worker worker, std::vector<std::string> paths, std::function<std::uint32_t()> next_number);

    // To be called every few ms; false when everything was sent.
    bool step(const Road& road, Instant now = Clock::now());
    // So long the peer could not be reached: that time does not count.
    void excuse(Clock::duration away) {
        if (file_) file_->excuse(away);
    }
    // Other files were copied: those that aren't there yet stay here.
    void stop() { stopped_ = true; }
    bool any_offered() const { return way_->any_offered; }
    // Something newer goes there, or comes from there. What follows the end of these files overtakes nothing.
    void overtake() { overtaken_ = overtaken_ || !ended_; }
    bool overtaken() const { return overtaken_; }
    // The peer says that these haven't replaced what overtook them.
    void kept_off() { overtaken_ = false; }
    // What the peer answers.
    void confirmed(const auto& answer) {
        if (file_) file_->confirmed(answer);
    }
    void refused(std::string reason) {
        if (file_) file_->refused(std::move(reason));
    }

private:
    void start_next();

    transfer::Worker worker_;
    std::vector<std::string> paths_;
    std::function<std::uint32_t()> next_number_;
    std::size_t next_ = 0;
    struct Way {
        Road road;
        bool any_offered = false;
    };
    std::shared_ptr<Way> way_ = std::make_shared<Way>();  // the file's functions use it, too
    std::optional<transfer::OlderSend> file_;
    bool silent_ = false;  // the peer does not confirm
    bool stopped_ = false, overtaken_ = false;
    std::optional<Instant> ended_;  // when the end of all was sent
};

}  // namespace qz::clip
