#include "transfer/archive.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <vector>

#include "base/text.h"
#include "platform/errors.h"
#include "proto/files.h"
#include "transfer/source.h"

namespace qz::transfer {

using platform::FileKind;
using platform::Handle;

namespace {

constexpr std::string_view header = "QZFOLDER1\n";
constexpr std::uint64_t folder_mark = ~std::uint64_t();
constexpr std::size_t max_entries = 8192, max_name = 240, max_part = 120, max_depth = 32;
constexpr auto max_size = proto::file2::max_size;  // of the archive, and of all files in it

constexpr std::string_view no_links = "ссылки и точки повторной обработки в папке запрещены";
constexpr std::string_view twice = "рядом лежит то же имя с другими заглавными буквами";
std::unexpected<Error> refuse(std::string_view text) { return fail(std::string(text)); }
std::unexpected<Error> about(std::string_view path, std::string_view text) {
    return fail(fmt::format("{}: {}", without_controls(to_utf8(std::string(path)), " "), text));
}
std::unexpected<Error> about(std::string_view path, const Error& error) { return about(path, error.text); }
std::unexpected<Error> cancelled() { return fail("передача папки отменена"); }

// A device of some systems, whatever stands behind its first dot.
bool is_device(std::string_view part) {
    std::string stem(part.substr(0, part.find('.')));
    for (char& c : stem)
        if (c >= 'a' && c <= 'z') c = char(c - 'a' + 'A');
    for (const auto* name : {"CON", "PRN", "AUX", "NUL", "CONIN$", "CONOUT$"})
        if (stem == name) return true;
    if (!stem.starts_with("COM") && !stem.starts_with("LPT")) return false;
    if (stem.size() == 4 && stem[3] >= '0' && stem[3] <= '9') return true;
    return stem.ends_with("¹") || stem.ends_with("²") || stem.ends_with("³");
}

bool is_safe(std::string_view part) {
    return !part.empty() && part.size() <= max_part && !part.starts_with(' ') && !part.ends_with(' ') &&
           !part.ends_with('.') && part.find_first_of("<>\"*?|") == part.npos && !is_device(part);
}

Result<Handle> open_entry(const Handle& folder, const std::string& name, FileKind kind) {
    auto opened = kind == FileKind::folder ? platform::open_folder(folder, name) : platform::open_file(folder, name);
    if (!opened && opened.error().code == platform::redirected) return refuse(no_links);
    if (!opened) return fail("исходник недоступен: " + opened.error().text);
    const auto info = platform::info_of(*opened);
    if (!info) return fail(info.error());
    if (info->kind != kind) return fail("тип исходника изменился");
    return opened;
}

Result<> write_record(const Handle& archive, std::string_view name, std::uint64_t size) {
    Bytes record;
    append_le(record, std::uint32_t(name.size()));
    append_le(record, size);
    append(record, as_bytes(name));
    return platform::write_file(archive, record);
}

// Exactly as many bytes as its record says.
Result<> write_content(const Handle& archive, const Handle& folder, const std::string& name,
                       const platform::FileInfo& info, const Stop& stop) {
    constexpr std::string_view changed = "файл изменился во время упаковки";
    const auto file = open_entry(folder, name, FileKind::file);
    if (!file) return fail(file.error());
    const auto copied = read_blocks(reader_of(*file), 0, info.size, changed, [&](ByteView block) -> Result<> {
        if (stop.requested()) return cancelled();
        return platform::write_file(archive, block);
    });
    if (!copied) return copied;
    const auto after = platform::info_of(*file);
    if (!after) return fail(after.error());
    if (after->size != info.size || after->modified != info.modified) return refuse(changed);
    return {};
}

// Reads an archive from front to back.
class Unpacker {
public:
    Unpacker(const Handle& archive, const Handle& target, const UnpackLimits& limits, const Stop& stop)
        : read_(reader_of(archive)), target_(target), limits_(limits), stop_(stop) {}

    Result<> run();

private:
    Result<Bytes> take(std::size_t size);
    Result<> take_entry(std::size_t name_length);
    Result<> take_file(const Handle& folder, const std::string& name, std::uint64_t size);
    Result<const Handle*> enter(const Path& folder);

    Reader read_;
    std::uint64_t at_ = 0;
    const Handle& target_;
    const UnpackLimits& limits_;
    const Stop& stop_;

