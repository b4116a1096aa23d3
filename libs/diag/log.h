// The log of every program of the system: one line a call, best effort, never an error.
#pragma once
#include <fmt/format.h>

#include <string_view>

namespace qz {

inline constexpr std::string_view build_version = "0.72a24";

void write_log(std::string_view text);

template <class... A>
void diag(fmt::format_string<A...> format, A&&... values) {
    write_log(fmt::format(format, std::forward<A>(values)...));
}

}  // namespace qz
