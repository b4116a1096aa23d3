/*
 * Decides which question or viewer lies above the current screen and draws it. top_layer derives
 * the choice from the state and the view on each call, so there is no stack to maintain: once a
 * layer's field is cleared, the next one follows. Confirmed resets and updates go out as commands
 * through view.done, and their texts say that the service hasn't confirmed them yet.
 */
#include "desktop/screens/layers.h"

#include "desktop/screens/long_texts.h"
#include "desktop/screens/settings.h"

namespace qz::desktop {

using namespace ui;

namespace {

// The place is sought in the translated text, and if a translation lacks it, the text stays as it
// is. The untranslated source is returned alongside, still with "{version}" in it.
Text with_version(std::string_view source, std::string_view version) {
    constexpr std::string_view place = "{version}";
    std::string text(text::tr(source));
    if (const auto found = text.find(place); found != text.npos) text.replace(found, place.size(), version);
    return {source, text};
}

}  // namespace

// The order of the checks is the priority: with both an update and news waiting, the update is
// asked about first. A request, the agreement or a terminal state only hides the layers; their
// fields stay set, so they appear afterwards.
std::optional<Layer> top_layer(const WindowState& state, const View& view) {
    if (view.screen == Screen::agreement || !state.requests.empty() || state.terminal) return std::nullopt;
    if (view.master_gate) return Layer::master_gate;
    if (view.access_reset) return Layer::access_reset;
    if (view.settings_import) return Layer::settings_import;
    if (view.installation.asks) return Layer::installation;
    if (view.update) return Layer::update;
    if (view.news) return Layer::news;
    if (view.agreement) return Layer::agreement;
    return std::nullopt;
}

void draw_layer(Ui& ui, Layer layer, const WindowState& state, View& view) {
    switch (layer) {
        case Layer::master_gate:
            return master_gate(ui, view);
        case Layer::access_reset:
            if (confirmed(ui, "client-reset", view.access_reset))
                view.done.send({.command = command::AccessReset{},
                                .sent = "Запрос отправлен службе; применение ещё не подтверждено"});
            break;
        case Layer::settings_import:
            if (confirmed(ui, "client-import", view.settings_import)) apply_import(ui, state, view);
            break;
        case Layer::installation:
            return install_prompt(ui, view);
        case Layer::update:
            if (!confirmed(ui, "client-update", view.update)) break;
            // Checked at the moment of the answer, because a session or an installation may have
            // begun while the question was open. The update is then refused with a message, not
            // queued.
            if (state.sessions.empty() && !view.installation.running)
                view.done.send({.command = command::UpdateApply{},
                                .sent = "Запрос отправлен службе; применение ещё не подтверждено"});
            else
                view.status.error(ui, "Обновление отложено: завершите сеанс или дождитесь окончания установки");
            break;
        case Layer::news:
            return news_viewer(ui, view.news);
        case Layer::agreement:
            return agreement_viewer(ui, view.agreement);
    }
}

// Differs from wanted_update in announcing the version, as the person didn't ask for it, and in
// being marked `danger`.
Confirmation offered_update(std::string_view version) {
    return {.title = "Доступна новая версия",
            .text = with_version("Вышла версия {version}. Установить сейчас? Окно перезапустится. "
                                 "Обновление возможно только после завершения активных сеансов.",
                                 version),
            .confirm = "Обновить",
            .danger = true};
}

Confirmation wanted_update(std::string_view version) {
    return {.title = "Обновить Q-Zandrel Client?",
            .text = with_version("Будет установлена версия {version}. Окно перезапустится. "
                                 "Обновление возможно только после завершения активных сеансов.",
                                 version),
            .confirm = "Обновить"};
}

}  // namespace qz::desktop
