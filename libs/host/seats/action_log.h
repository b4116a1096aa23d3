// A text file for each session, in which the owner of this PC reads who was connected and what was done.
#pragma once
#include <fmt/format.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "host/seats/repeats.h"
#include "platform/files.h"

namespace qz::host {

struct Host;
struct Seat;

class ActionLog {
public:
    // A new file in `folder`; the oldest go when there are 200. Nothing when it can't be had.
    static std::optional<ActionLog> create(const platform::Path& folder, std::string_view label);

    ActionLog(ActionLog&&) = default;
    ActionLog& operator=(ActionLog&&) = default;
    ~ActionLog();

    // One line. What repeats is counted, so that nobody can fill the log and then go on unseen.
    void write(std::string_view text, std::string_view kind);
    void write_counts();  // for a clock
    // A file or the like, which has a line of its own. After 512 KiB no more of these are written.
    void list(std::string_view text);

private:
    explicit ActionLog(platform::Handle file) : file_(std::move(file)) {}
    void add(std::string_view text);

    platform::Handle file_;
    std::size_t written_ = 0;
    bool listed_all_ = true;
    Repeats repeats_;
};

// Opens the log of a session that was let in, unless it is open.
void ensure_seat_log(Host& host, Seat& seat);
// Keeps the logs of all sessions that were let in. For a clock of 500 ms.
void keep_action_logs(Host& host);

// Write a line to the seat's log, if it has one. What has the same format is of one kind.
void log_action(Seat& seat, std::string_view text, std::string_view kind);
inline void log_action(Seat& seat, std::string_view text) { log_action(seat, text, text); }
template <class... A>
void alog(Seat& seat, fmt::format_string<A...> format, A&&... values) {
    const fmt::string_view kind = format;
    log_action(seat, fmt::format(format, std::forward<A>(values)...), {kind.data(), kind.size()});
}
void log_transfer(Seat& seat, std::string_view text);

namespace actions {

// A session's rights in words.
std::string describe_flags(std::uint32_t rights);
// The line of one file transfer. `serves_peer`: the peer works on this PC.
std::string file_line(bool serves_peer, bool receiving, std::string_view name, std::uint64_t size, bool ok);

}  // namespace actions
}  // namespace qz::host
