// One file holds all keys, and is replaced as a whole: {key: {name: value}}, names in lower case.
#include "platform/registry.h"

#include <errno.h>

#include "platform/errors.h"
#include "platform/linux/json_file.h"

namespace qz::platform {
namespace {

Path file() { return records() / "registry.json"; }

std::string lower(std::string_view name) {
    std::string text(name);
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return text;
}

auto nothing_there(std::string_view key, std::string_view name) {
    return os_failure(std::string(key) + " " + std::string(name), ENOENT);
}

}  // namespace

Result<RegistryValue> read_registry(std::string_view key, std::string_view name) try {
    const auto all = read_json(file());
    const auto& value = all.at(lower(key)).at(lower(name));
    if (value.is_number()) return value.get<std::uint32_t>();
    if (value.is_string()) return value.get<std::string>();
    return value.get<std::vector<std::string>>();
} catch (const Json::exception&) {
    return nothing_there(key, name);
}

Result<> write_registry(std::string_view key, std::string_view name, const RegistryValue& value) {
    return change_json(file(), [&](Json& all) -> Result<> {
        std::visit([&](const auto& plain) { all[lower(key)][lower(name)] = plain; }, value);
        return {};
    });
}

Result<> remove_registry_key(std::string_view key) {
    return change_json(file(), [&](Json& all) -> Result<> {
        if (!all.erase(lower(key))) return nothing_there(key, "");
        return {};
    });
}

}  // namespace qz::platform
