#include "screen/hidden.h"

#include <algorithm>

#include "display/overlay.h"
#include "platform/places.h"
#include "text/text.h"

namespace qz::picture {

Result<platform::Picture> explanation(Size size) {
    // As the sign-in screens of the two name it
    const bool plasma = platform::variable("XDG_CURRENT_DESKTOP") == "KDE";
    return platform::draw_picture(int(size.width), int(size.height), [&](platform::Canvas& canvas) {
        const int width = int(size.width), line = std::max(width / 24, 1);
        canvas.fill({0, 0, width, int(size.height)}, 0x12141a);
        int top = int(size.height) / 2 - line;
        for (const auto* text :
             {"Экран этого ПК не показать: его рабочий стол работает на Wayland.",
              plasma ? "Пусть человек за ним выйдет из системы и при входе выберет вариант «X11»."
                     : "Пусть человек за ним выйдет из системы и при входе выберет вариант «на Xorg»."}) {
            canvas.text({0, top, width, line}, text::tr(text), {line / 2}, 0xe6eaf2, true);
            top += line;
        }
    });
}

}  // namespace qz::picture
