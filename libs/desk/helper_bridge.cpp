#include "desk/helper_bridge.h"

#include <boost/asio/experimental/awaitable_operators.hpp>

#include <algorithm>

#include "base/beat.h"
#include "desk/bridge.h"
#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "helpers/launch.h"
#include "platform/sessions.h"
#include "screen/sound.h"

namespace qz::desk {
namespace {

constexpr auto pass_within = 20s;                                 // for a new helper to call back
constexpr auto first_pause = 1s, longest_pause = 30s;             // between helpers that end early
constexpr auto worked = 10s;                                      // a helper that lived so long is replaced at once
constexpr int longest_silence = 10;                               // in seconds, while somebody watches
constexpr std::size_t most_packets = 8;                           // of sound; what is older than 240 ms is dropped
constexpr Clock::duration look_every = 200ms, look_at_rest = 1s;  // whether somebody else is at the screen

// Who has the PC's own screen, and where: a helper works for one such place. Empty when this process has a screen
// itself.
std::string current_place() {
    const auto console = platform::own_session() ? std::nullopt : platform::console_session();
    if (!console) return {};
    const auto key = console->environment.find("XAUTHORITY");
    return fmt::format("{} {} {} {}", console->id, console->logon, console->display(),
                       key == console->environment.end() ? "" : key->second);
}

}  // namespace

// Shared by the tasks, which may end a little later than the bridge.
struct HelperBridge::Link {
    Link(Loop& loop, std::shared_ptr<FeedParts> parts) : loop(loop), parts(std::move(parts)), news(loop, 1) {}

    Task<> keep() {
        using namespace asio::experimental::awaitable_operators;
        std::string last_error;
        Clock::duration pause{};
        while (!closed) {
            auto start = Clock::now();
            place = current_place();
            auto helper = co_await new_helper();
            if (!helper && !closed && std::exchange(last_error, helper.error().text) != helper.error().text)
                diag("помощник стола: {}", last_error);
            if (helper && !closed) {
                last_error.clear();
                co_await serve(*helper);
            }
            process.reset();
            if (elapsed(start) >= worked) pause = {};
            co_await (pause_for(pause) || until_over());
            const bool moved = place != current_place();
            pause = moved ? Clock::duration() : std::clamp<Clock::duration>(pause * 2, first_pause, longest_pause);
        }
    }

    Task<Result<BridgeLink>> new_helper() {
        const auto start = [&](const auto& address, std::string_view pass) -> Result<const platform::Process*> {
            auto started = helpers::launch_desktop_helper(address, pass);
            if (!started) return fail("не запущен: " + started.error().text);
            return &process.emplace(std::move(*started));
        };
        auto link = co_await unless(until_over(), helpers::call_helper(loop, start, pass_within));
        if (!link) co_return fail("сеанс сменился раньше, чем помощник ответил");
        if (!*link) co_return fail(link->error());
        co_return BridgeLink(std::move(**link));
    }

    Task<> serve(BridgeLink& link) {
        using namespace asio::experimental::awaitable_operators;
        diag("помощник стола: мост установлен");
        parts->helper_up = true;
        parts->pictures.reset();  // no frame of this process may come between those of the helper
        set_facts({});
        frame_waits = false;
        curtain_told = !curtain;  // a new one shows none
        co_await (take_results(link) || pass_wishes(link) || until_over() || until_silent());
        parts->helper_up = false;
        set_facts({});
        parts->bell.ring();
        parts->pictures.reset();  // nor may the last one pass for the next desktop
        if (auto frame = parts->window_frame(); frame.dragging) {
            frame.dragging = false;
            parts->put_window_frame(frame);
        }
        for (auto& answer : std::exchange(curtain_answers, {})) answer(false);
        if (!closed) diag("помощник стола: мост закрыт");
    }
    // The feed has gone, or the helper's place has.
    Task<> until_over() {
        while (!closed && place == current_place())
            co_await within(parts->live || parts->sound.device ? look_every : till_beat(look_at_rest), ended.pop());
    }

    // Counted, so that a service that has slept itself still hears what was said meanwhile.
    Task<> until_silent() {
        for (silent = 0; silent < longest_silence; silent = parts->live ? silent + 1 : 0)
            co_await pause_for(till_beat(1s));
        diag("помощник стола: молчит {} с, его сменит другой", longest_silence);
        (void)process->kill();
    }

