#include "text/text.h"

#include <atomic>

#include "base/text.h"
#include "platform/files.h"
#include "records/state_files.h"
#include "text/phrases.h"

namespace qz::text {
namespace {

std::atomic<int> chosen = -1;  // a Language, once it is known

platform::Path language_file() {
    const auto own = platform::variable("QZ_CLIENT_DIR");
    return (own ? platform::Path(*own) : platform::local_data() / "Q-Zandrel") / "language.txt";
}

Language saved_language() {
    const auto bytes = platform::read_plain_file(language_file(), 32);
    if (!bytes || !is_utf8(as_text(*bytes))) return Language::russian;
    const auto name = lower_case(trim(as_text(*bytes)));
    return name == "en" || name == "en-us" || name == "english" ? Language::english : Language::russian;
}

}  // namespace

Language language() {
    int known = chosen.load(std::memory_order_relaxed);
    if (known < 0) {
        known = int(saved_language());
        chosen.store(known, std::memory_order_relaxed);
    }
    return Language(known);
}

Result<> set_language(Language language) {
    const auto file = language_file();
    if (file.has_parent_path())
        if (auto folder = platform::make_folders(file.parent_path()); !folder) return fail(folder.error());
    if (auto saved = secure_state::write(file, language == Language::english ? "en" : "ru"); !saved) return saved;
    chosen.store(int(language), std::memory_order_relaxed);
    return {};
}

void follow_system() {
    std::string locale;
    for (const auto* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (locale.empty()) locale = platform::variable(name).value_or("");
    chosen.store(int(locale.starts_with("ru") ? Language::russian : Language::english), std::memory_order_relaxed);
}

std::string_view tr(std::string_view russian) {
    return language() == Language::english ? english_of(russian).value_or(russian) : russian;
}

std::string fill(std::string_view shown, std::initializer_list<std::string> values) {
    std::string filled;
    filled.reserve(shown.size() + 16);
    for (const auto& value : values) {
        const auto place = shown.find("{}");
        if (place == shown.npos) break;
        filled.append(shown.substr(0, place)).append(value);
        shown.remove_prefix(place + 2);
    }
    return filled.append(shown);
}

}  // namespace qz::text
