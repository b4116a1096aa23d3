// Reading what strangers send, in libraries that may have faults: a process does it that can compute, paint in memory
// that it is lent, and answer; nothing else. It may be in a stranger's hands, so believe nothing that it says.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/files.h"

namespace qz::platform {

// Made by one process to read, and lent to another one to write. That one can change it at any time, but take none of
// it away.
class LentMemory {
public:
    static Result<LentMemory> create(std::size_t size);

    ByteView bytes() const { return bytes_; }
    std::span<std::uint8_t> writable() {
        return writable_ ? bytes_ : std::span<std::uint8_t>();
    }  // where it was lent to

    LentMemory(LentMemory&& other) noexcept { *this = std::move(other); }
    LentMemory& operator=(LentMemory&& other) noexcept;
    ~LentMemory();

private:
    friend class ConfinedLink;
    LentMemory() = default;
    static Result<LentMemory> map(Handle file, std::size_t size, bool writable);

    Handle file_;  // until it is lent
    std::span<std::uint8_t> bytes_;
    bool writable_ = false;
};

// Between a process and the one that it confined. Both calls block, and are false once the other end has gone.
class ConfinedLink {
public:
    ConfinedLink() = default;
    explicit ConfinedLink(Handle end) : end_(std::move(end)) {}
    // Our end, which waits so long at most, and the standard input to start the other process with.
    static Result<std::pair<ConfinedLink, Handle>> create(Clock::duration patience);

    bool send(ByteView bytes, LentMemory* lend = nullptr);
    bool receive(std::span<std::uint8_t> bytes);
    std::optional<LentMemory> receive_lent(std::size_t size);  // sent with the bytes that were received last
    void hang_up();                                            // also while another thread waits, which then doesn't

    explicit operator bool() const { return bool(end_); }

private:
    Handle end_, lent_;
};

// From here on this process has no files, network, programs or other processes, and no way to get any; as root it also
// becomes nobody. Called while it has one thread; later ones are held too. Fails where the system can't do this: then
// nothing of a stranger's may be read.
Result<> confine_this_process();

}  // namespace qz::platform
