#include "screen/capture.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "diag/log.h"
#include "diag/perf.h"
#include "pixels/downscale.h"
#include "platform/places.h"

namespace qz::picture {
namespace {

constexpr auto reopen_after = 3s;  // a source that did not open is tried again
constexpr auto stall_after = 3s;   // without a report: look whether the screen really stands still

bool verbose() { return platform::variable("QZ_DUPL_DIAG").has_value(); }

// Whether two pictures differ in more than one of 64 parts: noise and a blinking cursor don't count.
bool differ(ByteView a, ByteView b) {
    if (a.size() != b.size()) return true;
    if (!std::memcmp(a.data(), b.data(), a.size())) return false;
    constexpr int slight = 12;  // of 255
    std::size_t part = std::max(a.size() / 512 & ~std::size_t(3), std::size_t(4)), parts = 0, changed = 0;
    for (std::size_t from = 0; from < a.size(); from += part, ++parts) {
        std::size_t to = std::min(from + part, a.size());
        for (std::size_t i = from; i < to; ++i) {
            if (std::abs(a[i] - b[i]) <= slight) continue;
            ++changed;
            break;
        }
    }
    return changed * 64 > parts;
}

// FNV-1a over words of 8 bytes.
std::uint64_t hash_of(ByteView bytes) {
    constexpr std::uint64_t prime = 0x100000001b3;
    std::uint64_t hash = 0xcbf29ce484222325;
    std::size_t i = 0;
    for (; i + 8 <= bytes.size(); i += 8) hash = (hash ^ load_le<std::uint64_t>(&bytes[i])) * prime;
    for (; i < bytes.size(); ++i) hash = (hash ^ bytes[i]) * prime;
    return hash ^ bytes.size();
}

// Video has even sizes. Scaling an odd screen by one pixel would blur all of it.
Rect even_part(Rect area) {
    area.width &= ~1;
    area.height &= ~1;
    return area;
}

Result<Picture> read_whole(const Rect& area) {
    auto monitors = platform::monitors();
    if (std::ranges::none_of(monitors, [&](auto& monitor) { return !overlap(monitor.area, area).empty(); }))
        return fail("монитор захвата отключён");
    perf::Span span("tx.capture.gdi.blit");
    return platform::read_screen(area);
}

}  // namespace

Result<std::optional<Picture>> ScreenSource::scaled(Picture picture, Size largest) {
    largest_ = largest;
    Size from = size_of(picture), to = pixels::fitted(from, largest);
    if (from == to) return picture;
    perf::Span span("tx.scale");
    auto buffer = buffers_.take();
    buffer->resize(to.bgra_bytes());
    if (!pixels::bgra_downscale_into(picture.bytes(), from, to, *buffer)) return fail("экран не снят");
    return Picture{{buffer, buffer->data()}, to.width, to.height};
}

// What the display reported: a new picture, or nothing new. An error: it does not help now.
Result<std::optional<Picture>> ScreenSource::follow(const Rect& area) {
    if (std::exchange(area_, area) != area) {
        watch_ = nullptr;
        asleep_ = false;
        retry_at_ = {};  // the last one may have failed because its monitor has gone
    }
    if (!watch_) {
        if (Clock::now() < retry_at_) return fail("ждём");
        auto opened = platform::ScreenWatch::open(area);
        if (!opened) {
            if (verbose()) diag("дублирование: не открылось ({}) — GDI", opened.error().text);
            retry_at_ = Clock::now() + reopen_after;
            return std::unexpected(opened.error());
        }
        watch_ = std::move(*opened);
    }
    auto changed = watch_->changes(0ms);
    if (changed && changed->empty()) {
        if (asleep_) return fail("вывод уснул");
        return std::nullopt;
    }
    last_ = {};  // its memory can take the new picture
    auto picture = changed ? watch_->picture() : std::unexpected(changed.error());
    if (!picture) {
        if (verbose()) diag("дублирование: кадр не взят ({}) — сессия закрыта, кадр уйдёт в GDI", picture.error().text);
        watch_ = nullptr;
        return std::unexpected(picture.error());
    }
    asleep_ = false;
    last_ = std::move(*picture);
    last_frame_ = Clock::now();
    return last_;
}

// When the display was silent for long: a picture read all the same, if that shows that the screen did change.
std::optional<Picture> ScreenSource::probe(const Rect& area) {
    auto now = Clock::now();
    if (!watch_ || asleep_ || !last_ || area != area_ || now - std::max(last_frame_, last_probe_) < stall_after)
        return {};
    auto picture = watch_->picture(true);
    if (!picture) return {};
    last_probe_ = now;
    if (!differ(picture->bytes(), last_.bytes())) return {};
    asleep_ = true;
    if (verbose()) diag("дублирование: вывод уснул (нет кадров, GDI видит смену) — съёмка через GDI");
    return std::move(*picture);
}

Result<std::optional<Picture>> ScreenSource::next(const Rect& screen, const Largest& largest) {
    static const bool never_follow = platform::variable("QZ_CAPTURE_GDI") == "1";
    const auto area = even_part(screen);
    if (area.width < 2 || area.height < 2) return fail("экран не снят");
    perf::Span span("tx.capture");

    std::optional<Picture> read;
    if (!never_follow) {
        read = probe(area);
        if (const auto followed = follow(area)) {
            const auto wanted = largest(size_of(last_));
            if (!*followed && wanted == largest_) return std::nullopt;
            return scaled(last_, wanted);
        }
    }
    bool still = false;
    if (!read) {
        auto whole = watch_ && asleep_ ? watch_->picture(true) : read_whole(area);
        if (!whole) return std::unexpected(whole.error());
        perf::Span hashing("tx.capture.gdi.hash");
        auto hash = hash_of(whole->bytes());
        still = std::exchange(last_hash_, hash) == hash;
        read = std::move(*whole);
    }
    const auto wanted = largest(size_of(*read));
    if (still && wanted == largest_) return std::nullopt;
    return scaled(std::move(*read), wanted);
}

void ScreenSource::wait(Clock::duration limit, const platform::Bell& bell) const {
    follows() ? watch_->wait(limit, bell) : bell.wait(limit);
}

}  // namespace qz::picture