    Task<> take_results(BridgeLink& link) {
        while (auto message = co_await link.read()) {
            silent = 0;
            if (auto* video = std::get_if<bridge::VideoBlob>(&*message)) {
                parts->pictures.put(video->blob);
                parts->wake();
                frame_waits = true;
                news.push(true);
            } else {
                std::visit([this](const auto& result) { take(result); }, *message);
            }
        }
    }
    void take(const bridge::Cursor& result) { parts->put_cursor(result.pieces); }
    void take(const bridge::Screens& result) {
        std::vector<screen::LiveScreen> screens;
        for (const auto& one : result.screens)
            screens.push_back({{one.x, one.y, one.width, one.height}, 0, one.primary});
        if (parts->screens.set_reported(std::move(screens))) news.push(true);
    }
    void take(const DesktopFacts& facts) { set_facts(facts); }
    void set_facts(const DesktopFacts& facts) {
        parts->change_facts([&](auto& known) { known = facts; });
    }
    void take(const bridge::WindowFrame& frame) {
        parts->put_window_frame({0, frame.x, frame.y, frame.width, frame.height, frame.dragging});
    }
    void take(const bridge::Log& result) { write_log(result.line); }
    void take(const bridge::CurtainDone& result) {
        if (result.on != curtain) return;
        if (!result.done) curtain = false;  // the next wish tries again
        for (auto& answer : std::exchange(curtain_answers, {})) answer(result.done);
    }
    void take(const bridge::Sound& result) {
        auto& [device, packets, error] = parts->sound;
        if (!device || result.packet.size() != sound::packet_size) return;
        if (packets.size() == most_packets) packets.pop_front();
        packets.push_back(result.packet);
    }
    void take(const bridge::NoSound& result) {
        if (parts->sound.device) parts->sound.error = result.why;
    }
    void take(const auto&) {}

    // Tells the helper what changed since it was told last; a new one everything.
    Task<> pass_wishes(BridgeLink& link) {
        std::vector<Bytes> told;  // by place in the list below
        do {
            auto settings = parts->settings();
            auto limits = settings.limits.value_or(picture::Limits{});
            auto area = parts->screens.current().area;
            std::vector<Bridge> wishes{
                bridge::Capture{parts->logon_screen, parts->live, area.x, area.y, area.width, area.height},
                bridge::Quality{settings.mode, settings.bitrate_cap, settings.rich_picture, settings.chroma444,
                                settings.tall, settings.picture_ms},
                bridge::Limits{limits.bitrate, limits.frame_ms, limits.width, limits.height},
                bridge::Controlled{parts->controlled},
                bridge::BlockInput{parts->block_input},
                bridge::Listen{parts->sound.device},
            };
            told.resize(wishes.size());
            for (std::size_t i = 0; i < wishes.size(); ++i) {
                auto bytes = proto::pack(wishes[i]);
                if (std::exchange(told[i], bytes) != bytes && !co_await link.write(wishes[i])) co_return;
            }
            if (!std::exchange(curtain_told, true) && !co_await link.write(bridge::Curtain{curtain})) co_return;
            if (parts->key_frame.exchange(false)) {
                if (!co_await link.write(bridge::KeyFrame{parts->newcomer.exchange(false)})) co_return;
                diag("помощник стола: запрос полного кадра ушёл в мост");
            }
            if (frame_waits && !parts->pictures.waits()) {
                frame_waits = false;
                if (!co_await link.write(bridge::FrameTaken{})) co_return;
            }
            bridge::Inputs input;
            for (auto& entry : parts->input.take()) {
                perf::record("inp.service_queue", elapsed(entry.queued));
                input.events.push_back(entry.event);
            }
            if (!input.events.empty() && !co_await link.write(input)) co_return;
        } while (co_await news.pop());
    }

    Loop& loop;
    std::shared_ptr<FeedParts> parts;
    Inbox<bool> news, ended{loop, 1};
    bool closed = false;
    std::string place;                                       // of the helper
    std::optional<platform::Child> process;                  // the helper
    int silent = 0;                                          // for so many seconds
    bool curtain = false, curtain_told = true;               // wanted; the helper knows
    bool frame_waits = false;                                // from the helper, for the sender
    std::vector<std::function<void(bool)>> curtain_answers;  // to the last wish
};

HelperBridge::HelperBridge(Loop& loop, std::shared_ptr<FeedParts> parts)
    : link_(std::make_shared<Link>(loop, std::move(parts))) {
    spawn(loop, "помощник стола", persist("помощник стола", [link = link_] { return link->keep(); }));
}

HelperBridge::~HelperBridge() {
    link_->closed = true;
    link_->ended.close();
}

void HelperBridge::pass_on() { link_->news.push(true); }

void HelperBridge::set_curtain(bool on, std::function<void(bool done)> answer) {
    if (!link_->parts->helper_up) {
        link_->curtain = false;
        return answer(!on);
    }
    if (link_->curtain == on && link_->curtain_answers.empty()) return answer(true);
    if (link_->curtain != on)
        for (auto& outdated : std::exchange(link_->curtain_answers, {})) outdated(false);
    link_->curtain_answers.push_back(std::move(answer));
    if (std::exchange(link_->curtain, on) != on) link_->curtain_told = false;
    pass_on();
}

}  // namespace qz::desk
