// Large pictures pass from the service to a program through shared memory: three slots, written in turn without
// waiting for the reader. A slot's sequence number is odd while it is written and grows by two with every picture,
// so a reader never takes a mixed one.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "base/recycle.h"
#include "channel/events.h"
#include "pixels/size.h"
#include "platform/shared_memory.h"

namespace qz::ring {

inline constexpr std::uint32_t slot_count = 3;
// The most pixel bytes that one slot holds. It takes memory only for the largest picture that came.
inline constexpr std::uint32_t slot_size = 4096 * 2160 * 4;

// Where a picture lies.
struct Place {
    std::uint16_t slot;
    std::uint64_t sequence;
};

// The service's end. Only `reader` may open the ring, by its name, and nobody else can write to it.
class Writer {
public:
    static Result<Writer> create(std::uint32_t reader);

    const std::string& name() const { return name_; }
    // Whether there is room for pictures with so many bytes.
    bool takes(std::size_t bytes);
    // A picture of the event Frame, or FrameAlt (`alt`), that the ring takes. Only `changed` differs from the last one.
    Place write(const event::Picture& picture, bool alt, Rows changed = all_rows);

private:
    Writer(std::string name, platform::SharedMemory memory) : name_(std::move(name)), memory_(std::move(memory)) {}
    std::string name_;
    platform::SharedMemory memory_;
    std::uint32_t written_ = 0;
    std::size_t reserved_ = 0;  // bytes in each slot
    std::array<Rows, slot_count> stale_{all_rows, all_rows, all_rows};
};

// The program's end.
class Reader {
public:
    // Fails unless the ring is laid out as announced.
    static Result<Reader> open(const std::string& name, std::uint32_t slots, std::uint32_t size);

    // The announced picture or a newer one, as the event that would have brought it; nothing when the slot doesn't
    // settle. Busy-waits for a short time.
    std::optional<ServiceEvent> read(Place place);

private:
    Reader(platform::SharedMemory memory, std::uint32_t slots, std::uint32_t size)
        : memory_(std::move(memory)), slots_(slots), size_(size) {}
    platform::SharedMemory memory_;
    std::uint32_t slots_, size_;
    Recycler buffers_;
};

}  // namespace qz::ring
