// Puts the chunks of a file in order. What arrives ahead of its turn is kept, up to a limit; what is dropped is sent
// again, since nobody confirmed it.
#pragma once
#include <functional>
#include <map>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "proto/files.h"

namespace qz::transfer {

class ChunkOrder {
public:
    // Hands on what now follows without a gap. Chunks that contradict what is there are a failure.
    Result<> add(std::uint64_t offset, ByteView data, const std::function<Result<>(ByteView)>& next);
    std::uint64_t done() const { return done_; }  // bytes handed on
    // What is kept, the first parts of it, for the sender to see what he has to send again. Nothing when he has just
    // been told, or when the rest may only be late.
    std::vector<proto::Part> ahead(Instant now);

private:
    Result<> keep(std::uint64_t offset, ByteView data);

    std::uint64_t done_ = 0;
    std::map<std::uint64_t, Bytes> ahead_;  // by their offsets; they don't overlap
    std::size_t ahead_size_ = 0;
    unsigned news_ = 0;  // chunks that came since it was told
    Instant told_;
};

}  // namespace qz::transfer
