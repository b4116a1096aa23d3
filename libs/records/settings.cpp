/*
 * Turns a small text file into the value of a setting, and stores a new text by replacing the
 * whole file. Values are not cached; the state kept between calls is the time of each file's last
 * logged refusal.
 */
#include "records/settings.h"

#include <map>
#include <mutex>

#include "base/clock.h"
#include "diag/log.h"
#include "records/state_files.h"
#include "records/trusted_files.h"

namespace qz::settings {
namespace {

constexpr auto refusal_pause = 600s;

// Some are read twice a second: their refusals would soon push everything else out of the log.
void log_refusal(std::string_view file, std::string_view reason) {
    static std::mutex gate;
    static std::map<std::string_view, Instant> logged;
    const std::lock_guard hold(gate);
    const auto now = Clock::now();
    const auto [last, is_first] = logged.try_emplace(file, now);
    // Of refusals at 0, 599 and 600 s the first and the last are logged. The time moves on only
    // with a logged one, so a steady stream still shows every 600 s.
    if (!is_first && now - last->second < refusal_pause) return;
    last->second = now;
    diag("Политика {} отклонена: {}", file, reason);
}

}  // namespace

// A missing file, or one just moved aside as a stranger's, gives `usual`, any other failure
// `refused`. For idle_limit that is "15" and "1"; an empty file gives an empty text.
std::string read(const platform::Path& state_dir, const Setting& setting) {
    const auto text = setup::read_trusted_text(state_dir / setting.file);
    if (!text) log_refusal(setting.file, text.error().text);
    return std::string(text ? trim(text->value_or(std::string(setting.usual))) : setting.refused);
}

Result<> write(const platform::Path& state_dir, const Setting& setting, std::string_view text) {
    return secure_state::write(state_dir / setting.file, text);
}

}  // namespace qz::settings
