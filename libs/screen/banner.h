// How the session banner looks: who is connected, what he may do, for how long, and a button that ends it.
#pragma once
#include <string>

#include "display/overlay.h"
#include "screen/overlay.h"

namespace qz::overlay {

// `scale` is the display's dots per inch, at least 96; sizes grow with it.
platform::Rect banner_place(const platform::Rect& work_area, int scale);
platform::Rect banner_button(const platform::Rect& banner, int scale);  // counted from the banner's corner
std::string banner_text(const BannerInfo& info, Instant now);
void draw_banner(platform::Canvas& canvas, const platform::Rect& banner, int scale, const BannerInfo& info);

}  // namespace qz::overlay
