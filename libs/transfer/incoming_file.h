// One file that arrives from a peer. It is written on other threads, in order, so that a slow disk holds up nobody.
#pragma once
#include "base/bytes.h"
#include "transfer/staged.h"
#include "transfer/work.h"

namespace qz::transfer {

class IncomingFile {
public:
    // `place` tells the folder for it; it may block, and has the same rights.
    using Place = std::move_only_function<Result<Path>()>;
    IncomingFile(const Worker& worker, Place place, FileRights rights);
    IncomingFile(IncomingFile&&) noexcept = default;
    IncomingFile& operator=(IncomingFile&& other) noexcept;
    ~IncomingFile();  // deletes it unless it was finished

    bool created() const;
    Result<> state() const;  // how creating and writing went so far
    bool behind() const;     // much waits for the disk: take no more now
    void append(ByteView bytes);

    // Once everything is written, `last` publishes the file or not; it gets the digest of that.
    using Last = std::move_only_function<Result<Path>(Staged&, const ByteArray<32>& sha256, const Stop&)>;
    Pending<Result<Path>> finish(Last last) &&;

private:
    struct State;
    Worker worker_;
    std::shared_ptr<State> state_;
};

}  // namespace qz::transfer
