// What a line carries of a forwarded port, or of a file, while the road becomes longer and shorter again.
//
//   qz-bench longer [line=NAME] [by=20,26,30,60] [way=du] [what=file] [road=relay] [seconds=5]
//
// Each figure is a second, as a share of what was carried before.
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

// Until the other end has enough.
void pass(tcp::socket& socket, bool gives) {
    Bytes part(1 << 16, 7);
    for (boost::system::error_code error; !error;)
        gives ? asio::write(socket, asio::buffer(part), error) : asio::read(socket, asio::buffer(part), error);
}

class ForwardedPort {
public:
    ForwardedPort(const std::array<test::Network, 2>& networks, bool from_pc)
        : server_(networks[0].run([&] { return tcp::acceptor(loop_, {tcp::v4(), port}); })),
          here_(networks[1].run([&] {
              tcp::socket socket(loop_);
              socket.connect({asio::ip::address_v4::loopback(), forwarded});
              return socket;
          })),
          there_(server_.accept()),
          ends_{std::jthread([this, from_pc] { pass(there_, from_pc); }),
                std::jthread([this, from_pc] { pass(here_, !from_pc); })} {}
    ~ForwardedPort() {
        for (auto* socket : {&here_, &there_}) {
            boost::system::error_code ignored;
            socket->shutdown(tcp::socket::shutdown_both, ignored);
        }
    }

private:
    Loop loop_;
    tcp::acceptor server_;
    tcp::socket here_, there_;
    std::array<std::jthread, 2> ends_;
};

void measure(const bench::LineCase& line_case) {
    const std::array<test::Network, 2> networks;
    if (!networks[0].exists() || !networks[1].exists()) throw std::runtime_error("networks need all rights");
    test::Line line(networks[0], networks[1], line_case.speed);
    test::TwoServices pcs(bench::option("road") ? test::Road::relay : test::Road::lan, 800, 600, networks.data());
    pcs.person->send(command::SetTunnelPolicy{1});
    pcs.connect();
    pcs.admin->send(command::TunnelOpen{forwarded, "127.0.0.1", port});
    std::this_thread::sleep_for(1s);

    const auto seconds = std::stoi(bench::option("seconds").value_or("5"));
    std::istringstream changes(bench::option("by").value_or("20,26,30,60"));
    for (std::string by; std::getline(changes, by, ',');)
        for (const char way : bench::option("way").value_or("du")) {
            const bool from_pc = way == 'd';
            auto& sender = from_pc ? *pcs.person : *pcs.admin;
            std::optional<ForwardedPort> tunnel;
            if (bench::option("what") == "file") {
                const auto path = (from_pc ? pcs.pc : pcs.specialist).folder / fmt::format("large {}{}", by, way);
                test::write_text(path, {});
                std::filesystem::resize_file(path, std::size_t(line_case.speed.mbit * 1e6 / 8 * (seconds + 6)));
                sender.send(command::SendFile{path});
            } else {
                tunnel.emplace(networks, from_pc);
            }
            const auto carried = [&] {
                const auto before = line.carried()[from_pc ? 0 : 1].bytes;
                std::this_thread::sleep_for(1s);
                return double(line.carried()[from_pc ? 0 : 1].bytes - before) * 8e-6;
            };
            for (int i = 0; i < 2; ++i) carried();
            const auto usual = (carried() + carried()) / 2;
            fmt::print("{:8}{} ms longer, {}  of {:5.1f} Mbit/s", line_case.name, by,
                       from_pc ? "from the PC" : "to the PC  ", usual);
            auto speed = line_case.speed;
            speed.delay += std::chrono::milliseconds(std::stoi(by) / 2);
            line.change(speed);
            for (int i = 0; i < seconds; ++i) fmt::print("{:4.0f} %", 100 * carried() / usual);
            line.change(line_case.speed);
            fmt::print("  shorter again");
            for (int i = 0; i < 2; ++i) fmt::print("{:4.0f} %", 100 * carried() / usual);
            fmt::print("\n");
            std::fflush(stdout);
            if (!tunnel) test::told(sender, "Файл ушёл");  // only one at a time
        }
}

const bench::Measurement longer("longer", [] { bench::for_chosen_lines(measure); });

}  // namespace
