#include "screen/hidden.h"

#include <algorithm>
#include <array>

#include "display/overlay.h"
#include "platform/places.h"
#include "text/text.h"

namespace qz::picture {

namespace {

std::array<const char*, 2> text_of(Hidden why) {
    if (why == Hidden::sign_in_screen)
        return {"Сейчас на этом ПК экран входа: без пароля доступа он не показывается.",
                "Пусть человек за ним войдёт в систему."};
    // As the sign-in screens of the two name it
    const bool plasma = platform::variable("XDG_CURRENT_DESKTOP") == "KDE";
    return {"Экран этого ПК не показать: его рабочий стол работает на Wayland.",
            plasma ? "Пусть человек за ним выйдет из системы и при входе выберет вариант «X11»."
                   : "Пусть человек за ним выйдет из системы и при входе выберет вариант «на Xorg»."};
}

}  // namespace

Result<platform::Picture> explanation(Size size, Hidden why) {
    if (why == Hidden::no_desktop) {  // nor anything to draw with
        const auto black = std::make_shared<Bytes>(size.bgra_bytes());
        return platform::Picture{{black, black->data()}, size.width, size.height};
    }
    return platform::draw_picture(int(size.width), int(size.height), [&](platform::Canvas& canvas) {
        const int width = int(size.width), line = std::max(width / 24, 1);
        canvas.fill({0, 0, width, int(size.height)}, 0x12141a);
        int top = int(size.height) / 2 - line;
        for (const auto* text : text_of(why)) {
            canvas.text({0, top, width, line}, text::tr(text), {line / 2}, 0xe6eaf2, true);
            top += line;
        }
    });
}

}  // namespace qz::picture
