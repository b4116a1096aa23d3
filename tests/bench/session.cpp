// How a session feels: the time from a change on a PC's screen to the specialist's picture of it, and what the two
// services spend on that, beside capturing, encoding and decoding the same pictures one after the other.
//
//   qz-bench session [scene=typing]
//
// Both PCs live in a network namespace, where a queue counts what goes between them.
#include <fmt/format.h>
#include <sched.h>
#include <time.h>
#include <unistd.h>

#include "bench.h"
#include "display/capture.h"
#include "pixels/convert.h"
#include "specialist.h"
#include "support/decoder.h"
#include "video/encoder_inner.h"

namespace {
using namespace qz;
using bench::Desktop;
using bench::processor_ms;
using bench::screen;
using bench::Specialist;

double milliseconds(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

double process_ms(std::uint32_t process) {
    clockid_t clock;
    return clock_getcpuclockid(pid_t(process), &clock) ? 0 : processor_ms(clock);
}
// Of a service with its helpers.
double service_ms(const test::Service& service) {
    double sum = process_ms(service.process());
    for (const auto& process : platform::processes())
        if (process.parent == service.process()) sum += process_ms(process.id);
    return sum;
}

void command(const std::string& line) {
    if (std::system(line.c_str())) throw std::runtime_error("failed: " + line);
}

// All datagrams pass a class of their own: they are what the PCs tell each other.
bool enter_network() {
    if (unshare(CLONE_NEWNET)) return false;
    command("ip link set lo up");
    command("tc qdisc add dev lo root handle 1: htb default 1 r2q 100000");
    command("tc class add dev lo parent 1: classid 1:1 htb rate 100gbit");
    command("tc class add dev lo parent 1: classid 1:2 htb rate 100gbit");
    command("tc filter add dev lo parent 1: protocol ip u32 match ip protocol 17 0xff flowid 1:2");
    return true;
}
std::uint64_t bytes_between_pcs() {
    FILE* output = popen("tc -s class show dev lo classid 1:2", "r");
    std::uint64_t bytes = 0;
    for (char line[256]; fgets(line, sizeof line, output);) std::sscanf(line, " Sent %lu bytes", &bytes);
    pclose(output);
    return bytes;
}

struct Scene {
    const char* name;
    int changes, least_ms, most_ms;  // pauses between them
    void (Desktop::*paint)(int number);
    bool typed = false;  // the program paints when the specialist's key arrives
};
constexpr Scene scenes[] = {
    {"small change", 12, 1100, 1300, &Desktop::tick_box},
    {"typing", 60, 90, 170, &Desktop::letter, true},
    {"scrolling text", 300, 33, 33, &Desktop::scroll},
    {"moving picture", 300, 33, 33, &Desktop::film},
};

// Paints a scene at its pace; `done(number)` follows each change.
template <class Before, class Done>
void play(const Scene& scene, Desktop& desktop, int& number, Before before, Done done) {
    std::minstd_rand random(1);
    auto next = std::chrono::steady_clock::now();
    for (int i = 0; i < scene.changes; ++i) {
        next += std::chrono::microseconds(
            std::uniform_int_distribution(scene.least_ms * 1000, scene.most_ms * 1000)(random));
        std::this_thread::sleep_until(next);
        ++number;
        before();
        (desktop.*scene.paint)(number);
        desktop.show(number);
        done(number);
    }
}

struct Measured {
    std::vector<double> delays;  // of each change
    double pictures = 0, seconds = 0, bytes = 0;
    double pc = 0, specialist = 0;  // ms of processor time
};

Measured measure(const Scene& scene, test::TwoServices& pcs, Specialist& specialist, Desktop& desktop, int& number) {
    std::map<int, Instant> changes;
    specialist.take();
    const Instant start = Clock::now();
    const auto pc = service_ms(pcs.pc), other = service_ms(pcs.specialist);
    const auto bytes = bytes_between_pcs();
    play(
        scene, desktop, number,
        [&] {
            if (!scene.typed) return;
            specialist.send(command::Input{proto::input::Key{'A', true}});
            specialist.send(command::Input{proto::input::Key{'A', false}});
            desktop.wait_for_input();
        },
        [&](int number) { changes[number] = Clock::now(); });
    std::this_thread::sleep_for(500ms);
    const auto seen = specialist.take();
    Measured result{.pictures = double(seen.size()),
                    .seconds = milliseconds(elapsed(start)) / 1e3 - 0.5,
                    .bytes = double(bytes_between_pcs() - bytes),
                    .pc = service_ms(pcs.pc) - pc,
                    .specialist = service_ms(pcs.specialist) - other};
    for (const auto& [change, at] : changes) {
        const auto shown = std::ranges::find_if(seen, [&](const auto& picture) { return picture.number >= change; });
        result.delays.push_back(shown == seen.end() ? 1e4 : milliseconds(shown->at - at));
    }
    return result;
}

// The same pictures through the same three steps, and nothing between them.
struct Bare {
    std::vector<double> times;
    double processor = 0;
    int pictures = 0;
};
Bare bare(const Scene& scene, const test::Service& pc, Desktop& desktop, const picture::EncoderConfig& config,
          int& number) {
    const test::ScratchVariable display("DISPLAY", pc.display());
    const auto watch = platform::ScreenWatch::open({0, 0, int(screen.width), int(screen.height)}).value();
    auto encoder = picture::Oh264Encoder::open(config).value();
    test::Decoder decoder;
    Bytes yuv(screen.yuv_bytes()), unit;
    Bare result;
    play(
        scene, desktop, number, [] {},
        [&](int) {
            const Instant start = Clock::now();
            const auto before = processor_ms();
            (void)watch->changes(0ms);
            const auto picture = watch->picture().value();
            pixels::bgra_to_i420(picture.bytes(), screen, yuv);
            const bool key = result.pictures == 0;
            encoder
                .encode_into(yuv, std::int64_t(milliseconds(start.time_since_epoch()) * 1e4),
                             key ? picture::Key::now : picture::Key::no, unit)
                .value();
            const auto decoded = decoder.decode(std::uint32_t(++result.pictures), screen, key, unit, {.bgra = true});
            if (!decoded || !*decoded) throw std::runtime_error("not decoded");
            result.times.push_back(milliseconds(elapsed(start)));
            result.processor += processor_ms() - before;
        });
    return result;
}

// What the PC's encoder was opened with last, by its log. Its rates may have changed since.
picture::EncoderConfig encoder_of(const test::Service& pc) {
    const auto log = pc.log();
    const auto at = log.rfind("OpenH264 (");
    unsigned width = 0, height = 0, bitrate = 0, interval = 0;
    if (at == log.npos ||
        std::sscanf(&log[at], "OpenH264 (%u×%u, %u бит/с, %u", &width, &height, &bitrate, &interval) != 4)
        throw std::runtime_error("no encoder in the log");
    return {{width, height}, bitrate, interval};
}

void run() {
    if (!enter_network()) return fmt::print("not measured: a network of its own needs all rights\n");
    test::TwoServices pcs(test::Road::lan, int(screen.width), int(screen.height));
    Desktop desktop(pcs.pc);
    pcs.admin->send(command::SetPicturesOff{true});
    pcs.set_password("open sesame");
    Specialist specialist(pcs.specialist, pcs.address());
    int number = 0;
    // Until the automatic quality has found what the road carries.
    const Scene warm_up{"", 30, 33, 33, &Desktop::film};
    for (int i = 0; i < 12; ++i) play(warm_up, desktop, number, [] {}, [](int) {});

    std::vector<Scene> chosen;
    for (const auto& scene : scenes)
        if (bench::option("scene").value_or(scene.name) == scene.name) chosen.push_back(scene);
    std::vector<Measured> measured;
    for (const auto& scene : chosen) measured.push_back(measure(scene, pcs, specialist, desktop, number));
    const auto config = encoder_of(pcs.pc);
    pcs.admin->send(command::Hangup{specialist.session});
    pcs.admin->wait<event::SessionClosed>();
    fmt::print("{} x {}, {} kbit/s, a picture every {} ms\n", config.size.width, config.size.height,
               config.bitrate / 1000, config.frame_ms);
    for (std::size_t i = 0; i < chosen.size(); ++i) {
        const auto& [delays, pictures, seconds, bytes, pc, specialist] = measured[i];
        const auto alone = bare(chosen[i], pcs.pc, desktop, {screen, config.bitrate, config.frame_ms}, number);
        fmt::print(
            "{:15} {:5.1f} ms, 95 % within {:5.1f}; the steps alone {:4.1f}, {:4.1f}; {:4.1f} pictures/s, {:.0f} kB/s\n"
            "{:15} processor time a picture: PC {:.1f} ms, specialist {:.1f}; the steps alone {:.1f}\n",
            chosen[i].name, bench::quantile(delays, 0.5), bench::quantile(delays, 0.95),
            bench::quantile(alone.times, 0.5), bench::quantile(alone.times, 0.95), pictures / seconds,
            bytes / seconds / 1e3, "", pc / pictures, specialist / pictures, alone.processor / alone.pictures);
    }
}

const bench::Measurement session("session", run);

}  // namespace
