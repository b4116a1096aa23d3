#include "host/sessions/sent_away.h"

#include "diag/log.h"
#include "proto/compact.h"
#include "records/state_files.h"

namespace qz::host {

namespace {

constexpr auto file_name = "sent-away.bin";
constexpr auto has_to_ask = 10min;  // whom the person has sent away
constexpr auto in_doubt = 1min;     // whether the person has

struct Kept {
    proto::PublicKey device;
    std::int64_t at;  // Unix time
};

bool counts(const Host::SentAway& entry) { return elapsed(entry.at) < (entry.surely ? has_to_ask : in_doubt); }

void keep(Host& host) {
    host.keep([](Host& host) -> Task<> {
        std::vector<Kept> list;
        for (const auto& [device, entry] : host.sent_away)
            if (entry.surely) list.push_back({device, unix_seconds() - elapsed(entry.at) / 1s});
        const auto kept = co_await host.pool.run([file = host.cfg.state_dir / file_name, content = proto::pack(list)] {
            return secure_state::write(file, content);
        });
        if (!kept) diag("завершённые здесь сеансы не запомнены: {}", kept.error().text);
    });
}

}  // namespace

void send_away(Host& host, const Seat& seat) {
    std::erase_if(host.sent_away, [](const auto& entry) { return !counts(entry.second); });
    const auto device = seat.device();
    if (!device) return;
    const bool surely = !(host.peer_pressed && elapsed(*host.peer_pressed) < click_lasts) &&
                        std::ranges::none_of(host.seats.incoming, [](const Seat& other) { return other.held.any(); });
    auto& entry = host.sent_away[*device];
    if (surely || !entry.surely) entry = {Clock::now(), surely};
    if (surely) keep(host);
}

void call_back(Host& host, const proto::PublicKey& device) {
    if (host.sent_away.erase(device)) keep(host);
}

// A stranger may be somebody who was sent away, with a new key.
bool was_sent_away(const Host& host, const Seat& seat, bool surely) {
    const auto device = seat.device();
    return std::ranges::any_of(host.sent_away, [&](const auto& entry) {
        return entry.second.surely == surely && counts(entry.second) && (!seat.guest.known || entry.first == device);
    });
}

void recall_sent_away(Host& host) {
    const auto content = platform::read_plain_file(host.cfg.state_dir / file_name, 1 << 16);
    const auto list = content ? proto::unpack<std::vector<Kept>>(*content) : std::nullopt;
    if (!list) return;
    for (const auto& [device, at] : *list) {
        // By a clock that begins in 1970 it would be just now after each start.
        const auto age = (unix_seconds() - at) * 1s;
        if (std::chrono::abs(age) < has_to_ask) host.sent_away[device] = {Clock::now() - std::max(age, 0s), true};
    }
}

}  // namespace qz::host
