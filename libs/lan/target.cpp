#include "lan/target.h"

#include <fmt/format.h>
#include <utf8proc.h>

#include <algorithm>

#include "base/text.h"
#include "lan/settings.h"
#include "platform/errors.h"
#include "proto/pc_number.h"

namespace qz::lan {
namespace {

constexpr auto name_limit = 4s;

bool host_character(utf8proc_int32_t c) {
    if (c == '-' || c == '.' || c == '_') return true;
    switch (utf8proc_category(c)) {
        case UTF8PROC_CATEGORY_LU:
        case UTF8PROC_CATEGORY_LL:
        case UTF8PROC_CATEGORY_LT:
        case UTF8PROC_CATEGORY_LM:
        case UTF8PROC_CATEGORY_LO:
        case UTF8PROC_CATEGORY_ND:
        case UTF8PROC_CATEGORY_NL:
        case UTF8PROC_CATEGORY_NO:
            return true;
        default:
            return false;
    }
}

bool is_host_name(std::string_view name) {
    int characters = 0;
    for (auto rest = name; !rest.empty(); ++characters) {
        utf8proc_int32_t c;
        const auto size =
            utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(rest.data()), utf8proc_ssize_t(rest.size()), &c);
        if (size <= 0 || !host_character(c)) return false;
        rest.remove_prefix(std::size_t(size));
    }
    const auto edge = [](char c) { return c == '-' || c == '.'; };
    return characters >= 3 && characters <= 64 && !edge(name.front()) && !edge(name.back()) && !name.contains("..");
}

}  // namespace

bool is_lan_target(std::string_view text) {
    if (proto::digits9(text) && text.find_first_not_of("0123456789- ") == text.npos) return false;
    std::string_view rest = trim(text);
    while (!rest.empty()) {
        if (rest.front() < '0' || rest.front() > '9') return true;
        rest = trim(rest.substr(1));
    }
    return false;
}

Task<Result<Endpoint>> resolve_target(std::string text) {
    const std::string target(trim(text));
    const auto not_read = [&] { return fail(fmt::format("адрес {} не разобран", target)); };
    if (target.empty() || target.size() > 256) co_return not_read();
    const auto reachable = [&](const Endpoint& endpoint) -> Result<Endpoint> {
        const auto address = lan_allow::plain(endpoint.address());
        if (address.is_v4()) return Endpoint(address, endpoint.port());
        return fail(fmt::format("{} — адрес IPv6. Напрямую подключаются по адресу IPv4", target));
    };
    if (const auto endpoint = link::parse_endpoint(target)) {
        if (!endpoint->port()) co_return not_read();
        co_return reachable(*endpoint);
    }
    boost::system::error_code error;
    if (const auto address = asio::ip::make_address(target, error); !error)
        co_return reachable({address, default_port});
    if (target.starts_with('[') || !is_lan_target(target)) co_return not_read();

    const auto colon = target.find(':');
    const auto name = target.substr(0, colon);
    const auto port =
        colon == target.npos ? default_port : to_number<std::uint16_t>(target.substr(colon + 1)).value_or(0);
    if (!port || !is_host_name(name)) co_return not_read();
    const auto found = co_await within(name_limit, link::resolve(name, port, link::NamedBy::person));
    if (!found) co_return fail(fmt::format("имя {} не нашлось за 4 секунды", target));
    if (!*found && found->error().code != platform::missing)
        co_return fail(fmt::format("не удалось проверить имя {} (ошибка DNS/NetBIOS)", target));
    if (!*found || (*found)->empty()) co_return fail(fmt::format("имя {} не найдено в сети (DNS/NetBIOS)", target));
    const auto v4 = std::ranges::find_if(**found, [](const Endpoint& each) { return each.address().is_v4(); });
    co_return reachable(v4 != (*found)->end() ? *v4 : (*found)->front());
}

}  // namespace qz::lan
