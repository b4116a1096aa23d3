// Small records that several processes read and change: JSON files, each replaced as a whole.
#pragma once
#include <functional>
#include <nlohmann/json.hpp>

#include "base/result.h"
#include "platform/places.h"

namespace qz::platform {

using Json = nlohmann::json;

// An empty object when there is no such file, or no JSON in it.
Result<Json> load_json(const Path& path);
Json read_json(const Path& path);  // also when it can't be read now

// Hands the content to `change` and writes what it made of it, while no other process does the same.
// Nothing is written when `change` fails.
Result<> change_json(const Path& path, const std::function<Result<>(Json&)>& change);

}  // namespace qz::platform
