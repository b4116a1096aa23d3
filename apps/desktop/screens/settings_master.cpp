#include "desktop/profile/master_password.h"

#include "base/secret.h"
#include "base/text.h"
#include "desktop/screens/settings.h"
#include "diag/log.h"

namespace qz::desktop {
namespace {

using namespace ui;

struct Change {
    std::string typed;
    std::shared_future<Result<>> made;
    bool sets = false;  // else it removes the password
};

void tell(Ui& ui, const Result<>& made, Change& change, View& view) {
    if (!made) return view.status.error(ui, of_service(made.error().text));
    wipe(change.typed);
    write_log(text::tr(change.sets ? "Мастер-пароль задан" : "Мастер-пароль снят"));
    view.status.info(
        ui, change.sets ? "Мастер-пароль задан — настройки будут спрашивать его при открытии" : "Мастер-пароль снят");
}

}  // namespace

void master_password_card(Ui& ui, const WindowState&, View& view) {
    const bool is_set = has_master_password();
    const char* subtitle =
        is_set ? "Настройки защищены мастер-паролем" : "Закройте настройки от тех, кто сядет за ваш рабочий стол";
    card(ui, Icon::shield, "Мастер-пароль", subtitle, [&] {
        Change& change = ui.keep<Change>("change");
        if (const auto made = finished(ui, change.made)) tell(ui, *made, change, view);

        status_chip(ui, is_set ? "Задан — настройки заперты" : "Не задан", is_set ? Tone::success : Tone::warning);
        const Text hint = is_set ? "Текущий мастер-пароль" : "Мастер-пароль, от 4 символов";
        bool go = secret_field(ui, change.typed, {.name = "master", .hint = hint}, "Показать пароль", "Скрыть пароль")
                      .submitted;
        label(ui, "Закрывает настройки только в вашем окне: у каждого пользователя этого ПК оно своё", caption());
        go |= button(ui, {.text = is_set ? "Убрать мастер-пароль" : "Защитить",
                          .kind = ButtonKind::primary,
                          .enabled = !change.typed.empty(),
                          .width = ui.width(),
                          .name = "master-change"});
        if (!go || change.made.valid()) return;
        if (!is_set && !longer_than(change.typed, 3))
            return view.status.error(ui, "Мастер-пароль — не короче 4 символов");
        if (!is_set && longer_than(change.typed, 256))
            return view.status.error(ui, "Мастер-пароль — не длиннее 256 символов");
        change.sets = !is_set;
        change.made = std::async(std::launch::async, [text = SecretText(change.typed), is_set] {
            return is_set ? remove_master_password(text.reveal()) : set_master_password(text.reveal());
        });
    });
}

void master_gate(Ui& ui, View& view) {
    struct Gate {
        bool asked = false, wrong = false;
        std::string typed;
        std::shared_future<bool> judged;
    };
    Gate& gate = ui.keep<Gate>("master gate");
    if (const auto right = finished(ui, gate.judged)) {
        wipe(gate.typed);
        gate.wrong = !*right;
        if (*right) {
            view.knows_master_password = true;
            view.done.go_to = Screen::settings;
        }
    }
    bool open = false, cancel = false;
    cancel |= dialog(ui, {.name = "qz-master-gate", .title = "Мастер-пароль", .width = 360}, [&] {
        heading(ui, Icon::lock, "Мастер-пароль");
        label(ui, "Настройки защищены мастер-паролем. Введите его, чтобы продолжить.");
        ui.space(4);
        open = secret_field(ui, gate.typed, {.name = "gate", .hint = "Мастер-пароль", .error = gate.wrong},
                            "Показать пароль", "Скрыть пароль")
                   .submitted;
        if (!std::exchange(gate.asked, true)) ui.window.focus(ui.id("gate"));
        if (gate.wrong)
            label(ui, "Неверный мастер-пароль. Проверьте ввод и попробуйте снова.",
                  {.font = {12.5}, .colour = palette().danger});
        ui.space(8);
        ui.row([&] {
            const double half = (ui.width() - ui.gap) / 2;
            open |= button(ui, {.text = "Открыть",
                                .kind = ButtonKind::primary,
                                .enabled = !gate.typed.empty(),
                                .width = half,
                                .name = "gate-open"});
            cancel |= button(ui, {.text = "Отмена", .width = half, .name = "gate-cancel"});
        });
    });
    if (open && !gate.typed.empty() && !gate.judged.valid())
        gate.judged = std::async(std::launch::async, [text = SecretText(gate.typed)] {
            return !has_master_password() || is_master_password(text.reveal());
        });
    if (!cancel && !view.knows_master_password) return;
    wipe(gate.typed);
    gate = {};
    view.master_gate = false;
}

}  // namespace qz::desktop
