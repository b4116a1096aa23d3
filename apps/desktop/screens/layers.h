// What lies above the screens and must be answered or closed before they react again.
#pragma once
#include "desktop/link/window_state.h"
#include "desktop/screens/view.h"

namespace qz::desktop {

enum class Layer { master_gate, access_reset, settings_import, installation, update, news, agreement };

// One at a time, the first that there is; all wait while a specialist asks to be let in.
std::optional<Layer> top_layer(const WindowState& state, const View& view);
void draw_layer(ui::Ui& ui, Layer layer, const WindowState& state, View& view);

Confirmation offered_update(std::string_view version);  // by the service
Confirmation wanted_update(std::string_view version);   // by the person

}  // namespace qz::desktop
