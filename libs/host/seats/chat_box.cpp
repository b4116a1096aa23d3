#include "host/seats/chat_box.h"

#include <fmt/ranges.h>

#include "host/host.h"
#include "host/seats/chat_history.h"

namespace qz::host {

std::string ChatBox::unconfirmed() const {
    std::vector<std::uint32_t> numbers;
    for (const auto& line : outgoing) numbers.push_back(line.number);
    return fmt::format("{}", fmt::join(numbers, ", "));
}

void tell_writer(Host& host, bool client, const Seat& seat, std::string_view text) {
    const event::Notice notice{fmt::format("Переписка, сеанс {}: {}", seat.session, text)};
    client ? fanout_client(host.programs, notice) : fanout_admin(host.programs, seat.user, notice);
}

void chat_end(Host& host, Seat& seat) {
    auto& chat = seat.chat;
    if (!chat.history.empty())
        host.pool.post([folder = host.cfg.state_dir / "sessions",
                        peer = seat.outgoing_to ? *seat.outgoing_to : seat.guest.specialist,
                        history = std::move(chat.history)] { save_chat(folder, peer, history); });
    if (!chat.outgoing.empty())
        tell_writer(host, chat.writer_is_client, seat,
                    fmt::format("сеанс отключён. Доставка сообщений [{}] неизвестна; получатель мог их видеть. Досылка "
                                "прекращена.",
                                chat.unconfirmed()));
}

}  // namespace qz::host
