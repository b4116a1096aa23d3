// What a specialist sees over the lines that people have: how late, how sharp, and whether it ever stands still.
//
//   qz-bench lines [line=NAME] [load=NAME] [seconds=20] [runs=1] [mode=0] [screen=1920x1080] [road=relay]
//   [file=to|from] [other=MBIT] [keep=FOLDER]
//
// A line is one of line_cases.h or "MBIT,DELAY_MS,QUEUE_MS,LOSS_PERCENT". Each run is a session of its own, with all
// loads one after the other; what is printed is the median of the runs, or the worst of them where it says "longest".
// With `file` the specialist sends a file to the PC meanwhile, or gets one; with `other` another one watches, over a
// line of that rate. In `keep` lie the PC's log and the last picture of each load.
#include <fmt/format.h>

#include "line_cases.h"
#include "specialist.h"

namespace {
using namespace qz;
using Case = bench::LineCase;
using bench::Desktop;
using bench::Specialist;

enum class Input { none, key, click };
struct Load {
    const char* name;
    void (Desktop::*paint)(int number);
    int least_ms, most_ms;      // pauses between the changes
    Input input = Input::none;  // the change answers it
};
constexpr Load loads[] = {
    {"clicks", &Desktop::tick_box, 400, 700, Input::click},
    {"typing", &Desktop::letter, 90, 170, Input::key},
    {"pages", &Desktop::page, 3000, 3000},
    {"scroll", &Desktop::scroll, 33, 33},
    {"film", &Desktop::film, 33, 33},
};

double seconds(Clock::duration time) { return std::chrono::duration<double>(time).count(); }

struct Figures {
    double frozen, delay, late, answer, likeness, readable, sharp, pictures, painted, back, kilobytes, dropped, after;
};

Figures play(const Load& load, Desktop& desktop, Specialist& specialist, test::Line& line, const Case& line_case,
             int& number, Clock::duration time) {
    struct Change {
        int number;
        Instant asked, at;
    };
    std::vector<Change> changes;
    std::minstd_rand random(1);
    specialist.take();
    const auto before = line.carried();
    const Instant start = Clock::now();
    auto next = start;
    const auto slow = line_case.meanwhile ? line_case.meanwhile : line_case.speed.mbit;
    while (elapsed(start) < time) {
        auto speed = line_case.speed;
        if (elapsed(start) > time / 3 && elapsed(start) < time * 2 / 3) speed.mbit = slow;
        line.change(speed);
        ++number;
        (desktop.*load.paint)(number);
        specialist.expect(number, desktop.part());
        next = std::max(
            next + std::chrono::milliseconds(std::uniform_int_distribution(load.least_ms, load.most_ms)(random)),
            Clock::now());
        std::this_thread::sleep_until(next);
        const Instant asked = Clock::now();
        if (load.input == Input::key)
            for (bool down : {true, false}) specialist.send(command::Input{proto::input::Key{'A', down}});
        if (load.input == Input::click)
            for (bool down : {true, false}) specialist.send(command::Input{Desktop::click(down)});
        if (load.input != Input::none) desktop.wait_for_input();
        desktop.show(number);
        changes.push_back({number, asked, Clock::now()});
    }
    const auto end = Clock::now();
    const auto whole = desktop.whole();
    std::this_thread::sleep_for(load.least_ms > 1000 ? 3s : 1s);
    const auto after = line.carried();
    const auto seen = specialist.take();

    std::vector<double> delays, answers, likeness, readable, sharp;
    int pictures = 0;
    double frozen = 0;
    auto shown = seen.begin();
    Instant last = start;
    for (std::size_t i = 0; i < changes.size(); ++i) {
        const auto& change = changes[i];
        const auto first = std::find_if(shown, seen.end(), [&](const auto& s) { return s.number >= change.number; });
        const bool fresh = first != shown || i == 0;
        const Instant came = first == seen.end() ? Clock::now() : first->at;
        delays.push_back(seconds(came - change.at) * 1000);
        answers.push_back(seconds(came - change.asked) * 1000);
        // Since the picture before, or since there was something new to see.
        if (fresh) frozen = std::max(frozen, seconds(came - std::max(last, change.at)));
        if (first == seen.end()) continue;
        shown = first;
        last = came;
        if (first->number != change.number) continue;
        ++pictures;
        likeness.push_back(first->likeness);
        const auto reaches = [&](double enough) {
            const auto at = std::find_if(
                first, seen.end(), [&](const auto& s) { return s.number != change.number || s.likeness >= enough; });
            return at == seen.end() || at->number != change.number ? 99 : seconds(at->at - change.at);
        };
        readable.push_back(reaches(30));
        sharp.push_back(reaches(40));
    }
    const auto last_picture = specialist.last();
    return {.frozen = frozen,
            .delay = bench::quantile(delays, 0.5),
            .late = bench::quantile(delays, 0.95),
            .answer = bench::quantile(answers, 0.95),
            .likeness = bench::quantile(likeness, 0.5),
            .readable = bench::quantile(readable, 0.5),
            .sharp = bench::quantile(sharp, 0.5),
            .pictures = pictures / seconds(end - start),
            .painted = double(changes.size()) / seconds(end - start),
            .back = double(after[1].bytes - before[1].bytes) / 1000 / seconds(end - start),
            .kilobytes = double(after[0].bytes - before[0].bytes) / 1000 / seconds(end - start),
            .dropped = double(after[0].dropped - before[0].dropped),
            .after = last_picture.pixels ? whole.likeness(last_picture) : 0};
}

// The median of what the runs say; the worst where that matters.
void print(const Load& load, const std::vector<Figures>& runs) {
    const auto median = [&](double Figures::* figure, double part = 0.5) {
        std::vector<double> values;
        for (const auto& run : runs) values.push_back(run.*figure);
        return bench::quantile(values, part);
    };
    const auto when = [](double time) { return time > 90 ? "never" : fmt::format("{:.2f} s", time); };
    fmt::print("{:8}{:7.2f} s{:9.0f}{:8.0f} ms{:8.0f} dB{:>9}{:>9}{:9.0f} dB{:7.1f} of {:4.1f}{:7.0f}{:8.0f}\n",
               load.name, median(&Figures::frozen, 1), median(&Figures::delay), median(&Figures::late),
               median(&Figures::likeness), when(median(&Figures::readable)), when(median(&Figures::sharp)),
               median(&Figures::after, 0), median(&Figures::pictures), median(&Figures::painted),
               median(&Figures::kilobytes), median(&Figures::dropped));
    if (load.input != Input::none)
        fmt::print("        from the specialist's hand to his eye 95 % within {:.0f} ms; {:.0f} kB a second from him\n",
                   median(&Figures::answer), median(&Figures::back));
    std::fflush(stdout);
}

// Another specialist, who only watches.
class Other {
public:
    Other(const test::Network& pc, double mbit)
        : line_(pc, network_, {mbit, 20ms, 150ms, 0}, 1), service_(&network_), specialist_(service_, "10.77.1.1") {}
    void tell() {
        double longest = 0;
        const auto seen = specialist_.take();
        for (std::size_t i = 1; i < seen.size(); ++i) longest = std::max(longest, seconds(seen[i].at - seen[i - 1].at));
        fmt::print("        the other one saw {} pictures of {} pixels a row, {:.2f} s apart at most\n", seen.size(),
                   specialist_.last().width, longest);
    }

private:
    const test::Network network_;
    test::Line line_;
    test::Service service_;
    Specialist specialist_;
};

void measure(const Case& line_case) {
    const auto chosen = bench::option("load");
    const auto time = std::chrono::seconds(std::stoi(bench::option("seconds").value_or("20")));
    const auto mode = std::uint8_t(std::stoi(bench::option("mode").value_or("0")));
    const auto keep = bench::option("keep");

    std::map<std::string, std::vector<Figures>> figures;
    for (int run = std::stoi(bench::option("runs").value_or("1")); run > 0; --run) {
        const std::array<test::Network, 2> networks;
        if (!networks[0].exists() || !networks[1].exists()) throw std::runtime_error("networks need all rights");
        test::Line line(networks[0], networks[1], line_case.speed);
        const auto road = bench::option("road") ? test::Road::relay : test::Road::lan;
        test::TwoServices pcs(road, int(bench::screen.width), int(bench::screen.height), networks.data());
        Desktop desktop(pcs.pc);
        pcs.admin->send(command::SetPicturesOff{true});
        pcs.set_password("open sesame");
        Specialist specialist(pcs.specialist, pcs.address());
        std::optional<Other> other;
        if (const auto mbit = bench::option("other")) other.emplace(networks[0], std::stod(*mbit));
        // What he types before the road is open goes nowhere.
        if (!test::soon([&] { return bool(specialist.last().pixels); })) throw std::runtime_error("no picture");
        std::this_thread::sleep_for(2s);
        if (mode) specialist.send(command::SetQualityMode{mode});  // the other PC takes it from whom it has let in
        if (const auto way = bench::option("file")) {
            const auto& sender = *way == "to" ? pcs.specialist : pcs.pc;
            test::write_text(sender.folder / "large", {});
            std::filesystem::resize_file(sender.folder / "large", 1ull << 30);
            (*way == "to" ? pcs.admin : pcs.person)->send(command::SendFile{sender.folder / "large"});
        }
        int number = 0;
        for (const auto& load : loads) {
            if (chosen && *chosen != load.name) continue;
            figures[load.name].push_back(play(load, desktop, specialist, line, line_case, number, time));
            if (other) other->tell();
            if (!keep) continue;
            std::filesystem::create_directories(*keep);
            const auto name = fmt::format("{}/{}-{}-{}", *keep, line_case.name, load.name, run);
            if (const auto last = specialist.last(); last.pixels) test::save_png(last, name + ".png");
            test::write_text(fmt::format("{}/{}-{}.log", *keep, line_case.name, run), pcs.pc.log());
        }
    }
    const auto& [mbit, delay, queue, loss, burst] = line_case.speed;
    fmt::print("{}: {} Mbit/s, round trip {} ms, queue {} ms, loss {} %, burst {} kB\n", line_case.name, mbit,
               2 * delay.count(), queue.count(), loss * 100, burst / 1000);
    fmt::print(
        "         longest   change to viewer    likeness of what changed        in the  pictures, of     kB packets\n"
        "          frozen   median    95 %      at once    30 dB    40 dB         end  changes a second  a second "
        "dropped\n");
    for (const auto& load : loads)
        if (figures.contains(load.name)) print(load, figures[load.name]);
}

void run() {
    if (const auto size = bench::option("screen"))
        if (std::sscanf(size->c_str(), "%ux%u", &bench::screen.width, &bench::screen.height) != 2)
            throw std::runtime_error("screen=WIDTHxHEIGHT");
    bench::for_chosen_lines(measure);
}

const bench::Measurement lines("lines", run);

}  // namespace
