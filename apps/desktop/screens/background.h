// Work that a frame must not wait for: a screen keeps the future of std::async and looks at it in each frame.
#pragma once
#include <future>
#include <optional>

#include "base/clock.h"
#include "ui/ui.h"

namespace qz::desktop {

// What the work found, in the first frame after it has ended.
template <class T>
std::optional<T> finished(ui::Ui& ui, std::shared_future<T>& work) {
    if (!work.valid()) return std::nullopt;
    if (work.wait_for(0s) == std::future_status::ready) return std::exchange(work, {}).get();
    ui.window.repaint_after(0.03);
    return std::nullopt;
}

}  // namespace qz::desktop
