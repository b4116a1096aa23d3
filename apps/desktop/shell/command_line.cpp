/*
 * Turns the words into one Start, by rank: the installer wins, then a failed removal, then a
 * settings file to read or write, else the window.
 */
#include "desktop/shell/command_line.h"

#include <algorithm>

#include "base/text.h"
#include "text/text.h"

namespace qz::desktop {

Result<Start> read_command_line(const std::vector<std::string>& words) {
    Start start;
    if (std::ranges::count(words, "--install-service")) return Start{.as = Start::As::installer};
    constexpr std::string_view failed_removal = "--removal-failed=";
    if (!words.empty() && words[0].starts_with(failed_removal))
        return Start{.as = Start::As::failed_removal, .failure = words[0].substr(failed_removal.size())};
    for (std::size_t index = 0; index < words.size(); ++index) {
        // Without an equals sign, npos makes the key the whole word, and the path is the next one.
        const auto equals = words[index].find('=');
        const auto key = words[index].substr(0, equals);
        const bool import = key == "--import-config";
        if (!import && key != "--export-config") continue;
        std::string file;
        if (equals != key.npos)
            file = words[index].substr(equals + 1);
        else if (++index < words.size())
            file = words[index];
        // "--import-config --tray" fails here instead of taking "--tray" for a file.
        if (trim(file).empty() || file.starts_with("--")) return fail(text::format("после {} нужен путь к файлу", key));
        // The same option given twice ends here too.
        if (start.as != Start::As::window)
            return fail(std::string(text::tr("за один запуск — либо --import-config, либо --export-config")));
        start.as = import ? Start::As::import_settings : Start::As::export_settings;
        start.settings = file;
    }
    // Counted apart, so its place among the words doesn't matter.
    start.hidden = std::ranges::count(words, "--tray") > 0;
    return start;
}

}  // namespace qz::desktop
