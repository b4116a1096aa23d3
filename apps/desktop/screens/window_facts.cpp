#include "desktop/screens/window_facts.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "base/product.h"
#include "base/text.h"
#include "base/version.h"
#include "desktop/screens/settings.h"
#include "lifecycle/registration.h"

namespace qz::desktop {
namespace {

using namespace ui;
using Json = nlohmann::ordered_json;

Json version_or_null(std::string_view version) { return parse_version(version) ? Json(version) : Json(); }

Json json_of(const WindowFacts& facts) {
    const auto side = [](double points) { return points >= 1 && points <= 16384; };
    return {{"window", "Client"},
            {"window_version", version_or_null(product::client.version)},
            {"service_version", version_or_null(facts.service_version)},
            {"theme", facts.dark ? "Dark" : "Light"},
            {"pixels_per_point",
             facts.scale >= 0.5 && facts.scale <= 8 ? Json(std::round(facts.scale * 100) / 100) : Json()},
            {"window_points", side(facts.width) && side(facts.height)
                                  ? Json::array({std::lround(facts.width), std::lround(facts.height)})
                                  : Json()}};
}

WindowFacts facts_of(const Window& window) {
    return {.service_version = platform::variable("QZ_CLIENT_DIR") ? "" : lifecycle::service_state().version,
            .dark = dark_mode(),
            .scale = window.zoom * window.devicePixelRatioF(),
            .width = window.width() / window.zoom,
            .height = window.height() / window.zoom};
}

}  // namespace

std::string metadata(const WindowFacts& facts) { return json_of(facts).dump(2); }

std::string_view save_facts(const platform::Path& file, const WindowFacts& facts) {
    if (lower_case(file.extension().native()) != ".json") return "Выберите файл с расширением .json";
    const Json package{{"schema", "qzandrel-ui-repro-v1"}, {"metadata", json_of(facts)}};
    return save_text(file, package.dump(2)) ? "" : "Не удалось безопасно сохранить пакет";
}

void window_facts_card(Ui& ui, const WindowState&, View& view) {
    card(ui, Icon::monitor, "Сведения об окне для поддержки",
         "Параметры версии, темы и масштаба экрана без личных данных", [&] {
             auto& facts = ui.keep<std::optional<WindowFacts>>("facts");
             auto& saving = ui.keep<std::shared_future<std::string_view>>("saving");
             if (const auto problem = finished(ui, saving)) {
                 if (problem->empty())
                     view.status.success(ui, "Пакет сохранён локально; отправки нет");
                 else
                     view.status.error(ui, of_service(*problem));
             }
             label(ui,
                   "Пакет сохранится только на этом ПК. В нём будут версии, тема, масштаб и размер окна. Номера ПК, "
                   "имена, пути, чат, буфер обмена и нажатия клавиш не собираются. Отправки нет.",
                   note());
             if (saving.valid()) label(ui, "Сохраняем локальный пакет…", note());
             if (!facts) {
                 if (button(ui, {.text = "Сохранить сведения об окне",
                                 .enabled = !saving.valid(),
                                 .width = ui.width(),
                                 .name = "facts"}))
                     facts = facts_of(ui.window);
                 return;
             }
             label(ui, "Предпросмотр метаданных на момент согласия:", note());
             selectable(ui, as_is(metadata(*facts)), {.font = {12.5, Weight::regular, true}});
             if (button(ui, {.text = "Сохранить отчёт в файл",
                             .kind = ButtonKind::primary,
                             .width = ui.width(),
                             .name = "save-facts"}))
                 save_file(ui, "qzandrel-ui-repro.json", "JSON", "json", [&](const std::string& file) {
                     if (!facts) return;
                     saving =
                         std::async(std::launch::async, [file, facts = *facts] { return save_facts(file, facts); });
                     facts.reset();
                 });
             if (button(ui, {.text = "Отменить подготовку", .kind = ButtonKind::link, .height = 28})) facts.reset();
         });
}

}  // namespace qz::desktop
