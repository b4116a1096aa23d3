// The remote terminal: one command line at a time, its output and its final state.
// These messages travel as control::Terminal.
#pragma once
#include <string>
#include <variant>

#include "proto/pack.h"

namespace qz::proto::terminal {

using Id = ByteArray<16>;  // chosen by the specialist's side
inline constexpr std::uint16_t version = 1;

struct Open {
    std::uint16_t version;
    Id id;
};
struct Opened {
    std::uint16_t version;
    Id id;
};
struct Consent {
    Id id;
    std::uint16_t seconds;  // how long the person at the PC allows commands; 0: no longer
};
struct Run {
    Id id;
    std::uint64_t run;   // counted from 1
    std::uint8_t shell;  // 0 the command interpreter, 1 PowerShell
    std::string command;
    std::uint32_t timeout_ms;
    std::uint32_t output_cap;  // bytes
};
struct Output {
    std::uint64_t run;
    std::uint32_t piece;
    Bytes data;
};
struct Cancel {
    Id id;
    std::uint64_t run;
};
struct Status {
    std::uint64_t run;
    std::uint8_t code;
    std::optional<std::uint32_t> exit_code;
};

using Message = std::variant<Open, Opened, Consent, Run, Output, Cancel, Status>;

// Output is sent in pieces of this size, so that each fits into one sealed datagram; any size up to
// 4096 bytes is taken.
inline constexpr std::size_t output_piece = 1200;

// Whether the message keeps the limits of commands and output. Asked before sending and after receiving.
bool bounded(const Message& message);

// Requests go to the supported PC, answers to the specialist.
bool is_request(const Message& message);

}  // namespace qz::proto::terminal

namespace qz::proto {
extern template void pack_to(Bytes&, const terminal::Message&);
extern template std::optional<terminal::Message> unpack(ByteView, const char**);
}  // namespace qz::proto
