// Where the window stood last.
#pragma once
#include <QWidget>
#include <vector>

namespace qz::desktop {

void restore_place(QWidget& window);
void keep_place(const QWidget& window);

// So much of the window stays on the screen next to it that it can be seen and dragged.
QPoint within_reach(const QRect& window, const std::vector<QRect>& screens);

}  // namespace qz::desktop
