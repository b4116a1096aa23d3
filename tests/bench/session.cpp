// How a session feels: the time from a change on a PC's screen to the specialist's picture of it, and what the two
// services spend on that, beside capturing, encoding and decoding the same pictures one after the other.
//
// Both PCs live in a network namespace, where a queue counts what goes between them and can make the road a slow one.
#include <fmt/format.h>
#include <sched.h>
#include <time.h>
#include <unistd.h>

#include <cmath>
#include <iostream>
#include <random>

#include "bench.h"
#include "display/capture.h"
#include "film.h"
#include "pixels/convert.h"
#include "support/road.h"
#include "video/encoder_inner.h"
#include "video/live_decoder.h"

namespace {
using namespace qz;

constexpr Size screen{1920, 1080};

double milliseconds(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

double processor_ms(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}
double processor_ms(std::uint32_t process) {
    clockid_t clock;
    return clock_getcpuclockid(pid_t(process), &clock) ? 0 : processor_ms(clock);
}
// Of a service with its helpers.
double service_ms(const test::Service& service) {
    double sum = processor_ms(service.process());
    for (const auto& process : platform::processes())
        if (process.parent == service.process()) sum += processor_ms(process.id);
    return sum;
}

// The value below which this part of them lies.
double quantile(std::vector<double> values, double part) {
    if (values.empty()) return NAN;
    const auto at = values.begin() + std::ptrdiff_t(double(values.size() - 1) * part);
    std::ranges::nth_element(values, at);
    return *at;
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
void slow_down(const std::string& rate) {
    command(fmt::format("tc qdisc add dev lo parent 1:2 tbf rate {} burst 32kb latency 200ms", rate));
}
std::uint64_t bytes_between_pcs() {
    FILE* output = popen("tc -s class show dev lo classid 1:2", "r");
    std::uint64_t bytes = 0;
    for (char line[256]; fgets(line, sizeof line, output);) std::sscanf(line, " Sent %lu bytes", &bytes);
    pclose(output);
    return bytes;
}

// Changes are numbered. Each ends with its number in black and white squares: a picture with that shows all of it.
constexpr int digits = 16, square = 40;

class Painter {
public:
    explicit Painter(const test::Service& pc) : program_(pc.visit()) {
        window_ = program_->window(0, 0, screen.width, screen.height, 0xf0f0f0, XCB_EVENT_MASK_KEY_PRESS);
        const auto font = xcb_generate_id(link());
        xcb_open_font(link(), font, 5, "fixed");
        ink_ = pen(0x202020, font);
        paper_ = pen(0xf0f0f0, font);
        for (int i = 0; i < reel; ++i) {
            pictures_.push_back(xcb_generate_id(link()));
            xcb_create_pixmap(link(), 24, pictures_.back(), window_, screen.width, screen.height);
            const Bytes pixels = bench::film(screen, i);
            for (std::uint32_t y = 0, rows = 40; y < screen.height; y += rows)
                xcb_put_image(link(), XCB_IMAGE_FORMAT_Z_PIXMAP, pictures_.back(), ink_, screen.width, rows, 0,
                              std::int16_t(y), 0, 24, screen.width * rows * 4, &pixels[y * screen.width * 4]);
        }
        program_->settle();
    }

    void letter(int number) {
        const char text = char('a' + number % 26);
        xcb_image_text_8(link(), 1, window_, ink_, std::int16_t(100 + number * 8 % 1600),
                         std::int16_t(200 + number * 8 / 1600 * 16), &text);
    }
    void scroll(int number) {
        constexpr int line = 16, top = 100;
        xcb_copy_area(link(), window_, window_, ink_, 0, top + line, 0, top, screen.width, screen.height - top - line);
        const xcb_rectangle_t last{0, std::int16_t(screen.height - line), std::uint16_t(screen.width), line};
        xcb_poly_fill_rectangle(link(), window_, paper_, 1, &last);
        std::string text;
        std::minstd_rand random(unsigned(number) + 1);
        while (text.size() < 240) text += random() % 6 ? char('a' + random() % 26) : ' ';
        xcb_image_text_8(link(), std::uint8_t(text.size()), window_, ink_, 20, std::int16_t(screen.height - 4),
                         text.data());
    }
    void film(int number) {
        // There and back, so that it never jumps.
        const int at = number % (2 * reel - 2);
        xcb_copy_area(link(), pictures_[at < reel ? at : 2 * reel - 2 - at], window_, ink_, 0, 0, 0, 0, screen.width,
                      screen.height);
    }
    void sign(int number) {
        for (const auto& [bit, colour] : {std::pair(0, ink_), std::pair(1, paper_)}) {
            std::vector<xcb_rectangle_t> squares;
            for (int i = 0; i < digits; ++i)
                if ((number >> i & 1) == bit) squares.push_back({std::int16_t(i * square), 0, square, square});
            xcb_poly_fill_rectangle(link(), window_, colour, std::uint32_t(squares.size()), squares.data());
        }
        program_->settle();
    }
    void wait_for_key() { free(xcb_wait_for_event(link())); }

private:
    static constexpr int reel = 16;
    xcb_connection_t* link() const { return *program_; }
    xcb_gcontext_t pen(std::uint32_t colour, xcb_font_t font) {
        const auto made = xcb_generate_id(link());
        const std::uint32_t values[] = {colour, 0xf0f0f0, font, 0};
        xcb_create_gc(link(), made, window_,
                      XCB_GC_FOREGROUND | XCB_GC_BACKGROUND | XCB_GC_FONT | XCB_GC_GRAPHICS_EXPOSURES, values);
        return made;
    }

    std::unique_ptr<test::Visitor> program_;
    xcb_window_t window_;
    xcb_gcontext_t ink_, paper_;
    std::vector<xcb_pixmap_t> pictures_;
};

int number_in(const event::Picture& picture) {
    int number = 0;
    for (int i = 0; i < digits; ++i) {
        const auto x = (i * square + square / 2) * picture.width / screen.width,
                   y = square / 2 * picture.height / screen.height;
        number |= ((*picture.pixels)[(std::size_t(y) * picture.width + x) * 4 + 1] > 128) << i;
    }
    return number;
}

// What the specialist's program saw, and when.
class Viewer {
public:
    struct Seen {
        Instant at;
        int number;
        std::uint32_t width;
    };
    void operator()(const ServiceEvent& event) {
        const auto* frame = std::get_if<event::Frame>(&event);
        if (!frame) return;
        const Instant now = Clock::now();
        std::lock_guard lock(mutex_);
        seen_.push_back({now, number_in(frame->picture), frame->picture.width});
    }
    std::vector<Seen> take() {
        std::lock_guard lock(mutex_);
        return std::exchange(seen_, {});
    }

private:
    std::mutex mutex_;
    std::vector<Seen> seen_;
};

struct Scene {
    const char* name;
    int changes, least_ms, most_ms;  // pauses between them
    void (Painter::*paint)(int number);
    bool typed = false;  // the program paints when the specialist's key arrives
};
constexpr Scene scenes[] = {
    {"small change", 12, 1100, 1300, nullptr},
    {"typing", 60, 90, 170, &Painter::letter, true},
    {"scrolling text", 300, 33, 33, &Painter::scroll},
    {"moving picture", 300, 33, 33, &Painter::film},
};

// Paints a scene at its pace; `done(number)` follows each change.
template <class Before, class Done>
void play(const Scene& scene, Painter& painter, int& number, Before before, Done done) {
    std::minstd_rand random(1);
    auto next = std::chrono::steady_clock::now();
    for (int i = 0; i < scene.changes; ++i) {
        next += std::chrono::microseconds(
            std::uniform_int_distribution(scene.least_ms * 1000, scene.most_ms * 1000)(random));
        std::this_thread::sleep_until(next);
        ++number;
        before();
        if (scene.paint) (painter.*scene.paint)(number);
        painter.sign(number);
        done(number);
    }
}

struct Measured {
    std::vector<double> delays;  // of each change
    double pictures = 0, seconds = 0, bytes = 0;
    double pc = 0, specialist = 0;  // ms of processor time
};

Measured measure(const Scene& scene, test::TwoServices& pcs, test::Window& admin, Painter& painter, Viewer& viewer,
                 int& number) {
    std::map<int, Instant> changes;
    viewer.take();
    const Instant start = Clock::now();
    const auto pc = service_ms(pcs.pc), specialist = service_ms(pcs.specialist);
    const auto bytes = bytes_between_pcs();
    play(
        scene, painter, number,
        [&] {
            if (!scene.typed) return;
            admin.send(command::Input{proto::input::Key{'A', true}});
            admin.send(command::Input{proto::input::Key{'A', false}});
            painter.wait_for_key();
        },
        [&](int number) { changes[number] = Clock::now(); });
    std::this_thread::sleep_for(500ms);
    const auto seen = viewer.take();
    Measured result{.pictures = double(seen.size()),
                    .seconds = milliseconds(elapsed(start)) / 1e3 - 0.5,
                    .bytes = double(bytes_between_pcs() - bytes),
                    .pc = service_ms(pcs.pc) - pc,
                    .specialist = service_ms(pcs.specialist) - specialist};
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
Bare bare(const Scene& scene, const test::Service& pc, Painter& painter, const picture::EncoderConfig& config,
          int& number) {
    const test::ScratchVariable display("DISPLAY", pc.display());
    const auto watch = platform::ScreenWatch::open({0, 0, int(screen.width), int(screen.height)}).value();
    auto encoder = picture::Oh264Encoder::open(config, picture::software_control(config.bitrate, 0, true)).value();
    picture::LiveDecoder decoder;
    Bytes yuv(screen.yuv_bytes()), unit;
    Bare result;
    play(
        scene, painter, number, [] {},
        [&](int) {
            const Instant start = Clock::now();
            const auto before = processor_ms(CLOCK_PROCESS_CPUTIME_ID);
            (void)watch->changes(0ms);
            const auto picture = watch->picture().value();
            pixels::bgra_to_i420(picture.bytes(), screen, yuv);
            const bool key = result.pictures == 0;
            encoder.encode_into(yuv, std::int64_t(milliseconds(start.time_since_epoch()) * 1e4), key, unit).value();
            const auto decoded =
                decoder.push_wanted(std::uint32_t(++result.pictures), screen, key, unit, {.bgra = true});
            if (!decoded || !*decoded) throw std::runtime_error("not decoded");
            result.times.push_back(milliseconds(elapsed(start)));
            result.processor += processor_ms(CLOCK_PROCESS_CPUTIME_ID) - before;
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

void run(const char* rate) {
    // The service gives pictures through shared memory only to programs that it knows by their files.
    const auto known = platform::own_image().parent_path() / "q-zandrel-admin-bench";
    if (platform::own_image() != known) {
        std::cout.flush();
        command(fmt::format("'{}' {}", known.string(), rate ? "slow-session" : "session"));
        return;
    }
    if (!enter_network()) return fmt::print("not measured: a network of its own needs all rights\n");
    if (rate) slow_down(rate);
    test::TwoServices pcs(test::Road::lan, int(screen.width), int(screen.height));
    pcs.admin->send(command::SetPicturesOff{true});
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", pcs.specialist.folder.path()),
        state("QZ_CLIENT_DIR", pcs.specialist.folder / "state");
    Viewer viewer;
    test::Window admin({.pipe = pipe_name(), .tcp = {}, .admin = true}, std::ref(viewer));
    admin.send(command::FrameRingOpen{true});
    pcs.set_password("open sesame");
    const auto session = pcs.dial().session;
    pcs.admin->send(command::Access{session, SecretText("open sesame")});

    Painter painter(pcs.pc);
    int number = 0;
    // Until the automatic quality has found what the road carries.
    const Scene warm_up{"", 30, 33, 33, &Painter::film};
    for (int i = 0; i < 12; ++i)
        play(
            warm_up, painter, number, [] {}, [](int) {});

    std::vector<Measured> measured;
    for (const auto& scene : scenes) measured.push_back(measure(scene, pcs, admin, painter, viewer, number));
    const auto config = encoder_of(pcs.pc);
    pcs.admin->send(command::Hangup{session});
    pcs.admin->wait<event::SessionClosed>();
    fmt::print("{} x {}, {} kbit/s, a picture every {} ms\n", config.size.width, config.size.height,
               config.bitrate / 1000, config.frame_ms);
    for (std::size_t i = 0; i < std::size(scenes); ++i) {
        const auto& [delays, pictures, seconds, bytes, pc, specialist] = measured[i];
        const auto alone = bare(scenes[i], pcs.pc, painter, {screen, config.bitrate, config.frame_ms}, number);
        fmt::print(
            "{:15} {:5.1f} ms, 95 % within {:5.1f}; the steps alone {:4.1f}, {:4.1f}; {:4.1f} pictures/s, {:.0f} kB/s\n"
            "{:15} processor time a picture: PC {:.1f} ms, specialist {:.1f}; the steps alone {:.1f}\n",
            scenes[i].name, quantile(delays, 0.5), quantile(delays, 0.95), quantile(alone.times, 0.5),
            quantile(alone.times, 0.95), pictures / seconds, bytes / seconds / 1e3, "", pc / pictures,
            specialist / pictures, alone.processor / alone.pictures);
    }
}

const bench::Measurement session("session", [] { run(nullptr); });
const bench::Measurement slow_session("slow-session", [] { run("20mbit"); });

}  // namespace
