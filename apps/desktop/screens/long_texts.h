// What people read at length: the agreement and the news, which the program carries (texts/).
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "ui/ui.h"

namespace qz::desktop {

struct AgreementBlock {
    enum Kind { paragraph, heading, subheading, rule } kind;
    std::string text;
    bool operator==(const AgreementBlock&) const = default;
};
std::vector<AgreementBlock> read_agreement(std::string_view text);
void agreement_view(ui::Ui& ui);
std::string agreement_digest();  // another one when any byte of it has changed

struct NewsSection {
    std::string title;
    std::vector<std::string> items;  // `code` stands between backticks
    bool operator==(const NewsSection&) const = default;
};
std::vector<NewsSection> read_news(std::string_view text);  // what concerns this window

// Dialogs above the window, until `open` is false
void news_viewer(ui::Ui& ui, bool& open);
void agreement_viewer(ui::Ui& ui, bool& open);

}  // namespace qz::desktop
