// How long a forwarded port takes over the lines that people have, beside a plain connection over the same line.
//
//   qz-bench tunnels [line=NAME] [runs=3] [road=relay] [seconds=4]
//
// The load is what the line itself carries in these seconds.
#include <fmt/format.h>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "line_cases.h"
#include "support/road.h"

namespace {
using namespace qz;
using asio::ip::tcp;

constexpr std::uint16_t port = 9000, forwarded = 9001;

// Gives or takes so many bytes, as the first byte of each connection wants it.
void serve(const std::stop_token& stop, std::size_t size) {
    Loop loop;
    tcp::acceptor server(loop, {tcp::v4(), port});
    while (true) {
        tcp::socket socket = server.accept();
        if (stop.stop_requested()) return;
        boost::system::error_code gone;
        Bytes load(size, 7);
        char way = 0;
        asio::read(socket, asio::buffer(&way, 1), gone);
        if (way == 'd') asio::write(socket, asio::buffer(load), gone);
        if (way == 'u' && asio::read(socket, asio::buffer(load), gone) == size)
            asio::write(socket, asio::buffer(&way, 1), gone);
    }
}

double take(const char* address, std::uint16_t to, char way, std::size_t size) {
    Loop loop;
    tcp::socket socket(loop);
    Bytes load(size, 7);
    const auto start = Clock::now();
    boost::system::error_code error;
    socket.connect({asio::ip::make_address_v4(address), to}, error);
    asio::write(socket, asio::buffer(&way, 1), error);
    if (way == 'u') asio::write(socket, asio::buffer(load), error);
    asio::read(socket, asio::buffer(load.data(), way == 'u' ? 1 : size), error);
    return error ? 999 : std::chrono::duration<double>(elapsed(start)).count();
}

void measure(const bench::LineCase& line_case) {
    const std::array<test::Network, 2> networks;
    if (!networks[0].exists() || !networks[1].exists()) throw std::runtime_error("networks need all rights");
    test::Line line(networks[0], networks[1], line_case.speed);
    test::TwoServices pcs(bench::option("road") ? test::Road::relay : test::Road::lan, 800, 600, networks.data());
    pcs.person->send(command::SetTunnelPolicy{1});
    pcs.connect();
    pcs.admin->send(command::TunnelOpen{forwarded, "127.0.0.1", port});
    const auto seconds = std::stod(bench::option("seconds").value_or("4"));
    const auto size = std::size_t(line_case.speed.mbit * 1e6 / 8 * seconds);
    std::jthread server = networks[0].run([&] { return std::jthread(serve, size); });
    std::this_thread::sleep_for(2s);

    fmt::print("{:8}", line_case.name);
    for (const char way : {'d', 'u'}) {
        std::vector<double> plain, tunnel;
        for (int run = std::stoi(bench::option("runs").value_or("3")); run > 0; --run)
            networks[1].run([&] {
                plain.push_back(take("10.77.0.1", port, way, size));
                tunnel.push_back(take("127.0.0.1", forwarded, way, size));
            });
        const auto a = bench::quantile(plain, 0.5), b = bench::quantile(tunnel, 0.5);
        fmt::print("{} {:6.1f} Mbit/s, plain {:6.1f}: {:5.2f} times slower", way == 'd' ? "  from the PC" : ";  to it",
                   double(size) * 8e-6 / b, double(size) * 8e-6 / a, b / a);
    }
    fmt::print("\n");
    std::fflush(stdout);
    server.request_stop();
    networks[1].run([&] { take("10.77.0.1", port, 'x', 1); });
}

const bench::Measurement tunnels("tunnels", [] { bench::for_chosen_lines(measure); });

}  // namespace
