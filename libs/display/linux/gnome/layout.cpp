/*
 * Finds the number of the keyboard layout in use from two lists in GNOME's settings: the layouts
 * set up, and those used most recently. The settings are read through GIO, which is loaded at run
 * time, so the program also starts where it is missing. One Settings object serves the whole
 * process; if it could not be set up, layout_in_use() gives nothing.
 */
#include "display/linux/gnome/layout.h"

#include <dlfcn.h>
#include <gio/gio.h>

#include <algorithm>
#include <string>
#include <vector>

namespace qz::platform::gnome {
namespace {

constexpr auto input_sources = "org.gnome.desktop.input-sources";
constexpr int at_once = 3;  // so many of the person's layouts a keyboard has, and one of GNOME's own

// What keeps the settings of a GNOME. Its library is on every such PC.
class Settings {
public:
    Settings() {
        void* library = dlopen("libgio-2.0.so.0", RTLD_NOW | RTLD_LOCAL);
        if (!library) return;
        const auto find = [&]<class F>(F*& function, const char* name) {
            function = reinterpret_cast<F*>(dlsym(library, name));
            return function != nullptr;
        };
        decltype(&g_settings_schema_source_get_default) schemas;
        // These three are needed just for opening; the functions kept as members are used at each
        // reading.
        decltype(&g_settings_schema_source_lookup) look_up;
        decltype(&g_settings_new) open;
        if (!find(schemas, "g_settings_schema_source_get_default") ||
            !find(look_up, "g_settings_schema_source_lookup") || !find(open, "g_settings_new") ||
            !find(get_boolean_, "g_settings_get_boolean") || !find(get_, "g_settings_get") ||
            !find(next_, "g_variant_iter_next") || !find(free_, "g_variant_iter_free"))
            return;
        // Opening what isn't there would end this program.
        if (auto* known = schemas(); known && look_up(known, input_sources, true)) settings_ = open(input_sources);
    }
    // To be checked before the other methods: where loading failed, the function pointers may not
    // be set.
    explicit operator bool() const { return settings_; }

    bool is_set(const char* key) const { return get_boolean_(settings_, key); }

    std::vector<std::string> layouts(const char* key) const {
        std::vector<std::string> names;
        GVariantIter* all = nullptr;
        get_(settings_, key, "a(ss)", &all);
        // "&s" lends strings that belong to the settings' value, so they are copied into names
        // such as "xkb:de".
        for (const char *kind, *name; all && next_(all, "(&s&s)", &kind, &name);)
            names.push_back(std::string(kind) + ":" + name);
        if (all) free_(all);
        return names;
    }

private:
    GSettings* settings_ = nullptr;
    decltype(&g_settings_get_boolean) get_boolean_;
    decltype(&g_settings_get) get_;
    decltype(&g_variant_iter_next) next_;
    decltype(&g_variant_iter_free) free_;
};

}  // namespace

std::optional<unsigned> layout_in_use() {
    static const Settings& settings = *new Settings;  // threads may still ask while the process ends
    if (!settings || settings.is_set("per-window")) return {};
    const auto all = settings.layouts("sources");
    // The first recent layout that is still set up wins, as the list can name removed ones. With
    // the sources de, fr, us, gb, ru and the recent ones pl, ru, de, pl is passed over and ru is
    // found at 4, which gives 4 % 3 = 1.
    for (const auto& recent : settings.layouts("mru-sources"))
        if (const auto at = std::ranges::find(all, recent); at != all.end()) return (at - all.begin()) % at_once;
    return {};
}

}  // namespace qz::platform::gnome
