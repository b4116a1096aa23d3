// How long a specialist waits for the first picture of a session, from the password on.
//
//   qz-bench first [runs=10] [screen=1920x1080]
#include <fmt/format.h>

#include "bench.h"
#include "specialist.h"

namespace {
using namespace qz;

const bench::Measurement first("first", [] {
    if (const auto size = bench::option("screen"))
        if (std::sscanf(size->c_str(), "%ux%u", &bench::screen.width, &bench::screen.height) != 2)
            throw std::runtime_error("screen=WIDTHxHEIGHT");
    test::TwoServices pcs(test::Road::lan, int(bench::screen.width), int(bench::screen.height));
    bench::Desktop desktop(pcs.pc);
    desktop.page(1);
    desktop.show(1);
    pcs.admin->send(command::SetPicturesOff{true});
    pcs.set_password("open sesame");
    std::vector<double> waits;
    for (int run = std::stoi(bench::option("runs").value_or("10")); run > 0; --run) {
        bench::Specialist specialist(pcs.specialist, pcs.address());
        const Instant start = Clock::now();
        while (!specialist.last().pixels && elapsed(start) < 10s) std::this_thread::sleep_for(200us);
        waits.push_back(std::chrono::duration<double, std::milli>(elapsed(start)).count());
        pcs.admin->send(command::Hangup{specialist.session});
        pcs.admin->wait<event::SessionClosed>();
    }
    fmt::print("{}x{}: first picture after {:.0f} ms, the fastest {:.0f}, 90 % within {:.0f}\n", bench::screen.width,
               bench::screen.height, bench::quantile(waits, 0.5), bench::quantile(waits, 0),
               bench::quantile(waits, 0.9));
});

}  // namespace
