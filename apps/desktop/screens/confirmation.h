// Asks before something is done.
#pragma once
#include <optional>
#include <string_view>

#include "ui/text.h"
#include "ui/ui.h"

namespace qz::desktop {

struct Confirmation {
    ui::Text title, text, confirm;
    bool danger = false;       // Enter alone doesn't confirm it
    bool needs_click = false;  // the same, without the danger
};

// Drawn in every frame; asks while there is something in `asked`, and empties it when the person has decided. True when
// he confirmed.
[[nodiscard]] bool confirmed(ui::Ui& ui, std::string_view name, std::optional<Confirmation>& asked);

}  // namespace qz::desktop
