// The remote disk (channel 9): listings, single files each way, and the packets of file transfer version 2.
// The specialist's side asks, the supported PC serves.
#pragma once
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "proto/files.h"
#include "proto/pack.h"

namespace qz::proto {

struct DiskRow {
    std::string name;  // of a drive: C:\ .
    bool dir;          // a folder or a drive
    std::uint64_t size;
};

namespace disk {

inline constexpr std::size_t max_payload = 1000;  // a longer one is dropped unread
inline constexpr std::size_t max_path = 240;
inline constexpr std::size_t max_name = 80;

// Listing
struct Ask {
    std::string path;  // empty: the drives
};
struct Page {
    std::string path;
    std::uint16_t first;  // index of the first row in the whole listing
    std::vector<DiskRow> rows;
    bool more;
};

// To the supported PC and from it
struct Pull {
    std::string path;
};
struct Deny {};
struct Fail {
    std::string text;
};
// Texts by which the specialist's end knows that nobody is logged on there, whatever else stands around them.
inline constexpr char nobody_logged_on[] = "нет интерактивного сеанса",
                      person_unknown[] = "токен интерактивного пользователя недоступен";
struct Aim {  // an upload begins
    std::string folder;
    std::string name;
    std::uint64_t size;
};
struct Data {
    std::uint32_t offset;
    Bytes bytes;
};
struct Done {};
struct Cancel {};
struct Remove {
    std::string path;
};
struct Rename {
    std::string path;
    std::string new_name;  // a name, not a path
};

// Older peers send files in these; they are answered with Have, Ack, Abort, Fail or Deny, and never sent.
struct FileStart {
    std::string name;
    std::uint64_t size;
};
struct Have {
    std::string name;
    std::uint64_t bytes;
};
struct FileData {
    std::string name;
    std::uint64_t offset;
    Bytes bytes;
};
struct Ack {
    std::string name;
    std::uint64_t bytes;
};
struct FileEnd {
    std::string name;
};
struct Abort {
    std::string name;
};

struct File2 {
    Bytes packet;
};

struct Ahead {  // as file2::Ahead
    std::string name;
    std::vector<Part> parts;
};

}  // namespace disk

using DiskMsg = std::variant<disk::Ask, disk::Page, disk::Pull, disk::Deny, disk::Fail, disk::Aim, disk::Data,
                             disk::Done, disk::Cancel, disk::Remove, disk::Rename, disk::FileStart, disk::Have,
                             disk::FileData, disk::Ack, disk::FileEnd, disk::Abort, disk::File2, disk::Ahead>;
extern template void pack_to(Bytes&, const DiskMsg&);
extern template std::optional<DiskMsg> unpack(ByteView, const char**);

// Payloads ready to send; nothing when a path, a name or a size is out of bounds. What has no bounds needs no
// function of its own: pack<DiskMsg>(disk::Cancel{}).
std::optional<Bytes> disk_ask(std::string_view path);
std::optional<Bytes> disk_pull(std::string_view path);
std::optional<Bytes> disk_aim(std::string_view folder, std::string_view name, std::uint64_t size);
std::optional<Bytes> disk_remove(std::string_view path);
std::optional<Bytes> disk_rename(std::string_view path, std::string_view new_name);
std::optional<Bytes> disk_have(std::string_view name, std::uint64_t bytes);
std::optional<Bytes> disk_ack(std::string_view name, std::uint64_t bytes);
std::optional<Bytes> disk_abort(std::string_view name);
std::optional<Bytes> disk_file2(const File2Msg& message);
Bytes disk_fail(std::string_view text);  // its first 80 characters

// A whole listing in pages that each fit a payload.
std::vector<Bytes> disk_pages(std::string_view path, const std::vector<DiskRow>& rows);

}  // namespace qz::proto
