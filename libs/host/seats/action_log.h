// A text file for each session, in which the owner of this PC reads who was connected and what was done.
#pragma once
#include <fmt/format.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files.h"

namespace qz::host {

struct Host;
struct Seat;

class ActionLog {
public:
    // A new file in `folder`; the oldest go when there are 200. Nothing when it can't be had.
    static std::optional<ActionLog> create(const platform::Path& folder, std::string_view label);

    // One line. After 512 KiB nothing more is written.
    void write(std::string_view text);

private:
    explicit ActionLog(platform::Handle file) : file_(std::move(file)) {}
    platform::Handle file_;
    std::size_t written_ = 0;
    bool capped_ = false;
};

// Opens the log of a session that was let in, unless it is open.
void ensure_seat_log(Host& host, Seat& seat);

// Writes a line to the seat's log, if it has one.
void log_action(Seat& seat, std::string_view text);
template <class... A>
void alog(Seat& seat, fmt::format_string<A...> format, A&&... values) {
    log_action(seat, fmt::format(format, std::forward<A>(values)...));
}

namespace actions {

// A session's rights in words.
std::string describe_flags(std::uint32_t rights);
// The line of one file transfer. `serves_peer`: the peer works on this PC.
std::string file_line(bool serves_peer, bool receiving, std::string_view name, std::uint64_t size, bool ok);

}  // namespace actions
}  // namespace qz::host
