// Reading files of this PC, for whatever sends them. All of it may block.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/bytes.h"
#include "proto/files.h"
#include "transfer/staged.h"

namespace qz::transfer {

// At most `size` bytes; fewer at the end of the file.
using Reader = std::function<Result<Bytes>(std::uint64_t from, std::size_t size)>;
Reader reader_of(std::shared_ptr<const platform::Handle> file);
Reader reader_of(const platform::Handle& file);  // which outlasts the reader

struct Source {
    std::string name;
    std::uint64_t size = 0;
    Reader read;
    std::function<bool()> changed = [] { return false; };  // since it was opened
};
Result<Source> open_source(const Path& path);        // any file, an empty one too
Result<Source> open_sized_source(const Path& path);  // 1 byte to 2 GiB, as the ways without a digest take it
Result<Source> open_plain_source(const Path& path);  // the same, with a text of its own for what is no file
Source memory_source(std::string name, Bytes content);

// Hands `size` bytes to `take`, a block at a time; fails with `cut` when the file ends before.
Result<> read_blocks(const Reader& read, std::uint64_t from, std::uint64_t size, std::string_view cut,
                     const std::function<Result<>(ByteView)>& take);

// How long a receiver may take to check and publish a file of this size. Some sticks write 4 MB a second.
constexpr std::chrono::seconds check_limit(std::uint64_t size) { return std::chrono::seconds(60 + size / 4'000'000); }

// The digest of a file that has exactly this size.
Result<proto::file2::Digest> hash_transfer(const Reader& read, std::uint64_t size, const Stop& stop);

}  // namespace qz::transfer
