// Large pictures pass from the service to a program through shared memory: three slots, written in turn without
// waiting for the reader. A slot's sequence number is odd while it is written and grows by two with every picture,
// so a reader never takes a mixed one.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "platform/shared_memory.h"

namespace qz::ring {

inline constexpr std::uint32_t slot_count = 3;
inline constexpr std::uint32_t slot_size = 8 << 20;  // the most pixel bytes that one slot holds

struct Picture {
    std::uint32_t width, height;
    bool alt;  // of the second kind: NV12 in place of BGRA
    Bytes pixels;
};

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
    // `pixels` must fit into a slot.
    Place write(std::uint32_t width, std::uint32_t height, bool alt, ByteView pixels);

private:
    Writer(std::string name, platform::SharedMemory memory) : name_(std::move(name)), memory_(std::move(memory)) {}
    std::string name_;
    platform::SharedMemory memory_;
    std::uint32_t written_ = 0;
};

// The program's end.
class Reader {
public:
    // Fails unless the ring is laid out as announced.
    static Result<Reader> open(const std::string& name, std::uint32_t slots, std::uint32_t size);

    // The announced picture or a newer one; nothing when the slot doesn't settle. Busy-waits for a short time.
    std::optional<Picture> read(Place place) const;

private:
    Reader(platform::SharedMemory memory, std::uint32_t slots, std::uint32_t size)
        : memory_(std::move(memory)), slots_(slots), size_(size) {}
    platform::SharedMemory memory_;
    std::uint32_t slots_, size_;
};

}  // namespace qz::ring
