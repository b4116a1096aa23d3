#include "desktop/link/presence.h"

#include <algorithm>
#include <filesystem>

#include "base/clock.h"
#include "base/product.h"
#include "base/text.h"
#include "channel/endpoint.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/pipes.h"
#include "platform/processes.h"
#include "platform/service_manager.h"

namespace qz::desktop {
namespace {

using platform::Path;

constexpr auto fresh = 90s;
constexpr std::uint64_t log_end = 65536;
constexpr std::size_t longest_problem = 140;

bool service_answers() {
    Loop loop;
    const auto pipe = platform::connect_pipe(loop, pipe_name());
    return pipe || pipe.error().code != platform::missing;
}

enum class Registered { no, runs, stopped, unknown };

Registered start_registered() {
    for (const auto name : product::service_names) {
        const auto status = platform::service_status(name);
        if (!status && status.error().code == platform::service_missing) continue;
        if (!status) return Registered::unknown;
        if (status->state == platform::service_running || status->state == platform::service_start_pending)
            return Registered::runs;
        return platform::start_service(name) ? Registered::runs : Registered::stopped;
    }
    return Registered::no;
}

// The first of the program's names that there is, today's when there is none.
Path file_of_service(const Path& folder, std::string (*file_name)(std::string_view program)) {
    std::error_code ignored;
    for (const auto name : product::service.names)
        if (auto file = folder / file_name(name); is_regular_file(symlink_status(file, ignored))) return file;
    return folder / file_name(product::service.name());
}

bool start_beside_us() {
    static std::optional<platform::Child> started;
    if (started && !started->exit_code()) return true;  // it will answer soon
    const auto program = file_of_service(platform::own_image().parent_path(), platform::program_file_name);
    std::error_code ignored;
    if (!is_regular_file(symlink_status(program, ignored))) return false;
    auto service =
        platform::start({.program = program, .arguments = {"--console"}, .environment = platform::own_environment()});
    if (!service) return false;
    diag("окно подняло console-host {}: канал службы недоступен и регистрация absent", program.string());
    started.emplace(std::move(*service));
    return true;
}

bool tells_failure(std::string_view text) {
    const auto lower = lower_case(text);
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"не ", "отказано", "ошибк", "сбой", "паника", "упал", "оборвал",
                                                "занят", "нельзя", "нет сертификат", "нет файла"},
        [&](auto part) { return lower.contains(part); });
}

}  // namespace

std::optional<std::string> make_sure_service_runs() {
    if (service_answers()) return std::nullopt;
    const auto registered = platform::variable("QZ_CLIENT_DIR") ? Registered::no : start_registered();
    if (registered == Registered::stopped) return "Служба Q-Zandrel остановлена";
    if (registered == Registered::no && !start_beside_us()) return "В папке приложения не найден файл службы q-service";
    return std::nullopt;
}

// It starts with making its key, and its log can't tell what was in the way.
static bool disk_is_full() {
    constexpr std::uintmax_t a_few_files = 64 << 10;
    const auto folder = platform::default_state_dir();
    std::error_code unknown;
    const auto room = std::filesystem::space(exists(folder, unknown) ? folder : folder.parent_path(), unknown);
    return !unknown && room.free < a_few_files;
}

std::optional<std::string> recent_service_problem() {
    if (disk_is_full()) return "На диске нет места: служба не может работать";
    const auto file =
        platform::open_plain_file(file_of_service(platform::default_state_dir() / "logs", [](std::string_view program) {
            return std::string(program) + ".log";
        }));
    const auto info = file ? platform::info_of(*file) : fail("");
    if (!info || info->modified > wall_now() || wall_now() - info->modified >= fresh) return std::nullopt;
    const auto end = platform::read_file(*file, log_end, info->size - std::min(info->size, log_end));
    if (!end) return std::nullopt;
    auto line = trim(as_text(*end));
    line = line.substr(line.rfind('\n') + 1);
    // Date, time and version stand before the text.
    for (int field = 0; field < 3; ++field) {
        const auto blank = line.find(' ');
        line = blank == line.npos ? "" : line.substr(blank + 1);
    }
    auto text = trim(line);
    if (text.starts_with(sentence::log_video) || text.starts_with(sentence::log_relay)) return std::nullopt;
    const bool gave_up = text.starts_with(sentence::log_offline);  // "…, переподключение через 4 с: " and why
    if (gave_up) text.remove_prefix(text.find(": ") + 2);
    if (const auto from = text.find("сервер "); from != text.npos) {
        text = text.substr(from);
        text = trim(text.substr(0, text.find("сервер ", 1)));
    } else {
        text = first_chars(text, longest_problem);
    }
    if (text.starts_with(sentence::log_online) || text.starts_with(sentence::log_started) || !is_utf8(text) ||
        !(gave_up || tells_failure(text)))
        return std::nullopt;
    return std::string(text);
}

}  // namespace qz::desktop
