// Failures around installation and trusted files, in the form that administrators find in the log:
// "ArtifactOpen (Some(5)): <text>", with the number that the operating system gave.
#pragma once
#include <fmt/format.h>

#include <string_view>

#include "base/result.h"

namespace qz::setup {

inline std::unexpected<Error> fault(std::string_view step, const Error& error) {
    const bool from_system = error.code > 0 && error.code < 20000;
    const auto number = from_system ? fmt::format("Some({})", error.code) : "None";
    return fail(fmt::format("{} ({}): {}", step, number, error.text), error.code);
}

}  // namespace qz::setup
