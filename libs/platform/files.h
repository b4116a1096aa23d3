// Files and folders that others on this PC can reach too. A folder is opened without following a single link, and
// everything in it is reached through the held handle: moving or replacing a folder of the path diverts nothing.
//
// Names are those of entries directly in the folder. Rules may ask for a failure's code: `missing`, `exists`,
// `denied`, `redirected`.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/places.h"

namespace qz::platform {

struct Access;

// Something that the operating system holds open for us, closed with its owner.
class Handle {
public:
    Handle() = default;
    explicit Handle(int number) : number_(number) {}
    Handle(Handle&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Handle& operator=(Handle&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Handle();

    int get() const { return number_; }
    int release() { return std::exchange(number_, -1); }  // the caller closes it
    explicit operator bool() const { return number_ >= 0; }

private:
    int number_ = -1;
};

// Equal for the same file or folder only, as long as it exists.
struct FileIdentity {
    std::uint32_t volume = 0;
    std::uint32_t index_high = 0;
    std::uint32_t index_low = 0;

    bool operator==(const FileIdentity&) const = default;
};

enum class FileKind { file, folder, link, other };

struct FileInfo {
    FileKind kind = FileKind::other;
    std::uint64_t size = 0;
    std::uint64_t names = 0;  // hard links
    WallTime modified;
    FileIdentity identity;
};

// Opens the folder at an absolute path.
Result<Handle> hold_folder(const Path& path);
// The same; folders that are missing are created.
Result<Handle> make_folders(const Path& path);

Result<Handle> open_folder(const Handle& folder, const std::string& name);
Result<Handle> open_file(const Handle& folder, const std::string& name);  // for reading; also opens a folder
Result<FileInfo> info_of(const Handle& handle);
Result<FileInfo> info_of(const Handle& folder, const std::string& name);  // of a link: the link itself
Result<std::vector<std::string>> names_in(const Handle& folder);

// New ones only (`exists` otherwise), with `access` from the start.
Result<Handle> create_file(const Handle& folder, const std::string& name, const Access& access);
Result<Handle> create_folder(const Handle& folder, const std::string& name, const Access& access);
// New ones too, open to the same people as the folder that they lie in.
Result<Handle> create_plain_file(const Handle& folder, const std::string& name);
Result<Handle> create_plain_folder(const Handle& folder, const std::string& name);
// Without a name: it is gone with its handle, unless it gets one that is free. Not every disk has such files.
Result<Handle> create_plain_file(const Handle& folder);
Result<> name_file(const Handle& file, const Handle& folder, const std::string& name);
// For this process alone: it has no name, and is gone with its handle.
Result<Handle> create_nameless_file(const Handle& folder);

Result<Handle> open_plain_file(const Path& file);  // for reading, by its path, links and all
Result<Bytes> read_file(const Handle& file, std::uint64_t limit, std::uint64_t from = 0);  // at most `limit` bytes
Result<Bytes> read_plain_file(const Path& file, std::uint64_t limit);
// For everybody to read, in folders that are created where they are missing.
Result<> replace_plain_file(const Path& file, std::string_view content);
Result<> write_file(const Handle& file, ByteView bytes);                            // all of them
Result<> reserve(const Handle& file, std::uint64_t size);                           // room on the disk for so much
Result<> make_runnable(const Handle& file);                                         // by those who may read it
Result<> append_to(const Handle& folder, const std::string& name, ByteView bytes);  // creates the file if need be
Result<> flush(const Handle& handle);                                               // until the disk has it
Result<> flush_all(const Handle& handle);  // until its disk has all that was written to it

// Both names stand for the old or the new content at any moment, whatever ends this process.
Result<> rename_in(const Handle& folder, const std::string& from, const std::string& to, bool replace);
Result<> remove_in(const Handle& folder, const std::string& name);    // a file, link or empty folder
Result<> remove_tree(const Handle& folder, const std::string& name);  // also a folder with all that lies in it

}  // namespace qz::platform
