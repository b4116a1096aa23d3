#include "transfer/remote_disk.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "platform/errors.h"

namespace qz::transfer {

using platform::FileKind;
using platform::Handle;
using proto::DiskRow;

namespace {

constexpr std::size_t most_seen = 64, most_requests = 16, most_listed = 50'000;
constexpr std::ptrdiff_t most_at_work = 5;
constexpr auto soon = 1s;                  // what takes longer no longer holds up the next request
constexpr auto answer_limit = 7s;          // the specialist waits a little longer
constexpr std::size_t pages_at_once = 16;  // few enough not to get lost

// The folder itself, wherever links on the way lead.
std::optional<Path> real_folder(const std::optional<Path>& path) {
    std::error_code error;
    if (path && std::filesystem::is_directory(*path, error)) return std::filesystem::canonical(*path, error);
    return {};
}

bool is_open(const Path& real, const std::vector<Path>& open) {
    return std::ranges::any_of(open, [&](const Path& folder) {
        const auto root = real_folder(folder);
        return root && std::ranges::mismatch(*root, real).in1 == root->end();
    });
}

// All of them, the first most_rows in their order.
std::optional<std::vector<DiskRow>> rows_of(const Path& real) {
    const auto folder = platform::hold_folder(real);
    const auto names = folder ? platform::names_in(*folder) : fail(folder.error());
    if (!names) return {};
    struct Entry {
        bool is_file;
        std::string lower, name;
        std::uint64_t size;
        auto operator<=>(const Entry&) const = default;
    };
    std::vector<Entry> entries;
    for (const auto& name : *names) {
        const auto info = platform::info_of(*folder, name);
        if (!info || name.contains('\\')) continue;
        const bool is_folder = info->kind == FileKind::folder;
        auto shown = to_utf8(name);
        entries.push_back({!is_folder, lower_case(shown), std::move(shown), is_folder ? 0 : info->size});
    }
    std::ranges::partial_sort(entries, entries.begin() + std::ptrdiff_t(std::min(entries.size(), most_rows)));
    std::vector<DiskRow> rows;
    for (auto& entry : entries) rows.push_back({std::move(entry.name), !entry.is_file, entry.size});
    return rows;
}

// The root folder has no name.
Result<> remove_one(const Handle& folder, const std::string& name) {
    if (name.empty()) return fail("диск целиком не удаляется");
    const auto info = platform::info_of(folder, name);
    if (!info || (info->kind != FileKind::file && info->kind != FileKind::folder)) return fail("нет такого файла");
    if (platform::remove_in(folder, name)) return {};
    return fail(info->kind == FileKind::file ? "файл не удалился" : "папка не пуста или не удалилась");
}

Result<> rename_one(const Handle& folder, const std::string& name, std::string_view wanted) {
    if (name.empty()) return fail("диск не переименовывается");
    const std::string new_name(trim(wanted));
    const bool taken = !new_name.empty() && new_name != "." && new_name != ".." &&
                       new_name.find_first_of("/\\*:?\"<>|") == new_name.npos;
    if (!taken) return fail("имя не принято");
    const auto renamed = platform::rename_in(folder, name, new_name, false);
    if (renamed) return {};
    return fail(renamed.error().code == platform::exists ? "имя занято" : "имя не сменилось");
}

}  // namespace

bool is_peer_path(std::string_view path) {
    const auto is_separator = [](char c) { return c == '\\' || c == '/'; };
    const bool on_drive = path.size() >= 3 && path[1] == ':' && is_separator(path[2]);
    const bool on_network = path.size() >= 3 && is_separator(path[0]) && is_separator(path[1]);
    if ((!on_drive && !on_network) || path.size() > proto::disk::max_path) return false;
    for (std::size_t start = 0; start <= path.size();) {
        const auto end = std::min(path.find_first_of("/\\", start), path.size());
        if (path.substr(start, end - start) == "..") return false;
        start = end + 1;
    }
    return true;
}

std::optional<Path> from_peer_path(std::string_view path) {
    if (!is_peer_path(path) || (path[0] | 0x20) != 'c' || path[1] != ':') return {};
    std::string here(path.substr(2));
    std::ranges::replace(here, '\\', '/');
    const auto plain = Path(here).lexically_normal();
    return plain.has_filename() ? plain : plain.parent_path();
}

std::string to_peer_path(const Path& path) {
    std::string there = "C:" + path.string();
    std::ranges::replace(there, '/', '\\');
    return there;
}

std::string parent_disk(std::string_view path) {
    while (path.ends_with('\\') || path.ends_with('/')) path.remove_suffix(1);
    const auto separator = path.find_last_of("\\/");
    if (separator == path.npos) return {};
    return std::string(path.substr(0, std::max<std::size_t>(separator, 3)));  // of C:\file it is C:\ .
}

void DiskServer::on(const proto::disk::Ask& message, Instant now) {
    auto known = std::ranges::find(requests_, message.path, &Request::listed);
    if (known != requests_.end() && known->given_up && known->answer.ready()) {
        requests_.erase(known);  // it may be old by now
        known = requests_.end();
    }
    if (known == requests_.end()) return add({message.path, [path = message.path] { return list(path); }, now});
    // Asked again while the drive still works on it.
    if (std::exchange(known->given_up, false)) known->since = now;
}

void DiskServer::on(const proto::disk::Remove& message, Instant now) {
    add({{}, [path = message.path, open = open_folders()] { return change(path, open, remove_one); }, now});
}

void DiskServer::on(const proto::disk::Rename& message, Instant now) {
    const auto rename = [path = message.path, open = open_folders(), new_name = message.new_name] {
        return change(path, open, [&](const Handle& folder, const std::string& name) {
            return rename_one(folder, name, new_name);
        });
    };
    add({{}, rename, now});
}

Result<DiskServer::Answer> DiskServer::list(const std::string& path) {
    if (path.empty()) return Answer{proto::disk_pages(path, {{"C:\\", true, 0}})};
    const auto local = from_peer_path(path);
    if (!local) return fail("путь не принят");
    const auto real = real_folder(local);
    auto rows = real ? rows_of(*real) : std::nullopt;
    if (!rows) return fail("папка не открылась");
    const auto all = rows->size();
    rows->resize(std::min(all, most_rows));
    return Answer{proto::disk_pages(path, *rows), real, all};
}

// Answers with what the folder has then.
Result<DiskServer::Answer> DiskServer::change(const std::string& path, const std::vector<Path>& open,
                                              const Change& change) {
    const auto local = from_peer_path(path);
    if (!local) return fail("путь не принят");
    const auto real = real_folder(local->parent_path());
    if (!real || !is_open(*real, open)) return fail("папка не открыта для записи");
    const auto folder = platform::hold_folder(*real);
    if (!folder) return fail(folder.error());
    if (auto done = change(*folder, local->filename()); !done) return fail(done.error());
    return list(to_peer_path(local->parent_path()));
}

std::vector<Path> DiskServer::open_folders() const {
    auto open = seen_;
    open.push_back(intake_.folder);
    return open;
}

IncomingFile::Place DiskServer::upload_place(std::string folder) const {
    return [folder = std::move(folder), open = open_folders()]() -> Result<Path> {
        const auto real = real_folder(from_peer_path(folder));
        if (!real || !is_open(*real, open)) return fail("папка не открыта для записи");
        return *real;
    };
}

void DiskServer::add(Request request) {
    if (!intake_.terms().files) {
        peer_.send(proto::pack<proto::DiskMsg>(proto::disk::Deny{}));
        return;
    }
    if (requests_.size() == most_requests) {
        const auto stuck = std::ranges::find_if(requests_, &Request::given_up);
        if (stuck == requests_.end()) return;
        requests_.erase(stuck);
    }
    requests_.push_back(std::move(request));
    start_next(requests_.back().since);
}

void DiskServer::start_next(Instant now) {
    const auto next = std::ranges::find_if(requests_, [](const Request& request) { return !request.answer; });
    const auto at_work =
        std::count_if(requests_.begin(), next, [](const Request& request) { return !request.given_up; });
    if (next == requests_.end() || at_work >= most_at_work) return;
    if (next != requests_.begin() && now - std::prev(next)->since < soon) return;
    next->since = now;
    next->answer = {intake_.worker, [work = next->work](const Stop&) -> Answer {
                        const auto answer = as_person_here.run(work);
                        return answer ? *answer : Answer{{proto::disk_fail(answer.error().text)}};
                    }};
}

void DiskServer::take(const Answer& answer) {
    std::ranges::copy(answer.payloads, std::back_inserter(answers_));
    // It would be taken for the end of an upload.
    if (answer.entries > most_rows && !uploading_())
        answers_.push_back(proto::disk_fail(fmt::format("показано {} из {}", most_rows, answer.entries)));
    if (answer.seen && seen_.size() < most_seen && std::ranges::find(seen_, *answer.seen) == seen_.end())
        seen_.push_back(*answer.seen);
}

bool DiskServer::busy() const { return !answers_.empty() || !std::ranges::all_of(requests_, &Request::given_up); }

void DiskServer::step(Instant now) {
    for (auto request = requests_.begin(); request != requests_.end();) {
        const bool ready = request->answer.ready();
        if (ready && !request->given_up) take(request->answer.take());
        if (!ready && !request->given_up && now - request->since >= answer_limit) {
            answers_.push_back(proto::disk_fail("нет ответа"));
            request->given_up = true;
        }
        const bool over = ready || (request->given_up && !request->answer);
        request = over ? requests_.erase(request) : std::next(request);
    }
    start_next(now);
    for (auto room = std::min(peer_.room(), pages_at_once); room && !answers_.empty(); --room) {
        peer_.send(answers_.front());
        answers_.pop_front();
    }
}

std::optional<event::DiskList> Listing::add(proto::disk::Page page) {
    if (page.first == 0) {
        list_ = {std::move(page.path), {}};
        next_ = 0;
    }
    if (list_.rows.size() + page.rows.size() > most_listed) {
        list_ = {};
        next_ = 0;
        return {};
    }
    if (page.first != next_) return {};
    next_ = std::uint16_t(std::min<std::size_t>(next_ + page.rows.size(), 65535));
    std::ranges::move(page.rows, std::back_inserter(list_.rows));
    if (page.more) return {};
    next_ = 0;
    return std::exchange(list_, {});
}

std::string disk_status_line(std::string_view text) {
    const auto line = without_controls(text, " ");
    const auto lower = lower_case(line);
    if (lower.contains(proto::disk::person_unknown) || lower.contains(proto::disk::nobody_logged_on))
        return "Доступ к дискам ограничен: на удалённом ПК нет активного сеанса пользователя Windows";
    return "Диск: " + line;
}

}  // namespace qz::transfer
