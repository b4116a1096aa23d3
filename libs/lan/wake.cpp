#include "lan/wake.h"

#include <boost/asio/ip/udp.hpp>
#include <filesystem>

#include "proto/pc_number.h"
#include "records/state_files.h"

namespace qz::wake {

constexpr auto no_network = "Пакет пробуждения не отправлен: этот ПК не в сети";

Bytes magic_packet(const Mac& mac) {
    Bytes packet(6, 0xFF);
    for (int i = 0; i < 16; ++i) append(packet, mac);
    return packet;
}

Result<> send_magic(Loop& loop, const Mac& mac) {
    using asio::ip::udp;
    boost::system::error_code error;
    udp::socket socket(loop);
    socket.open(udp::v4(), error);
    if (!error) socket.set_option(udp::socket::broadcast(true), error);
    if (error) return fail(no_network);
    bool sent = false;
    for (const auto& address : lan::broadcast_addresses()) {
        socket.send_to(asio::buffer(magic_packet(mac)), {address, 9}, 0, error);
        sent |= !error;
    }
    return sent ? Result<>() : fail(no_network);
}

std::optional<Mac> local_mac() {
    return card_of(platform::adapters().value_or(std::vector<platform::Adapter>()),
                   lan::address_towards(asio::ip::make_address("8.8.8.8")));
}

std::optional<Mac> card_of(const std::vector<platform::Adapter>& adapters, const std::optional<lan::Address>& address) {
    const auto rank = [&](const platform::Adapter& adapter) {
        const bool used = address && std::ranges::count(adapter.addresses, address->to_string());
        return std::pair(!lan::virtual_adapter(adapter.name), used);
    };
    const platform::Adapter* best = nullptr;
    for (const auto& adapter : adapters)
        if (adapter.hardware && (!best || rank(adapter) > rank(*best))) best = &adapter;
    return best ? best->hardware : std::nullopt;
}

Result<> remember(const platform::Path& state_dir, const std::string& number, const Mac& mac) {
    if (proto::digits9(number) != number) return fail("номер из девяти цифр");  // it names a file
    std::error_code ignored;
    std::filesystem::create_directories(state_dir / "wake", ignored);
    return secure_state::write(state_dir / "wake" / number, mac);
}

}  // namespace qz::wake
