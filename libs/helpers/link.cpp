#include "helpers/link.h"

#include <fmt/format.h>
#include <openssl/crypto.h>

#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <charconv>
#include <thread>

#include "base/address.h"
#include "diag/tasks.h"
#include "platform/identity.h"
#include "platform/places.h"
#include "platform/random.h"
#include "platform/sockets.h"

namespace qz::helpers {
namespace {

using asio::ip::tcp;
using Pass = ByteArray<32>;

constexpr auto one_pass_within = 500ms;  // for a connection to show its pass
constexpr int connect_attempts = 20;
constexpr auto connect_pause = 100ms;
constexpr auto accepts_within = 5s;
constexpr auto look_again = 50ms;
constexpr int send_buffer = 4 << 20;

std::optional<Pass> pass_of_environment() {
    const auto text = platform::variable("QZ_DESK_TOKEN").value_or("");
    Pass pass;
    if (text.size() != 2 * pass.size()) return {};
    for (std::size_t i = 0; i < pass.size(); ++i) {
        const auto *digits = &text[2 * i], *end = digits + 2;
        if (std::from_chars(digits, end, pass[i], 16) != std::from_chars_result{end, {}}) return {};
    }
    return pass;
}

Task<> hear(HelperLink link, Pass pass, Inbox<HelperLink> admitted) {
    const auto shown = co_await within(one_pass_within, link.read(pass.size()));
    if (shown && shown->size() == pass.size() && CRYPTO_memcmp(shown->data(), pass.data(), pass.size()) == 0)
        admitted.push(std::move(link));
}

// Others on this PC can connect, too, and say nothing: all are heard at once.
Task<> hear_all(Loop& loop, tcp::acceptor& door, const Pass& pass, const Inbox<HelperLink>& admitted) {
    for (;;) {
        auto [error, socket] = co_await door.async_accept(as_value);
        if (error)
            co_await pause_for(connect_pause);
        else
            spawn(loop, "helper", hear(HelperLink(std::move(socket)), pass, admitted));
    }
}

// The service may have given this helper up by now. Then anybody can listen at its port, and would get the person's
// screen.
bool is_service(tcp::socket& socket) {
    for (const auto limit = Clock::now() + accepts_within; Clock::now() < limit; std::this_thread::sleep_for(1ms))
        if (const auto user = platform::user_at_other_end(socket.native_handle())) return platform::is_our_equal(*user);
    return false;
}

Task<> until_ended(const platform::Process& process) {
    while (!process.ended()) co_await pause_for(look_again);
}

}  // namespace

HelperLink::HelperLink(tcp::socket socket) : socket_(std::move(socket)) {
    boost::system::error_code ignored;
    socket_.set_option(tcp::no_delay(true), ignored);
    socket_.set_option(asio::socket_base::send_buffer_size(send_buffer), ignored);
}

Task<std::optional<ByteView>> HelperLink::read(std::size_t longest) {
    ByteArray<4> head;
    if (auto [error, size] = co_await asio::async_read(socket_, asio::buffer(head), as_value); error)
        co_return std::nullopt;
    const auto length = load_le<std::uint32_t>(head.data());
    if (length > longest) co_return std::nullopt;
    incoming_.resize(length);
    if (auto [error, size] = co_await asio::async_read(socket_, asio::buffer(incoming_), as_value); error)
        co_return std::nullopt;
    co_return ByteView(incoming_);
}

Task<bool> HelperLink::write(ByteView message) {
    ByteArray<4> head;
    store_le(head.data(), std::uint32_t(message.size()));
    const std::array<asio::const_buffer, 2> parts{asio::buffer(head), asio::buffer(message.data(), message.size())};
    auto [error, size] = co_await asio::async_write(socket_, parts, as_value);
    co_return !error;
}

void HelperLink::close() {
    boost::system::error_code ignored;
    socket_.close(ignored);
}

Task<Result<HelperLink>> call_helper(Loop& loop, StartHelper start, Clock::duration limit) {
    boost::system::error_code error;
    tcp::acceptor door(loop);
    door.open(tcp::v4(), error);
    if (!error) door.bind({asio::ip::address_v4::loopback(), 0}, error);
    if (!error) door.listen(asio::socket_base::max_listen_connections, error);
    if (error) co_return fail(error.message());
    const auto pass = platform::random_bytes<32>();
    if (!pass) co_return fail(pass.error());
    const auto process = start(door.local_endpoint(), to_hex(*pass));
    if (!process) co_return fail(process.error());
    Inbox<HelperLink> admitted(loop, 1);
    auto called = co_await within(
        limit, unless(until_ended(**process), unless(hear_all(loop, door, *pass, admitted), admitted.pop())));
    if (called) co_return std::move(*called);
    if ((*process)->ended()) co_return fail("мост не принят: процесс завершился");
    co_return fail(fmt::format("мост не принят (пропуск не предъявлен за {} с)", limit / 1s));
}

std::optional<HelperLink> call_back(Loop& loop, const std::string& address) {
    const auto to = parse_address(address);
    const auto pass = pass_of_environment();
    if (!to || !to->address.is_loopback() || !pass) return {};
    for (int attempt = 0; attempt < connect_attempts; ++attempt, std::this_thread::sleep_for(connect_pause)) {
        boost::system::error_code error;
        tcp::socket socket(loop);
        if (socket.connect({to->address, to->port}, error); error) continue;
        if (!is_service(socket)) return {};
        Bytes message{std::uint8_t(pass->size()), 0, 0, 0};
        append(message, *pass);
        asio::write(socket, asio::buffer(message), error);
        return error ? std::nullopt : std::optional<HelperLink>(std::move(socket));
    }
    return {};
}

}  // namespace qz::helpers
