// The digits by which two people see that nobody sits between them.
#include "desktop/screens/main_screen.h"
#include "ui/kit.h"

namespace qz::desktop {

using namespace ui;

std::string spaced_code(std::string_view code) {
    return code.size() == 6 ? std::string(code.substr(0, 3)) + " " + std::string(code.substr(3)) : std::string(code);
}

void tell_once(Ui& ui, const Text& text) {
    QString& told = ui.keep<QString>("told");
    if (std::exchange(told, text.shown()) != text.shown()) ui.window.alert(text.shown());
}

void check_code_frame(Ui& ui, double height, const Content& content) {
    const Palette& colours = palette();
    ui.frame({.fill = colours.accent_soft,
              .border = colours.accent,
              .radius = 6,
              .margin = {12, 8, 12, 8},
              .height = height},
             [&] {
                 ui.gap = 4;
                 content();
             });
}

void check_code(Ui& ui, std::string_view digits, const Text& advice, double height) {
    if (digits.empty()) {
        const Text none = "Не защищено от подмены: кода сверки нет";
        tell_once(ui, none);
        return warning_note(ui, none);
    }
    const std::string code = spaced_code(digits);
    // Wherever it stands: it comes with somebody, and stays when he is let in.
    if (!std::exchange(ui.window.memory<bool>(id_of(0, code)), true))
        ui.window.alert(filled("{}: {}", text::tr("Код сверки"), code).shown());
    check_code_frame(ui, height, [&] {
        const QColor colour = palette().accent_text;
        ui.row([&] {
            label(ui, "Код сверки:", {.font = {13.5}, .colour = colour});
            label(ui, as_is(code), {.font = {20, Weight::medium}, .colour = colour});
        });
        label(ui, advice, {.font = {13}, .colour = colour});
    });
}

}  // namespace qz::desktop