    std::set<std::string> names_;  // in lower case, as some systems compare them
    std::uint32_t files_ = 0;
    std::uint64_t size_ = 0;
    Path entered_;  // entries of one folder follow each other
    Handle folder_;
};

Result<Bytes> Unpacker::take(std::size_t size) {
    auto bytes = read_(at_, size);
    if (bytes && bytes->size() < size) return fail("архив оборван");
    at_ += size;
    return bytes;
}

// The folder below the target, created if need be.
Result<const Handle*> Unpacker::enter(const Path& folder) {
    if (folder.empty()) return &target_;
    if (folder_ && folder == entered_) return &folder_;
    const Handle* above = &target_;
    Handle held;
    for (const auto& part : folder) {
        auto next = platform::create_plain_folder(*above, part);
        if (!next && next.error().code == platform::exists) next = platform::open_folder(*above, part);
        if (!next) return fail(next.error());
        held = std::move(*next);
        above = &held;
    }
    folder_ = std::move(held);
    entered_ = folder;
    return &folder_;
}

Result<> Unpacker::take_file(const Handle& folder, const std::string& name, std::uint64_t size) {
    if (!limits_.file_size || size > std::min(limits_.file_size, max_size))
        return about(name, "файл в папке превышает предел политики");
    if (++files_ > proto::file2::max_files) return fail("в папке слишком много файлов");
    if ((size_ += size) > max_size) return fail("папка больше 2 ГБ");
    const auto file = platform::create_plain_file(folder, name);
    if (!file) return fail(file.error());
    const auto copied = read_blocks(read_, at_, size, "архив оборван", [&](ByteView block) -> Result<> {
        if (stop_.requested()) return cancelled();
        return platform::write_file(*file, block);
    });
    at_ += size;
    return copied;
}

Result<> Unpacker::take_entry(std::size_t name_length) {
    if (stop_.requested()) return cancelled();
    if (name_length > max_name) return fail("имя в папке слишком длинное");
    const auto head = take(8 + name_length);
    if (!head) return fail(head.error());
    const auto size = load_le<std::uint64_t>(head->data());
    const auto name = as_text(*head).substr(8);
    if (!is_utf8(name)) return fail("имя не в UTF-8");
    const auto path = folder_relative_path(name);
    if (!path) return about(name, "опасный путь в папке");
    if (names_.size() == max_entries) return fail("повтор пути или слишком много записей");
    if (!names_.insert(lower_case(name)).second) return about(name, twice);

    const auto folder = enter(size == folder_mark ? *path : path->parent_path());
    if (!folder) return fail(folder.error());
    if (size == folder_mark) return {};
    return take_file(**folder, path->filename(), size);
}

Result<> Unpacker::run() {
    const auto first = read_(0, header.size());
    if (!first) return fail(first.error());
    if (as_text(*first) != header) return fail("формат папки не распознан");
    at_ = header.size();
    for (;;) {
        const auto length = take(4);
        if (!length) return fail(length.error());
        if (const auto name_length = load_le<std::uint32_t>(length->data())) {
            if (auto taken = take_entry(name_length); !taken) return taken;
            continue;
        }
        const auto more = read_(at_, 1);
        if (!more) return fail(more.error());
        if (!more->empty()) return fail("лишние данные в архиве");
        if (files_ != limits_.files) return fail("число файлов не совпало с предложением");
        return {};
    }
}

}  // namespace

std::optional<Path> folder_relative_path(std::string_view name) {
    if (name.empty() || name.size() > max_name || name.find_first_of(":\\") != name.npos ||
        without_controls(name) != name)
        return {};
    std::size_t depth = 1;
    for (auto rest = name;; rest.remove_prefix(rest.find('/') + 1), ++depth) {
        if (depth > max_depth || !is_safe(rest.substr(0, rest.find('/')))) return {};
        if (!rest.contains('/')) return Path(name);
    }
}

Result<std::uint32_t> pack_folder(const Path& source, const Handle& archive, const Stop& stop) {
    std::error_code ignored;
    if (!std::filesystem::is_directory(source, ignored)) return fail("это не папка");
    auto root = platform::hold_folder(source);
    if (!root && root.error().code == platform::redirected) return refuse(no_links);
    if (!root) return fail("исходник недоступен: " + root.error().text);
    if (auto written = platform::write_file(archive, as_bytes(header)); !written) return fail(written.error());

    // Folders are opened when their turn comes, so that few are held at once.
    using Held = std::shared_ptr<const Handle>;
    struct Waiting {
        Held above;
        std::string name, path;
    };
    std::vector<Waiting> waiting;
    std::size_t entries = 0;
    std::set<std::string> paths;  // in lower case, as some systems compare them
    std::uint32_t files = 0;
    std::uint64_t size = 0;

    const auto add = [&](const Held& folder, const std::string& name, const std::string& path) -> Result<> {
        if (stop.requested()) return cancelled();
        const auto info = platform::info_of(*folder, name);
        if (!info) return about(path, info.error());
        if (info->kind != FileKind::file && info->kind != FileKind::folder) return about(path, no_links);
        if (++entries > max_entries) return fail("в папке больше 8192 записей");
        if (!is_utf8(name)) return about(path, "имя не в UTF-8");
        if (!folder_relative_path(path)) return about(path, "в папке есть недопустимое имя");
        if (!paths.insert(lower_case(path)).second) return about(path, twice);
        if (info->kind == FileKind::folder) {
            waiting.push_back({folder, name, path});
            return write_record(archive, path, folder_mark);
        }
        if (++files > proto::file2::max_files) return fail("в папке больше 4096 файлов");
        if (info->size > max_size - size) return fail("папка больше 2 ГБ");
        size += info->size;
        if (auto written = write_record(archive, path, info->size); !written) return written;
        auto written = write_content(archive, *folder, name, *info, stop);
        if (!written && !stop.requested()) return about(path, written.error());
        return written;
    };

    auto folder = std::make_shared<const Handle>(std::move(*root));
    for (std::string path;;) {
        const auto names = platform::names_in(*folder);
        if (!names) return fail(names.error());
        for (const auto& name : *names)
            if (auto added = add(folder, name, path + name); !added) return fail(added.error());
        if (waiting.empty()) break;
        if (stop.requested()) return cancelled();
        const auto next = std::move(waiting.back());
        waiting.pop_back();
        auto opened = open_entry(*next.above, next.name, FileKind::folder);
        if (!opened) return about(next.path, opened.error());
        folder = std::make_shared<const Handle>(std::move(*opened));
        path = next.path + "/";
    }

    Bytes end;
    append_le(end, std::uint32_t(0));
    if (auto written = platform::write_file(archive, end); !written) return fail(written.error());
    const auto whole = platform::info_of(archive);
    if (!whole) return fail(whole.error());
    if (whole->size > max_size) return fail("упакованная папка больше 2 ГБ");
    return files;
}

Result<> unpack_folder(const Handle& archive, const Handle& target, const UnpackLimits& limits, const Stop& stop) {
    return Unpacker(archive, target, limits, stop).run();
}

}  // namespace qz::transfer
