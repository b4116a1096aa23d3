#include "lan/dial.h"

#include <fmt/format.h>
#include <netinet/in.h>

#include "base/text.h"
#include "diag/tasks.h"
#include "lan/exchange.h"
#include "lan/sockets.h"

namespace qz::lan {
namespace {

constexpr auto answer_limit = 5s;
constexpr auto consent_limit = 70s;  // once the person there is being asked
constexpr auto repeat_time = 700ms;
constexpr auto consent_repeat_time = 2s;

// Whether a closed port of the other PC shows as an error of this socket.
void report_closed_ports(UdpSocket& socket, int on) {
    setsockopt(socket.native_handle(), IPPROTO_IP, IP_RECVERR, &on, sizeof on);
}

// The code comes three times in all, since nobody answers it.
Task<> repeat_code(Bytes datagram, Endpoint to) {
    auto socket = any_port(co_await asio::this_coro::executor);
    for (const auto pause : {350ms, 900ms}) {
        co_await pause_for(pause);
        boost::system::error_code ignored;
        if (socket) socket->send_to(asio::buffer(datagram), to, 0, ignored);
    }
}

}  // namespace

struct LanDial::State {
    Endpoint target;
    LanHalf half;
    UdpSocket socket;
    Bytes request, reveal;
    LanEvents events;
    bool given_up = false;

    static Task<> run(std::shared_ptr<State> self);
    std::optional<LanMsg> read(const Datagram& reply) const;
    void failed(std::string reason) const { events.post(DialFailed{half.session_id, std::move(reason)}); }
};

// The message, if it belongs to this attempt.
std::optional<LanMsg> LanDial::State::read(const Datagram& reply) const {
    auto message = reply.from == target ? decode(reply.data) : std::nullopt;
    const auto is_ours = [&](const auto& each) {
        if constexpr (requires { each.session_id; })
            return each.session_id == half.session_id;
        else
            return false;
    };
    if (message && !std::visit(is_ours, *message)) message.reset();
    return message;
}

Task<> LanDial::State::run(std::shared_ptr<State> self) {
    auto& [target, half, socket, request, reveal, events, given_up] = *self;
    const auto start = Clock::now();
    bool waiting = false;  // for the person there
    std::optional<CommitAnswer> committed;
    for (;;) {
        const auto now = Clock::now(), limit = start + (waiting ? consent_limit : answer_limit);
        if (now >= limit) break;
        boost::system::error_code error;
        socket.send_to(asio::buffer(committed ? reveal : request), target, 0, error);
        const auto send_again = std::min(limit, now + (waiting ? consent_repeat_time : repeat_time));
        for (bool heard = false; !heard;) {
            const auto reply = co_await receive_until(socket, send_again);
            if (given_up) co_return;
            if (!reply && reply.error() == asio::error::timed_out) break;
            if (!reply && reply.error() == asio::error::connection_refused && !waiting)
                co_return self->failed(fmt::format(
                    "ошибка UDP при подключении к {}. Служба не ответила; состояние ПК и порта не подтверждено",
                    link::to_text(target)));
            auto message = reply ? self->read(*reply) : std::nullopt;
            if (!message) continue;
            if (std::holds_alternative<Pending>(*message)) {
                if (!std::exchange(waiting, true)) events.post(DialPending{half.session_id});
            } else if (auto* commitment = std::get_if<CommitAnswer>(&*message)) {
                // Our share is out from now on: a later commitment could be chosen by it.
                if (committed) continue;
                committed = std::move(*commitment);
                heard = true;
            } else if (auto* refusal = std::get_if<Refuse>(&*message)) {
                co_return self->failed(without_controls(refusal->reason, " "));
            } else if (auto* answer = std::get_if<RevealAnswer>(&*message); answer && committed) {
                if (!proto::lan_commitment_matches(as_bytes(half.session_id), committed->device_key,
                                                   answer->share.share, committed->commitment))
                    co_return self->failed("раскрытая половинка не сошлась с обязательством");
                co_return events.post(
                    DialAnswered{target, std::move(socket), committed->device_key, std::move(*answer)});
            }
        }
    }
    self->failed(waiting ? "на том компьютере не нажали «Разрешить»"
                         : fmt::format("нет ответа службы Q-Zandrel от {} по UDP {}. Адрес определён; доступность ПК и "
                                       "состояние порта не подтверждены. Проверьте службу и брандмауэр",
                                       target.address().to_string(), target.port()));
}

Result<LanDial> LanDial::start(Loop& loop, const DeviceKey& key, std::string_view pc_name, const Endpoint& target,
                               LanEvents events) {
    auto session_id = new_session_id();
    if (!session_id) return fail(session_id.error());
    auto half = LanHalf::make(key, std::move(*session_id));
    if (!half) return fail(half.error());
    auto socket = any_port(loop.get_executor());
    if (!socket) return fail("сокет не открылся: " + socket.error().text);
    report_closed_ports(*socket, 1);
    const auto& id = half->session_id;
    auto request =
        encode(CommitRequest{id, half->device_key, half->commitment(), std::string(first_chars(pc_name, 40))});
    auto reveal = encode(Reveal{id, half->signed_share()});
    const auto state = std::make_shared<State>(target, std::move(*half), std::move(*socket), std::move(request),
                                               std::move(reveal), std::move(events));
    spawn(loop, "LAN dial", State::run(state));
    return LanDial(state);
}

LanDial::~LanDial() {
    if (!state_) return;
    state_->given_up = true;
    boost::system::error_code ignored;
    state_->socket.close(ignored);
}

const std::string& LanDial::session_id() const { return state_->half.session_id; }
const Endpoint& LanDial::target() const { return state_->target; }

Result<LanSession> LanDial::finish(DialAnswered answered) {
    const auto& half = state_->half;
    const auto& answer = answered.answer;
    const auto key = lan::finish(half, true, answered.peer_key, answer.share);
    if (!key) return fail(key.error());
    const auto code = lan_code_digits_v2(*key, half.session_id, half.keys(), {answered.peer_key, answer.share.share});

    auto datagram = encode(CheckCode{half.session_id, code});
    boost::system::error_code ignored;
    answered.socket.send_to(asio::buffer(datagram), answered.to, 0, ignored);
    auto& loop = static_cast<Loop&>(asio::query(answered.socket.get_executor(), asio::execution::context));
    spawn(loop, "LAN check code", repeat_code(std::move(datagram), answered.to));

    report_closed_ports(answered.socket, 0);
    return LanSession{
        .session_id = half.session_id,
        .label = link::to_text(answered.to),
        .path = link::PathFollower::lan(std::move(answered.socket), {answered.to.address(), answer.port},
                                        half.session_id, *key, true),
        .seat = {.peer = answered.to, .peer_key = answered.peer_key, .code = code, .code_confirmed = true}};
}

std::string lan_outgoing_note(bool password_needed, std::string_view trust_note) {
    return fmt::format("{}. {}", trust_note, password_needed ? "Нужен пароль доступа на том ПК" : "Сеанс открыт");
}

}  // namespace qz::lan
