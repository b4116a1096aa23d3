// The password with which a specialist is let in without anybody at the PC, and the code that he is asked for then.
#include <algorithm>

#include "base/text.h"
#include "desktop/screens/settings.h"
#include "display/sound.h"
#include "platform/places.h"
#include "proto/policy.h"

namespace qz::desktop {
namespace {

using namespace ui;
using proto::policy::Right;

// A password or code that the person types. It goes once the service has kept it.
struct Secret {
    std::string typed;
    std::size_t wish = 0;
};

Secret& secret_of(Ui& ui, const char* name, const WindowState& state, View& view) {
    Secret& secret = ui.keep<Secret>(name);
    const auto outcome = state.outcome(secret.wish);
    if (outcome == Outcome::done) wipe(secret.typed);
    if (outcome == Outcome::lost) view.status.error(ui, "Служба не ответила — повторите");
    if (outcome != Outcome::waits) secret.wish = 0;
    return secret;
}

void send(View& view, Secret& secret, ClientCommand command) {
    view.done.send({.command = std::move(command),
                    .unsent = "Нет связи со службой — дождитесь подключения и повторите",
                    .wish = &secret.wish});
}

void password_row(Ui& ui, const WindowState& state, View& view) {
    constexpr auto too_short = "Пароль — не короче 8 символов";
    Secret& password = secret_of(ui, "password", state, view);
    bool go = false;
    ui.row([&] {
        const TextField field{.name = "pass",
                              .label = "Постоянный доступ по паролю",
                              .hint = "Минимум 8 символов",
                              .width = ui.width() - 164 - ui.gap};
        go = secret_field(ui, password.typed, field, "Показать пароль", "Скрыть пароль").submitted;
        go |= button(ui, {.text = state.password_set ? "Изменить пароль" : "Задать пароль",
                          .kind = ButtonKind::primary,
                          .enabled = !password.typed.empty() && !password.wish,
                          .width = 164,
                          .name = "pass-set"});
    });
    if (!go || password.typed.empty() || password.wish) return;
    if (state.linked && !longer_than(password.typed, 7)) return view.status.error(ui, too_short);
    send(view, password, command::SetAccessPassword{SecretText(password.typed)});
}

void rights(Ui& ui, const WindowState& state, View& view) {
    const auto flip = [&](std::uint32_t right) {
        const std::uint32_t changed = proto::policy::sound_choice(latest_rights(state, view) ^ right);
        ask_for_rights(view, changed, command::SetPasswordRights{changed});
    };
    ui.gap = 2;
    label(ui, "Что разрешено специалисту с паролем", small_note());
    for (const auto& [text, right] : {std::pair{"Управление мышью и клавиатурой", Right::control},
                                      {"Передача файлов", Right::files},
                                      {"Общий буфер обмена", Right::clipboard},
                                      {"Управление процессами", Right::processes}}) {
        const std::uint32_t latest = latest_rights(state, view);
        const bool last = latest & right && leaves_none(latest & ~right);
        ui.hinted(last ? "Хотя бы одно право должно остаться" : Text(), [&] {
            if (check_row(ui, text, state.password_rights & right, !last)) flip(right);
        });
    }
    if (check_row(ui, "Передавать звук этого ПК", !(state.password_rights & Right::no_sound))) flip(Right::no_sound);
}

void sound_device(Ui& ui, const WindowState& state, View& view) {
    using Outputs = std::vector<platform::SoundTap::Output>;
    struct Known {
        Outputs outputs;
        std::shared_future<Outputs> looked_up;
        double next = 0;
        bool any = false;  // it was looked up once
    };
    Known& known = ui.keep<Known>("outputs");
    if (auto found = finished(ui, known.looked_up)) {
        known.outputs = std::move(*found);
        known.any = true;
    }
    if (ui.window.now >= known.next && !known.looked_up.valid()) {
        known.looked_up = std::async(std::launch::async, platform::SoundTap::outputs);
        known.next = ui.window.now + 10;
    }

    std::vector<Text> names{"Устройство по умолчанию"};
    for (const auto& output : known.outputs) names.push_back(as_is(output.title));
    const auto chosen =
        std::ranges::find(known.outputs, state.sound_device, &platform::SoundTap::Output::name) - known.outputs.begin();
    const int selected = state.sound_device.empty() ? 0 : int(chosen) + 1;
    if (selected == int(names.size()))
        names.push_back(known.any ? "Выбранное устройство недоступно" : as_is(state.sound_device));
    label(ui, "Устройство захвата звука", small_note());
    const auto picked = drop_down(
        ui, {.name = "qz-capture-device", .about = "Устройство захвата звука", .labels = names, .selected = selected});
    if (!picked || *picked == selected || *picked > int(known.outputs.size())) return;
    view.done.send({command::SetSoundCapture{*picked ? known.outputs[std::size_t(*picked - 1)].name : ""}});
}

}  // namespace

void access_password_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::key, "Постоянный доступ по паролю", "Для входа по IP в локальной сети всегда нужен пароль.", [&] {
        if (state.linked)
            status_chip(ui, state.password_set ? "Пароль задан" : "Пароль не задан · доступ по IP закрыт",
                        state.password_set ? Tone::success : Tone::warning);
        password_row(ui, state, view);
        ui.space(4);
        separator(ui);
        ui.column(0, [&] { rights(ui, state, view); });
        ui.space(4);
        sound_device(ui, state, view);
        if (!state.password_set) return;
        ui.space(4);
        separator(ui);
        ui.space(4);
        if (button(ui, {.text = "Сбросить пароль доступа",
                        .kind = ButtonKind::danger_outline,
                        .width = ui.width(),
                        .name = "pass-reset"}))
            view.access_reset = {.title = "Сбросить пароль доступа?",
                                 .text =
                                     "После сброса пароля вход по паролю и по IP будет закрыт. Вход по номеру "
                                     "определяется выбранным режимом доступа.",
                                 .confirm = "Сбросить",
                                 .danger = true};
    });
}

void access_code_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::lock, "Код доступа", "Дополнительная проверка: специалист вводит код после пароля", [&] {
        Secret& code = secret_of(ui, "code", state, view);
        const bool enough = longer_than(trim(code.typed), 3) && !code.wish;
        bool set =
            secret_field(ui, code.typed, {.name = "code", .hint = "Код, от 4 символов"}, "Показать код", "Скрыть код")
                .submitted;
        std::error_code none;
        const auto size = std::filesystem::file_size(platform::default_state_dir() / "access.factor", none);
        const bool is_set = !none && size > 0;
        ui.row([&] {
            const double half = (ui.width() - ui.gap) / 2;
            set |= button(ui, {.text = "Задать код",
                               .kind = ButtonKind::primary,
                               .enabled = enough,
                               .width = half,
                               .name = "code-set"});
            if (button(ui, {.text = "Снять код", .enabled = is_set, .width = half, .name = "code-remove"}))
                view.done.send({command::SetAccessFactor{}});
        });
        if (!is_set) label(ui, "Код снят: после пароля дополнительная проверка не запрашивается", caption());
        if (set && enough) send(view, code, command::SetAccessFactor{SecretText(code.typed)});
    });
}

}  // namespace qz::desktop
