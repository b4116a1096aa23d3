// Files between the two PCs of a session, in two generations, and the rule for their names.
#pragma once
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "proto/pack.h"

namespace qz::proto {

// Every file name from a peer or to one passes through this: the last component of `name` without characters that a
// file system may refuse or misread, at most 60 characters; "файл" when nothing is left.
std::string file_name(std::string_view name);
// The same for a file that is sent. It fits every message: of a long name the end of its stem goes, not its extension.
std::string sent_name(std::string_view name);

// Bytes of a file.
struct Part {
    std::uint64_t from, to;
};

// File transfer version 2: one file or one packed folder under an id, resumed where it stopped and checked by its
// digest. The packets travel as disk::File2.
namespace file2 {

using Id = ByteArray<16>;
using Digest = ByteArray<32>;

inline constexpr std::uint64_t max_size = 2'147'483'648;
inline constexpr std::size_t max_chunk = 800;
inline constexpr std::uint32_t max_files = 4096;

struct Probe {  // does the other side know version 2?
    Id id;
};
struct Ready {  // it does
    Id id;
};
struct Offer {
    Id id;
    std::string name;
    std::uint64_t size;
    Digest sha256;
};
struct Have {  // already held: go on from there
    Id id;
    std::uint64_t bytes;
};
struct Chunk {
    Id id;
    std::uint64_t offset;
    Bytes data;
};
struct Ack {  // written without a gap
    Id id;
    std::uint64_t bytes;
};
struct Commit {  // all data was sent
    Id id;
};
struct Published {  // the receiver's final answer
    Id id;
    std::uint64_t size;
    Digest sha256;
};
struct Fail {
    Id id;
    std::string reason;  // at most 160 bytes
};
struct Cancel {
    Id id;
};
struct FolderOffer {
    Id id;
    std::string name;
    std::uint32_t files;
    std::uint64_t size;
    Digest sha256;
};
struct Ahead {  // has come behind a gap, the first of it; beside an Ack, as older peers drop this
    Id id;
    std::vector<Part> parts;  // in their order
};

}  // namespace file2

using File2Msg =
    std::variant<file2::Probe, file2::Ready, file2::Offer, file2::Have, file2::Chunk, file2::Ack, file2::Commit,
                 file2::Published, file2::Fail, file2::Cancel, file2::FolderOffer, file2::Ahead>;

// Whether names, sizes and data keep their limits.
bool valid_file2(const File2Msg& message);

std::optional<Bytes> pack_file2(const File2Msg& message);  // nothing for an invalid message
std::optional<File2Msg> unpack_file2(ByteView packet);

// The older way: a small file, held whole in memory by the receiver (channel 7).
namespace file {

inline constexpr std::size_t max_size = 700'000;
inline constexpr std::size_t max_chunk = 800;

struct Offer {
    std::uint32_t id;
    std::string name;  // the receiver cleans it with file_name
    std::uint32_t size;
};
struct Chunk {
    std::uint32_t id;
    std::uint32_t offset;
    Bytes data;
};
struct End {
    std::uint32_t id;
};
struct Deny {};
struct ShelfOffer {  // as Offer, for a file from a clipboard
    std::uint32_t id;
    std::string name;
    std::uint32_t size;
};
struct ShelfDone {};  // that was the clipboard's last file

}  // namespace file

using FileMsg = std::variant<file::Offer, file::Chunk, file::End, file::Deny, file::ShelfOffer, file::ShelfDone>;
extern template void pack_to(Bytes&, const FileMsg&);
extern template std::optional<FileMsg> unpack(ByteView, const char**);

}  // namespace qz::proto
