// How fast files, copies and forwarded ports are over the lines that people have, beside a plain connection over the
// same line.
//
//   qz-bench transfers [line=NAME] [what=file] [runs=3] [road=relay] [seconds=4]
//
// The load is what the line itself carries in these seconds. Each stands between two runs of the plain connection.
#include <fmt/format.h>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "line_cases.h"
#include "support/picture.h"
#include "support/road.h"

namespace {
using namespace qz;
using asio::ip::tcp;
using platform::Path;

constexpr std::uint16_t port = 9000, forwarded = 9001;
constexpr Clock::duration limit = 60s;

void give(tcp::socket& socket, std::size_t size) {
    const Bytes part(1 << 16, 7);
    for (std::size_t sent = 0; sent < size;)
        sent += asio::write(socket, asio::buffer(part, std::min(part.size(), size - sent)));
}
void take(tcp::socket& socket, std::size_t size) {
    Bytes part(1 << 16);
    for (std::size_t got = 0; got < size;)
        got += asio::read(socket, asio::buffer(part, std::min(part.size(), size - got)));
}

// Gives or takes so many bytes, as the first byte of each connection wants it.
void serve(const std::stop_token& stop, std::size_t size) {
    Loop loop;
    tcp::acceptor server(loop, {tcp::v4(), port});
    while (true) {
        tcp::socket socket = server.accept();
        if (stop.stop_requested()) return;
        char way = 0;
        asio::read(socket, asio::buffer(&way, 1));
        if (way == 'd') give(socket, size);
        if (way == 'u') take(socket, size), give(socket, 1);
    }
}

void pass(const char* address, std::uint16_t to, char way, std::size_t size) {
    Loop loop;
    tcp::socket socket(loop);
    socket.connect({asio::ip::make_address_v4(address), to});
    asio::write(socket, asio::buffer(&way, 1));
    if (way == 'd') take(socket, size);
    if (way == 'u') give(socket, size), take(socket, 1);
}

// One PC and the person who sends from it, or gets something there.
struct End {
    const test::Service& pc;
    test::Window& window;
    std::unique_ptr<platform::Clipboard> clipboard = pc.clipboard();
};

void send(const End& from, const Path& path) {
    from.window.send(command::SendFile{path});
    const auto sent = "Файл ушёл: " + path.filename().string();
    if (!from.window.wait([&](const ServiceEvent& event) { return test::text_of(event) == sent; }, limit))
        throw std::runtime_error("not sent");
}

void copy(const End& from, const End& to, const platform::ClipboardContent& content) {
    const auto before = to.clipboard->change();
    from.clipboard->write(content, from.clipboard->change(), [] { return true; });
    const auto came = [&] {
        return to.clipboard->change() != before &&
               (content.files.empty() ? to.clipboard->png(1 << 30).has_value()
                                      : to.clipboard->files(1 << 20).value_or(std::vector<Path>()).size() == 1);
    };
    if (!test::soon(came, limit)) throw std::runtime_error("not pasted");
}

// Of noise, which nothing makes smaller.
Bytes screenshot(std::uint32_t seed, std::size_t size) {
    const std::uint32_t width = 1000, height = std::uint32_t(size / width / 4);
    std::mt19937 random(seed);
    Bytes bmp{'B', 'M'};
    for (const auto field :
         {54u + width * height * 4, 0u, 54u, 40u, width, height, 1u | 32 << 16, 0u, 0u, 0u, 0u, 0u, 0u})
        append_le(bmp, field);
    for (std::uint32_t i = 0; i < width * height; ++i) append_le(bmp, std::uint32_t(random()) | 0xff000000);
    return bmp;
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
    std::this_thread::sleep_for(2s);  // what lies on the clipboard when the session begins stays there

    const End pc{pcs.pc, *pcs.person}, specialist{pcs.specialist, *pcs.admin};
    const auto only = bench::option("what");
    std::uint32_t number = 0;
    for (const char way : {'d', 'u'}) {
        const auto& [from, to] = way == 'd' ? std::tie(pc, specialist) : std::tie(specialist, pc);
        fmt::print("{:8}{}", line_case.name, way == 'd' ? "from the PC" : "to the PC  ");
        std::vector<double> speeds;
        const auto compare = [&](const char* name, std::size_t bytes, const std::function<void(const Path&)>& work) {
            if (only && *only != name) return;
            std::vector<double> ratios;
            for (int run = std::stoi(bench::option("runs").value_or("3")); run > 0; --run) {
                const auto speed = [](std::size_t bytes, const std::function<void()>& work) {
                    const auto start = Clock::now();
                    work();
                    return double(bytes) * 8e-6 / std::chrono::duration<double>(elapsed(start)).count();
                };
                const auto plain = [&] {
                    speeds.push_back(
                        speed(size, [&] { networks[1].run([&] { pass("10.77.0.1", port, way, size); }); }));
                    return speeds.back();
                };
                const auto path = from.pc.folder / fmt::format("{} {}", name, ++number);
                if (std::string_view(name) == "folder")
                    for (int i = 0; i < 10; ++i)
                        test::write_text(path / std::to_string(i), std::string(bytes / 10, 'x'));
                else
                    test::write_text(path, std::string(bytes, 'x'));
                const auto before = plain(), ours = speed(bytes, [&] { work(path); }), after = plain();
                ratios.push_back(2 * ours / (before + after));
                std::filesystem::remove_all(path);
            }
            fmt::print("  {} {:3.0f} %", name, 100 * bench::quantile(ratios, 0.5));
            std::fflush(stdout);
        };
        compare("file", size, [&](const Path& path) { send(from, path); });
        compare("folder", size, [&](const Path& path) { send(from, path); });
        compare("copied", size, [&](const Path& path) { copy(from, to, {.files = {path}}); });
        const auto picture = std::min<std::size_t>(size, 8'000'000);
        compare("picture", picture, [&](const Path&) { copy(from, to, {.bmp = screenshot(number, picture)}); });
        compare("tunnel", size,
                [&](const Path&) { networks[1].run([&] { pass("127.0.0.1", forwarded, way, size); }); });
        fmt::print("  of {:.1f} Mbit/s\n", bench::quantile(speeds, 0.5));
    }
    if (const auto keep = bench::option("keep")) test::write_text(*keep, pcs.pc.log());
    server.request_stop();
    networks[1].run([&] { pass("10.77.0.1", port, 'x', 0); });
}

const bench::Measurement transfers("transfers", [] { bench::for_chosen_lines(measure); });

}  // namespace
