#include "screen/banner.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "text/text.h"

namespace qz::overlay {

using platform::Rect;

Rect banner_place(const Rect& work, int scale) {
    int width = std::max(std::min(work.width - 16, 700 * scale / 96), 2);
    return {work.x + std::max(work.width - width, 0) / 2, work.y + 6 * scale / 96, width, 44 * scale / 96};
}

Rect banner_button(const Rect& banner, int scale) {
    int margin = 8 * scale / 96, width = 168 * scale / 96;
    return {banner.width - margin - width, margin, width, banner.height - 2 * margin};
}

std::string banner_text(const BannerInfo& info, Instant now) {
    auto seconds = std::chrono::duration_cast<std::chrono::seconds>(elapsed(info.since, now)).count();
    auto time = seconds < 3600 ? fmt::format("{}:{:02}", seconds / 60, seconds % 60)
                               : fmt::format("{}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60);
    const char* mode = info.mode == 1 ? "просмотр" : info.mode == 2 ? "обмен файлами" : "управление";
    return fmt::format("{} · {} · {} · {}", text::tr("Специалист подключён к этому ПК"), fmt::join(info.names, ", "),
                       text::tr(mode), time);
}

void draw_banner(platform::Canvas& canvas, const Rect& banner, int scale, const BannerInfo& info) {
    auto scaled = [&](int size) { return size * scale / 96; };
    const platform::Colour accent = info.mode == 1 ? 0x38bdf8 : info.mode == 2 ? 0x4cc38a : 0xf0b35c;
    canvas.fill({0, 0, banner.width, banner.height}, 0x12141a);
    canvas.fill({0, 0, scaled(5), banner.height}, accent);
    canvas.disc({scaled(16), scaled(15), scaled(14), scaled(14)}, accent);
    Rect button = banner_button(banner, scale);
    canvas.fill(button, 0xc8322b);
    canvas.text(button, text::tr("Завершить сеанс"), {scaled(14), true}, 0xffffff, true);
    int left = scaled(38);
    canvas.text({left, 0, std::max(button.x - scaled(10) - left, 0), banner.height}, banner_text(info, Clock::now()),
                {scaled(14)}, 0xe6eaf2, false);
}

}  // namespace qz::overlay
