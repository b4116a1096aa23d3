// Text fields of Qt on a layer; fields.h and labels.h show them.
#pragma once
#include "ui/labels.h"

namespace qz::ui {

// A field that is on its layer in this frame, at `inner`, cut where things are scrolled away.
Edit& place_edit(Ui& ui, Id id, const QRectF& inner, bool lines, bool enabled, const Font& font, const QColor& colour);

// A text that can be marked and copied.
void place_reader(Ui& ui, const Text& text, const QRectF& place, const Style& style);

}  // namespace qz::ui
