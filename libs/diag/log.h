// The log of every program of the system: one line a call, best effort, never an error.
#pragma once
#include <fmt/format.h>

#include <filesystem>
#include <functional>
#include <string_view>

namespace qz {

// Appends "<local time> <version> <text>" to "<program>.log": among the service's state for the service, or
// wherever QZ_CLIENT_DIR is set, else in the user's own data. A log over 1 MiB becomes "<program>.old.log".
void write_log(std::string_view text);
std::filesystem::path log_folder();  // where this program writes to
void log_as(std::string name);       // from now on, instead of the program's own name

template <class... A>
void diag(fmt::format_string<A...> format, A&&... values) {
    write_log(fmt::format(format, std::forward<A>(values)...));
}

// Also hands every text to `sink`, on the thread that logs it: it must neither wait nor log.
void forward_log(std::function<void(std::string_view)> sink);

}  // namespace qz
