// The chat between the people on both ends of one session. The steps that fill it are in sessions/chat.h.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"

namespace qz::host {

struct Host;
struct Seat;

struct ChatBox {
    struct Out {  // sent, and not yet acknowledged
        std::uint32_t number;
        std::string text;
        Instant first_sent, last_sent;
        std::uint8_t sends;
    };
    struct Line {
        bool mine;
        std::string text;
        std::optional<std::uint32_t> person = {};  // the specialist here, or who was at the screen of a PC worked on
    };
    struct Seen {
        std::string text;
        Instant at;
    };

    std::string unconfirmed() const;  // the numbers of what is outgoing, to be read by people

    std::vector<Out> outgoing;
    Instant looked;                         // whether any of it is to be sent again
    std::deque<Line> history;               // the last 200 lines
    std::deque<Seen> recent_v1, recent_v2;  // lines shown lately: peers send each one in two forms
    std::set<std::uint32_t> received;       // numbers received above received_base
    std::uint32_t received_base = 0;        // every line up to this one has come
    std::uint32_t next_number = 0;          // of the last line sent
    bool stopped = false;                   // for good
    bool writer_is_client = false;          // who hears about lines that may not have arrived
};

// Tells whoever writes here, in the Client program or as a specialist, about his lines.
void tell_writer(Host& host, bool client, const Seat& seat, std::string_view text);

// The seat goes: keeps the history as a file and tells which lines may not have arrived.
void chat_end(Host& host, Seat& seat);

}  // namespace qz::host
