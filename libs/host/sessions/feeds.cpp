#include "host/sessions/feeds.h"

#include "host/sessions/video_out.h"

namespace qz::host {

void refresh_live(Host& host) {
    std::vector<std::uint8_t> pinned;
    std::vector<Seat*> watching;
    bool block_input = false;
    for (auto& seat : host.seats.incoming) {
        if (!seat) continue;
        if (const auto screen = seat->video_out.pinned_screen) pinned.push_back(*screen);
        block_input |= seat->input_locked && seat->input_ok;
        if (seat->watched()) watching.push_back(seat.get());
    }
    host.feed.block_local_input(block_input);
    host.feed.keep_satellites(pinned);

    auto feeds = host.feed.satellites();
    feeds.push_back(&host.feed);
    const bool was_live = std::ranges::any_of(feeds, &DesktopFeed::live);
    for (auto* feed : feeds) {
        std::vector<auto_quality::Viewer> viewers;
        bool chroma444 = true;
        for (auto* seat : watching) {
            if (&host.feed.feed_of(seat->video_out.pinned_screen) != feed) continue;
            viewers.push_back({seat->quality.mode(), seat->quality.applied(), seat->path.relayed()});
            chroma444 &= seat->video_out.takes_chroma444;
        }
        const auto quality = auto_quality::feed_quality(viewers);
        auto settings = feed->settings();
        settings.mode = quality.mode;
        if (quality.limits) settings.limits = quality.limits;
        settings.bitrate_cap = quality.bitrate_cap;
        settings.rich_picture = quality.rich_picture;
        settings.chroma444 = chroma444 && !viewers.empty();
        if (settings != feed->settings()) feed->apply(settings);
        if (feed->live() == viewers.empty()) feed->set_live(!viewers.empty());
    }
    // Nobody is left who could lift the curtain.
    if (was_live && watching.empty()) host.feed.set_curtain(false, [](bool) {});
}

void tick_quality(Host& host) {
    for (auto& seat : host.seats.incoming) {
        if (!seat) continue;
        probe_road(*seat);
        if (seat->video_out.behind_since) host.video_news.raise();  // the others wait for it only so long
    }
    refresh_live(host);
}

}  // namespace qz::host
