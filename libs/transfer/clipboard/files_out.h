// Sends copied files to the peers, so that they can be pasted there.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "transfer/older/send.h"

namespace qz::clip {

class FilesOut {
public:
    // The way to all peers that may have the files, whoever that is at the moment.
    struct Road {
        std::vector<std::uint64_t> sessions;
        std::function<bool(ByteView)> send;  // false when nobody took it
        std::size_t room = 0;                // messages that all of them take now
        std::function<void(ByteView)> cancel;
        std::function<void(const std::string& name, std::uint64_t size)> offered;  // told for each file
    };
    // Opens the files with the rights of the person whose clipboard named them. Those that he may not read, empty ones
    // and folders are left out.
    FilesOut(transfer::Worker worker, std::vector<std::string> paths, std::function<std::uint32_t()> next_number);

    // To be called every few ms; false when everything was sent or nobody takes it any more.
    bool step(const Road& road, Instant now = Clock::now());
    // What a peer answers. Several would answer different things, so then nobody is listened to.
    void confirmed(std::uint64_t session, const auto& answer) {
        if (goes_only_to(session)) file_->confirmed(answer);
    }
    void refused(std::uint64_t session, std::string reason) {
        if (goes_only_to(session)) file_->refused(std::move(reason));
    }

private:
    void start_next();
    bool goes_only_to(std::uint64_t session) const { return file_ && way_->road.sessions == std::vector{session}; }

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
    int ends_ = 0;         // how often the end of all was sent
    Instant end_sent_;
};

}  // namespace qz::clip
