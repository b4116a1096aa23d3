// Settings of the whole PC that are no files of ours: values with a type, in named keys.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/result.h"

namespace qz::platform {

using RegistryValue = std::variant<std::uint32_t, std::string, std::vector<std::string>>;

// Both fail with `missing` when there is no such key or value. Case doesn't matter in names.
Result<RegistryValue> read_registry(std::string_view key, std::string_view name);
Result<> remove_registry_key(std::string_view key);

Result<> write_registry(std::string_view key, std::string_view name, const RegistryValue& value);

}  // namespace qz::platform
