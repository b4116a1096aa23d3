#include "host/seats/chat_history.h"

#include <fmt/chrono.h>

#include <algorithm>
#include <array>

#include "base/local_time.h"
#include "base/text.h"
#include "diag/log.h"
#include "records/protection.h"
#include "state/people_files.h"

namespace qz::host {

namespace {

constexpr std::size_t most_files = 200, most_bytes = 262'144, longest_line = 1024, longest_name = 32;

constexpr std::array<std::string_view, 12> secret_words = {
    "password",    "пароль",      "token",       "токен",      "secret",  "authorization",
    "access_code", "код доступа", "private_key", "device.key", "otpauth", "recovery_code"};

// Turn the text around where it is shown.
constexpr std::array<std::string_view, 9> direction_marks = {"\u202a", "\u202b", "\u202c", "\u202d", "\u202e",
                                                             "\u2066", "\u2067", "\u2068", "\u2069"};

std::string clean(const std::string& line) {
    const auto spaced = without_controls(line, " ");
    std::string text(first_chars(spaced, longest_line));
    const auto lower = lower_case(text);
    if (std::ranges::any_of(secret_words, [&](auto word) { return lower.find(word) != lower.npos; }))
        return "[Строка со служебным секретным полем скрыта]";
    for (const auto mark : direction_marks)
        for (std::size_t at; (at = text.find(mark)) != text.npos;) text.erase(at, mark.size());
    // A spreadsheet would take it for a formula.
    const auto start = trim(text);
    if (!start.empty() && std::string_view("-=+@").contains(start.front())) text.insert(0, "'");
    return text;
}

std::string file_name(std::string_view peer) {
    std::string name;
    for (char c : peer)
        if (name.size() < longest_name && std::isalnum(static_cast<unsigned char>(c))) name += c;
    if (name.empty()) name = "session";
    const auto now = wall_now().time_since_epoch();
    const auto seconds = std::chrono::floor<std::chrono::seconds>(now);
    return fmt::format("{}-{:%Y-%m-%d_%H-%M-%S}-{:09}{}", name, local_time(WallTime(seconds)),
                       std::chrono::nanoseconds(now - seconds).count(), host_steps::chat_suffix);
}

std::string text_of(const std::deque<ChatBox::Line>& history) {
    std::deque<std::string> lines;
    std::size_t size = 0;
    for (auto line = history.rbegin(); line != history.rend(); ++line) {
        auto text = fmt::format("{}: {}", line->mine ? "Вы" : "Собеседник", clean(line->text));
        size += text.size() + 1;
        if (size > most_bytes) break;
        lines.push_front(std::move(text));
    }
    std::string all;
    for (const auto& line : lines) all += (all.empty() ? "" : "\n") + line;
    return all;
}

// What was said to one person here is no other's business; to several, nobody's but the administrator's.
platform::Access access_to(const std::deque<ChatBox::Line>& history) {
    const auto person = history.front().person;
    const bool several = std::ranges::any_of(history, [&](const auto& line) { return line.person != person; });
    auto access = setup::acl::file_access(!person && !several);
    if (person && !several && platform::is_administrator()) access.owner = platform::sid_of_user(*person);
    return access;
}

Result<> save(const platform::Path& path, std::string_view peer, const std::deque<ChatBox::Line>& history) {
    const auto folder = setup::acl::ensure_dir(path);
    if (!folder) return fail(folder.error());
    const auto names = platform::names_in(*folder);
    if (!names) return fail(names.error());
    if (std::ranges::count_if(*names, [](const auto& name) { return name.ends_with(host_steps::chat_suffix); }) >=
        std::ptrdiff_t(most_files))
        return fail("Каталог истории заполнен; сохраните или удалите старые журналы");
    const auto name = file_name(peer);
    const auto file = platform::create_file(*folder, name, access_to(history));
    if (!file) return fail(file.error());
    auto written = platform::write_file(*file, as_bytes(text_of(history)));
    if (written) written = platform::flush(*file);
    if (!written) platform::remove_in(*folder, name);
    return written;
}

}  // namespace

void save_chat(const platform::Path& folder, std::string_view peer, const std::deque<ChatBox::Line>& history) {
    if (!save(folder, peer, history))
        diag("Не удалось сохранить историю переписки: проверьте права и лимит каталога sessions");
}

}  // namespace qz::host
