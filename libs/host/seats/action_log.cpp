#include "host/seats/action_log.h"

#include <fmt/chrono.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cctype>

#include "base/local_time.h"
#include "base/text.h"
#include "host/host.h"
#include "lan/trust.h"
#include "platform/errors.h"
#include "proto/files.h"
#include "proto/pc_number.h"
#include "proto/policy.h"
#include "records/protection.h"

namespace qz::host {

namespace {

constexpr std::string_view suffix = "-actions.log";
constexpr std::size_t most_logs = 200, most_bytes = 0x80000, longest_line = 300, longest_tag = 16;
constexpr int most_of_one_second = 99;

bool is_plain(char c) { return std::isalnum(static_cast<unsigned char>(c)); }

// Leaves room for one more.
void rotate(const platform::Handle& folder) {
    struct Log {
        WallTime modified;
        std::string name;
        auto operator<=>(const Log&) const = default;
    };
    std::vector<Log> logs;
    for (auto& name : platform::names_in(folder).value_or(std::vector<std::string>())) {
        if (name.size() <= suffix.size() || !name.ends_with(suffix)) continue;
        if (!std::ranges::all_of(name, [](char c) { return is_plain(c) || std::string_view("-._").contains(c); }))
            continue;
        const auto found = platform::info_of(folder, name);
        if (found && found->kind == platform::FileKind::file) logs.push_back({found->modified, std::move(name)});
    }
    std::ranges::sort(logs);
    for (std::size_t i = 0; i + most_logs <= logs.size(); ++i) platform::remove_in(folder, logs[i].name);
}

// For the file's name: the last three digits of the number.
std::string who_label(std::string_view number) {
    const auto digits = proto::digits_of(number);
    return digits.size() < 3 ? "lan" : "xxxxxx" + digits.substr(digits.size() - 3);
}

struct Opening {
    std::string label, line;
};

Opening opening_of(const Seat& seat) {
    const std::string address = seat.lan ? seat.lan->peer.address().to_string() : "";
    const auto way = seat.lan ? "локальная сеть" : "сервер";
    if (seat.outgoing_to) {
        const auto& to = *seat.outgoing_to;
        const auto peer = seat.lan             ? address
                          : proto::digits9(to) ? proto::masked_number(to)
                          : to.empty()         ? "ПК без номера"
                                               : to;
        return {"out" + who_label(to), fmt::format("Исходящий сеанс: к {}, способ: {}", peer, way)};
    }
    const auto& number = seat.guest.specialist;
    auto peer = seat.lan         ? fmt::format("{}, отпечаток {}", address, lan::device_fingerprint(seat.lan->peer_key))
                : number.empty() ? "без номера"
                                 : proto::masked_number(number);
    if (!seat.lan && seat.guest.to_password) peer += ", по паролю доступа";
    return {seat.lan         ? "lan"
            : number.empty() ? "srv"
                             : who_label(number),
            fmt::format("Подключён: {}, способ: {}, доступ: {}", peer, way,
                        actions::describe_flags(seat.guest.rights_in_use()))};
}

}  // namespace

std::optional<ActionLog> ActionLog::create(const platform::Path& path, std::string_view label) {
    const auto folder = setup::acl::ensure_dir(path);
    if (!folder) return std::nullopt;
    rotate(*folder);

    std::string tag;
    std::ranges::copy_if(label, std::back_inserter(tag), is_plain);
    tag.resize(std::min(tag.size(), longest_tag));
    const auto stem = fmt::format("{}-{:%Y-%m-%d_%H-%M-%S}", tag.empty() ? "sess" : tag, local_time());
    for (int n = 1; n <= most_of_one_second; ++n) {
        const auto name = n == 1 ? fmt::format("{}{}", stem, suffix) : fmt::format("{}-{}{}", stem, n, suffix);
        auto file = platform::create_file(*folder, name, setup::acl::file_access(true));
        if (file) return ActionLog(std::move(*file));
        if (file.error().code != platform::exists) break;
    }
    return std::nullopt;
}

ActionLog::~ActionLog() {
    if (!file_) return;
    for (const auto& line : repeats_.due(true)) add(line);
}

void ActionLog::add(std::string_view text) {
    const auto line =
        fmt::format("{:%Y-%m-%d %H:%M:%S} {}\n", local_time(), first_chars(without_controls(text, " "), longest_line));
    if (platform::write_file(file_, as_bytes(line))) written_ += line.size();
}

void ActionLog::write(std::string_view text, std::string_view kind) {
    if (const auto line = repeats_.say(kind, text)) add(*line);
}

void ActionLog::write_counts() {
    for (const auto& line : repeats_.due()) add(line);
}

void ActionLog::list(std::string_view text) {
    if (written_ < most_bytes) return add(text);
    if (std::exchange(listed_all_, false))
        add("журнал достиг предела размера, дальнейшие файлы в нём не перечисляются");
}

void ensure_seat_log(Host& host, Seat& seat) {
    if (seat.action_log || seat.action_log_failed) return;
    const auto opening = opening_of(seat);
    seat.action_log = ActionLog::create(host.cfg.state_dir / "sessions", opening.label);
    seat.action_log_failed = !seat.action_log;
    log_action(seat, opening.line);
}

void keep_action_logs(Host& host) {
    host.seats.each([&](Seat& seat) {
        if (seat.under_way()) ensure_seat_log(host, seat);
        if (seat.action_log) seat.action_log->write_counts();
    });
}

void log_action(Seat& seat, std::string_view text, std::string_view kind) {
    if (seat.action_log) seat.action_log->write(text, kind);
}

void log_transfer(Seat& seat, std::string_view text) {
    if (seat.action_log) seat.action_log->list(text);
}

namespace actions {

std::string describe_flags(std::uint32_t rights) {
    using namespace proto::policy;
    std::vector<std::string_view> words;
    if (rights & view) words.push_back("просмотр");
    if (rights & control) words.push_back("ввод");
    if (rights & processes) words.push_back("процессы");
    if (rights & no_sound) words.push_back("без звука");
    const bool in = allows(rights, Action::files_in), out = allows(rights, Action::files_out);
    words.push_back(in && out ? "файлы в обе стороны"
                    : in      ? "файлы только к ПК"
                    : out     ? "файлы только от ПК"
                              : "без файлов");
    words.push_back(!(rights & clipboard)         ? "без буфера обмена"
                    : rights & no_clipboard_files ? "буфер только текст"
                                                  : "буфер текст и файлы");
    return fmt::format("{}", fmt::join(words, ", "));
}

std::string file_line(bool serves_peer, bool receiving, std::string_view name, std::uint64_t size, bool ok) {
    const auto phrase = serves_peer ? receiving ? "Файл к ПК" : "Файл от ПК специалисту"
                        : receiving ? "Файл с удалённого ПК"
                                    : "Файл на удалённый ПК";
    const auto done = !receiving ? "отправлен" : serves_peer ? "принят" : "получен";
    return fmt::format("{}: {}, {} байт, {}{}", phrase, proto::file_name(name), size, ok ? "" : "не ", done);
}

}  // namespace actions
}  // namespace qz::host
