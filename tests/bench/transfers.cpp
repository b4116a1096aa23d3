// How long a copied picture and a file take over the lines that people have, beside what the line itself needs.
//
//   qz-bench transfers [line=NAME] [runs=3] [road=relay] [size=MB]
#include <fmt/format.h>

#include "line_cases.h"
#include "support/picture.h"
#include "support/road.h"

namespace {
using namespace qz;

double seconds(Clock::duration time) { return std::chrono::duration<double>(time).count(); }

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
    pcs.connect();
    std::this_thread::sleep_for(1s);  // what lies there when the session begins stays there
    const auto there = pcs.pc.clipboard(), here = pcs.specialist.clipboard();
    const std::size_t size = std::stoul(bench::option("size").value_or("8")) * 1'000'000;
    const auto needs = [&](double bytes) {
        return bytes * 8 / line_case.speed.mbit / 1e6 + seconds(2 * line_case.speed.delay);
    };
    std::vector<double> images, files;
    for (int run = std::stoi(bench::option("runs").value_or("3")); run > 0; --run) {
        there->write({.bmp = screenshot(run, size)}, there->change(), [] { return true; });
        auto start = Clock::now();
        const auto before = here->change();
        const bool came = test::soon([&] { return here->change() != before && here->png(1 << 30); }, 30s);
        images.push_back(came ? seconds(elapsed(start)) : 99);
        std::this_thread::sleep_for(1s);

        const auto name = fmt::format("file {}", run);
        const auto file = pcs.specialist.folder / name;
        test::write_text(file, std::string(size, char(run)));
        start = Clock::now();
        pcs.admin->send(command::SendFile{file});
        const auto sent = pcs.admin->wait(
            [&](const ServiceEvent& event) { return test::text_of(event) == "Файл ушёл: " + name; }, 60s);
        files.push_back(sent ? seconds(elapsed(start)) : 99);
    }
    fmt::print("{:8} picture {:6.2f} s, the line needs {:6.2f} s; file {:6.2f} s, the line needs {:6.2f} s\n",
               line_case.name, bench::quantile(images, 0.5), needs(double(size)), bench::quantile(files, 0.5),
               needs(double(size)));
    if (const auto keep = bench::option("keep")) test::write_text(*keep, pcs.pc.log());
    std::fflush(stdout);
}

const bench::Measurement transfers("transfers", [] { bench::for_chosen_lines(measure); });

}  // namespace
