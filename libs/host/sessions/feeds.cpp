#include "host/sessions/feeds.h"

#include "host/sessions/hands.h"
#include "host/sessions/video_out.h"

namespace qz::host {

namespace {

constexpr auto slow_for = 1s, fast_for = 3s;  // before a viewer is served apart, and together with the others again

// Who can take less than a quarter of what the best viewer of the same screen gets is served apart from the others:
// one picture would be too coarse for them or too large for him. So is whose PC takes no more than half of the
// pictures.
void part_viewers(Host& host, std::span<Seat* const> watching) {
    const auto pace = [](const Seat& seat) {
        return std::max(seat.quality.applied().frame_ms, seat.video_out.picture_ms);
    };
    for (auto* seat : watching) {
        auto& out = seat->video_out;
        std::uint32_t best = 0, quickest = pace(*seat);
        bool others_answer = false;
        for (const auto* other : watching) {
            if (other->video_out.feed.screen != out.feed.screen) continue;
            best = std::max(best, std::min(other->quality.applied().bitrate, picture::most_bitrate));
            quickest = std::min(quickest, pace(*other));
            others_answer |= other->video_out.feed == out.feed && !other->quality.unanswered();
        }
        out.asleep = others_answer && seat->quality.unanswered();
        // Back among the others he has to do better, or he would go to and fro.
        const bool apart = out.feed.slow;
        const bool slow_road = (seat->quality.road_is_full() || out.misplaced()) &&
                               seat->quality.applied().bitrate < best / (apart ? 2 : 4);
        const bool slow_pc = apart ? out.picture_ms > quickest : out.picture_ms >= quickest * 2;
        const bool slow = slow_road || slow_pc;
        if (slow == apart) {
            out.misplaced_since.reset();
            continue;
        }
        if (!out.misplaced_since) out.misplaced_since = Clock::now();
        if (elapsed(*out.misplaced_since) >= (slow ? slow_for : fast_for))
            change_feed(host, *seat, {.screen = out.feed.screen, .slow = slow});
    }
}

}  // namespace

void change_feed(Host& host, Seat& seat, const DesktopFeed::Choice& choice) {
    auto& out = seat.video_out;
    const auto screen = host.feed.feed_of(out.feed).screen();
    out.feed = choice;
    out.misplaced_since.reset();
    out.last_picture.reset();
    auto& feed = host.feed.satellite_for(choice);
    if (!choice.screen && !feed.live()) feed.pick_screen(screen);
    feed.request_key_frame(true);
}

void refresh_live(Host& host) {
    std::vector<DesktopFeed::Choice> chosen;
    std::vector<Seat*> watching;
    bool controlled = false, block_input = false, dark = false;
    for (auto& seat : host.seats.incoming) {
        controlled |= seat.let_in() && (seat.guest.rights_in_use() & proto::policy::control);
        // Of a peer that may be gone the person gets his PC back. While another road is looked for it stays dark.
        block_input |= seat.input_locked && seat.controls() && !seat.silent();
        dark |= seat.screen_dark && seat.may_watch() && !seat.silent();
        if (seat.watched()) watching.push_back(&seat);
    }
    part_viewers(host, watching);
    for (const auto& seat : host.seats.incoming) chosen.push_back(seat.video_out.feed);
    host.feed.set_controlled(controlled);
    host.feed.block_local_input(block_input);
    if (std::exchange(host.person.dark, dark) != dark) host.feed.set_curtain(dark, [](bool) {});
    host.feed.keep_satellites(chosen);

    auto feeds = host.feed.satellites();
    feeds.push_back(&host.feed);
    for (auto* feed : feeds) {
        std::vector<auto_quality::Viewer> viewers;
        bool chroma444 = true, tall = true;
        for (auto* seat : watching) {
            if (&host.feed.feed_of(seat->video_out.feed) != feed) continue;
            viewers.push_back({seat->quality.mode(), seat->quality.applied(), seat->path.relayed(),
                               seat->video_out.left_behind() ? 0 : seat->video_out.picture_ms});
            chroma444 &= seat->video_out.takes_chroma444;
            tall &= seat->video_out.takes_tall;
        }
        const auto quality = auto_quality::feed_quality(viewers);
        auto settings = feed->settings();
        settings.mode = quality.mode;
        if (quality.limits) settings.limits = quality.limits;
        settings.bitrate_cap = quality.bitrate_cap;
        settings.rich_picture = quality.rich_picture;
        settings.chroma444 = chroma444 && !viewers.empty();
        settings.tall = tall && !viewers.empty();
        settings.picture_ms = quality.picture_ms;
        if (settings != feed->settings()) feed->apply(settings);
        if (feed->live() == viewers.empty()) feed->set_live(!viewers.empty());
    }
}

void tick_quality(Host& host) {
    for (auto& seat : host.seats.incoming) {
        probe_road(seat);
        if (seat.video_out.behind_since) host.video_news.raise();  // the others wait for it only so long
    }
    give_input_back(host);
    release_keys(host);
    refresh_live(host);
    tell_input_lock(host);
}

}  // namespace qz::host
