// Puts the chunks of a file in order. What arrives ahead of its turn is kept, up to a limit; what is dropped is sent
// again, since nobody confirmed it.
#pragma once
#include <functional>
#include <map>

#include "base/bytes.h"
#include "base/result.h"

namespace qz::transfer {

class ChunkOrder {
public:
    // Hands on what now follows without a gap. Chunks that contradict what is there are a failure.
    Result<> add(std::uint64_t offset, ByteView data, const std::function<Result<>(ByteView)>& next);
    std::uint64_t done() const { return done_; }  // bytes handed on

private:
    Result<> keep(std::uint64_t offset, ByteView data);

    std::uint64_t done_ = 0;
    std::map<std::uint64_t, Bytes> ahead_;  // by their offsets; they don't overlap
    std::size_t ahead_size_ = 0;
};

}  // namespace qz::transfer
