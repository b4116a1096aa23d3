#include "link/endpoint.h"

#include <fmt/format.h>

#include "base/address.h"
#include "platform/errors.h"

namespace qz::link {

namespace {

constexpr auto name_limit = 10s;

// The threads that look up names for one loop. While a name server is silent a look-up blocks for long; others go on
// beside it. All end before the loop does.
template <NamedBy>
struct LookUps : asio::execution_context::service {
    static inline asio::execution_context::id id;
    explicit LookUps(asio::execution_context& loop) : service(loop), pool(std::in_place) {}
    void shutdown() override { pool.reset(); }
    std::optional<Pool> pool;
};

}  // namespace

std::optional<Endpoint> parse_endpoint(std::string_view text) {
    const auto read = parse_address(text);
    return read ? std::optional(Endpoint(read->address, read->port)) : std::nullopt;
}

std::string to_text(const Endpoint& endpoint) {
    const auto address = endpoint.address().to_string();
    return endpoint.address().is_v6() ? fmt::format("[{}]:{}", address, endpoint.port())
                                      : fmt::format("{}:{}", address, endpoint.port());
}

Task<Result<std::vector<Endpoint>>> resolve(std::string host, std::uint16_t port, NamedBy by) {
    using Found = Result<std::vector<Endpoint>>;
    auto& loop = (co_await asio::this_coro::executor).context();
    auto& pool = by == NamedBy::person ? *asio::use_service<LookUps<NamedBy::person>>(loop).pool
                                       : *asio::use_service<LookUps<NamedBy::service>>(loop).pool;
    const auto waits = std::make_shared<char>();
    auto found =
        co_await within(name_limit, pool.run([host = std::move(host), port, asker = std::weak_ptr(waits)]() -> Found {
            if (asker.expired()) return fail("");
            Loop here;
            boost::system::error_code error;
            const auto entries = asio::ip::udp::resolver(here).resolve(host, std::to_string(port), error);
            if (error) {
                const bool unknown = error == asio::error::host_not_found || error == asio::error::no_data;
                return fail(error.message(), unknown ? platform::missing : 0);
            }
            std::vector<Endpoint> endpoints;
            for (const auto& entry : entries) endpoints.push_back(entry.endpoint());
            return endpoints;
        }));
    if (!found) co_return fail("адрес не найден: сервер имён молчит");
    co_return std::move(*found);
}

}  // namespace qz::link
