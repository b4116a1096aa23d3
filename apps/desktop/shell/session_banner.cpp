#include "desktop/shell/session_banner.h"

#include <algorithm>

#include "desktop/screens/specialist.h"
#include "proto/policy.h"

namespace qz::desktop {
namespace {

constexpr std::size_t longest_name = 48;
enum Mode : std::uint8_t { control, view, files };

}  // namespace

std::optional<overlay::BannerInfo> session_banner(const WindowState& state) {
    if (!state.linked || state.sessions.empty()) return std::nullopt;
    const bool controlled = std::ranges::any_of(
        state.sessions, [](const Session& session) { return allows(session.rights, proto::policy::Action::control); });
    overlay::BannerInfo banner{.since = state.in_session_since,
                               .mode = !state.files_on_their_way.empty() ? files
                                       : controlled                      ? control
                                                                         : view};
    for (const Session& session : state.sessions)
        banner.names.emplace_back(first_chars(specialist_name(session.name), longest_name));
    return banner;
}

SessionBanner::~SessionBanner() {
    if (!shown_) return;
    show(std::nullopt);
    overlay::on_disconnect({});
}

void SessionBanner::show(std::optional<overlay::BannerInfo> banner) {
    if (banner == shown_) return;
    if (!shown_) overlay::on_disconnect(end_);
    shown_ = std::move(banner);
    overlay::send(overlay::Banner{shown_});
}

}  // namespace qz::desktop
