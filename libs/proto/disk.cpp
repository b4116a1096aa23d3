#include "proto/disk.h"

#include "base/text.h"
#include "proto/compact.h"

namespace qz::proto {

template void pack_to(Bytes&, const DiskMsg&);
template std::optional<DiskMsg> unpack(ByteView, const char**);

namespace {

std::optional<Bytes> fitting(const DiskMsg& message) {
    std::optional payload = pack(message);
    if (payload->size() > disk::max_payload) payload.reset();
    return payload;
}

bool is_path(std::string_view path) { return !path.empty() && path.size() <= disk::max_path; }
bool is_name(std::string_view name) {
    return !name.empty() && name.size() <= disk::max_name && name.find_first_of("/\\") == name.npos;
}

template <class Message>
std::optional<Bytes> about_file(std::string_view name, auto... fields) {
    std::string cleaned = file_name(name);
    if (cleaned.size() > disk::max_name) return {};
    return fitting(Message{std::move(cleaned), fields...});
}

}  // namespace

std::optional<Bytes> disk_ask(std::string_view path) {
    if (!path.empty() && !is_path(path)) return {};
    return fitting(disk::Ask{std::string(path)});
}

std::optional<Bytes> disk_pull(std::string_view path) {
    if (!is_path(path)) return {};
    return fitting(disk::Pull{std::string(path)});
}

std::optional<Bytes> disk_aim(std::string_view folder, std::string_view name, std::uint64_t size) {
    if (!is_path(folder) || !is_name(name) || !size || size > file2::max_size) return {};
    return fitting(disk::Aim{std::string(folder), std::string(name), size});
}

std::optional<Bytes> disk_remove(std::string_view path) {
    if (!is_path(path)) return {};
    return fitting(disk::Remove{std::string(path)});
}

std::optional<Bytes> disk_rename(std::string_view path, std::string_view new_name) {
    if (!is_path(path) || !is_name(new_name)) return {};
    return fitting(disk::Rename{std::string(path), std::string(new_name)});
}

std::optional<Bytes> disk_have(std::string_view name, std::uint64_t bytes) {
    return about_file<disk::Have>(name, bytes);
}
std::optional<Bytes> disk_ack(std::string_view name, std::uint64_t bytes) { return about_file<disk::Ack>(name, bytes); }
std::optional<Bytes> disk_abort(std::string_view name) { return about_file<disk::Abort>(name); }

std::optional<Bytes> disk_file2(const File2Msg& message) {
    auto packet = pack_file2(message);
    if (!packet) return {};
    return fitting(disk::File2{std::move(*packet)});
}

Bytes disk_fail(std::string_view text) { return pack<DiskMsg>(disk::Fail{std::string(first_chars(text, 80))}); }

std::vector<Bytes> disk_pages(std::string_view path, const std::vector<DiskRow>& rows) {
    std::vector<Bytes> pages;
    std::size_t done = 0;
    do {
        disk::Page page{std::string(path), std::uint16_t(done), {}, false};
        const auto pack_page = [&] {
            page.more = done + page.rows.size() < rows.size();
            return pack<DiskMsg>(page);
        };
        Bytes packed = pack_page();
        while (done + page.rows.size() < rows.size()) {
            page.rows.push_back(rows[done + page.rows.size()]);
            Bytes longer = pack_page();
            if (longer.size() > disk::max_payload) {
                if (page.rows.size() > 1) {
                    page.rows.pop_back();
                } else {
                    page.rows[0].name = first_chars(page.rows[0].name, 60);
                    packed = pack_page();
                }
                break;
            }
            packed = std::move(longer);
        }
        done += page.rows.size();
        pages.push_back(std::move(packed));
    } while (done < rows.size());
    return pages;
}

}  // namespace qz::proto
