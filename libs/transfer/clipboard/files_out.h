// Sends copied files to the peers, so that they can be pasted there.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "transfer/source.h"
#include "transfer/work.h"

namespace qz::clip {

class FilesOut {
public:
    // The way to all peers that may have the files, whoever that is at the moment.
    struct Road {
        std::function<bool(const proto::FileMsg&)> send;                           // false when nobody took it
        std::size_t room;                                                          // messages that all of them take now
        std::function<void(const std::string& name, std::uint64_t size)> offered;  // told for each file
    };
    // Opens the files with the rights of the person whose clipboard named them. Those that he may not read, empty ones
    // and folders are left out.
    FilesOut(transfer::Worker worker, std::vector<std::string> paths, std::function<std::uint32_t()> next_number);

    // To be called every 40 ms; false when everything was sent or nobody takes it any more.
    bool step(const Road& road);

private:
    bool offer(const Road& road);
    bool send_pieces(const Road& road);

    transfer::Worker worker_;
    std::vector<std::string> paths_;
    std::function<std::uint32_t()> next_number_;
    std::size_t next_ = 0;
    bool any_offered_ = false;
    int done_steps_ = 0;  // since all files were sent

    transfer::Pending<Result<transfer::Source>> opening_;
    std::optional<transfer::Source> file_;
    std::uint32_t number_ = 0;
    std::uint64_t sent_ = 0;  // bytes of the file
    bool ended_ = false;      // its end was sent once
    transfer::Pending<Result<Bytes>> reading_;
    Bytes block_;  // what was read from there on
};

}  // namespace qz::clip
