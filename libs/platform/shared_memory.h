// Memory that one process writes and another one reads. It lives while either side holds it.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/files.h"

namespace qz::platform {

class SharedMemory {
public:
    // New, all zero, and only ours to write; `reader` is another user who may read it. `exists` when the name is taken.
    static Result<SharedMemory> create(std::string_view name, std::size_t size,
                                       std::optional<std::uint32_t> reader = {});
    // What another process made, to read; `missing` when there is none, or a smaller one.
    static Result<SharedMemory> open(std::string_view name, std::size_t size);

    // To be called before a part is written to: memory that the system can't give would end the program.
    bool reserve(std::size_t offset, std::size_t size);
    std::span<std::uint8_t> writable() { return lock_ ? bytes_ : std::span<std::uint8_t>(); }
    ByteView bytes() const { return bytes_; }

    SharedMemory(SharedMemory&& other) noexcept { *this = std::move(other); }
    SharedMemory& operator=(SharedMemory&& other) noexcept;
    ~SharedMemory();

private:
    SharedMemory() = default;
    Result<SharedMemory> map(int file, std::size_t size, int rights);

    std::span<std::uint8_t> bytes_;
    std::string file_;
    Handle lock_;  // held by the side that made it
};

}  // namespace qz::platform
