// A report that the person reads, changes and gives to whom he likes.
#pragma once
#include <string>
#include <vector>

#include "desktop/link/window_state.h"

namespace qz::desktop {

struct ReportLine {
    enum Kind { always, environment, link, local_addresses } kind;
    std::string text;  // translated
};
std::vector<ReportLine> diagnostics(const WindowState& state, int screen_width, int screen_height);

struct ReportChoice {
    bool environment = true, link = true, local_addresses = false;
};
std::string report_text(const std::vector<ReportLine>& report, const ReportChoice& choice);

}  // namespace qz::desktop
