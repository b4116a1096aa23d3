#include "link/endpoint.h"

#include <fmt/format.h>

#include <charconv>

#include "diag/tasks.h"
#include "platform/errors.h"

namespace qz::link {

constexpr auto name_limit = 10s;

std::optional<Endpoint> parse_endpoint(std::string_view text) {
    const auto colon = text.rfind(':');
    if (colon == text.npos) return std::nullopt;
    auto host = text.substr(0, colon);
    const auto digits = text.substr(colon + 1);
    std::uint16_t port = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), port);
    if (error != std::errc() || end != digits.end()) return std::nullopt;
    const bool brackets = host.starts_with('[') && host.ends_with(']');
    if (brackets) host = host.substr(1, host.size() - 2);
    boost::system::error_code bad;
    const auto address = asio::ip::make_address(std::string(host), bad);
    if (bad || address.is_v6() != brackets) return std::nullopt;
    return Endpoint(address, port);
}

std::string to_text(const Endpoint& endpoint) {
    const auto address = endpoint.address().to_string();
    return endpoint.address().is_v6() ? fmt::format("[{}]:{}", address, endpoint.port())
                                      : fmt::format("{}:{}", address, endpoint.port());
}

Task<Result<std::vector<Endpoint>>> resolve(std::string host, std::uint16_t port) {
    using Found = Result<std::vector<Endpoint>>;
    auto& loop = static_cast<Loop&>((co_await asio::this_coro::executor).context());
    // The system's look-up can't be cancelled: it ends by itself, and its late answer is dropped.
    Inbox<Found> answer(loop);
    const auto look_up = [](Loop& loop, std::string host, std::uint16_t port, Inbox<Found> answer) -> Task<> {
        asio::ip::udp::resolver resolver(loop);
        const auto [error, entries] = co_await resolver.async_resolve(host, std::to_string(port), as_value);
        if (error) {
            const bool unknown = error == asio::error::host_not_found || error == asio::error::no_data;
            answer.push(fail(error.message(), unknown ? platform::missing : 0));
        } else {
            std::vector<Endpoint> found;
            for (const auto& entry : entries) found.push_back(entry.endpoint());
            answer.push(std::move(found));
        }
    };
    spawn(loop, "name", look_up(loop, std::move(host), port, answer));
    auto found = co_await within(name_limit, answer.pop());
    if (!found || !*found) co_return fail("адрес не найден: сервер имён молчит");
    co_return std::move(**found);
}

}  // namespace qz::link
