#include "desk/helper_bridge.h"

#include <openssl/crypto.h>

#include <algorithm>

#include "desk/bridge.h"
#include "diag/helpers.h"
#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "platform/random.h"

namespace qz::desk {
namespace {

using asio::ip::tcp;

constexpr auto pass_within = 20s;                      // for a new helper to call back
constexpr auto one_pass_within = 500ms;                // for a connection to show its pass
constexpr auto first_pause = 1s, longest_pause = 30s;  // between helpers that end early
constexpr auto worked = 1min;                          // a helper that lived so long is replaced at once
constexpr auto sender_busy = 5ms;                      // how often to ask for the last frame to be taken

}  // namespace

// Shared by the tasks, which may end a little later than the bridge.
struct HelperBridge::Link {
    Link(Loop& loop, std::shared_ptr<FeedParts> parts) : loop(loop), parts(std::move(parts)), news(loop, 1) {}

    Task<> keep() {
        std::string last_error;
        Clock::duration pause{};
        while (!closed) {
            auto start = Clock::now();
            auto helper = co_await new_helper();
            if (!helper && !closed && std::exchange(last_error, helper.error().text) != helper.error().text)
                diag("помощник стола: {}", last_error);
            if (helper && !closed) {
                last_error.clear();
                co_await serve(*helper);
            }
            if (elapsed(start) >= worked) pause = {};
            co_await within(pause, ended.pop());
            pause = std::clamp<Clock::duration>(pause * 2, first_pause, longest_pause);
        }
    }

    // Starts a helper and waits until it has shown its pass.
    Task<Result<BridgeLink>> new_helper() {
        boost::system::error_code error;
        tcp::acceptor door(loop);
        door.open(tcp::v4(), error);
        if (!error) door.bind({asio::ip::address_v4::loopback(), 0}, error);
        if (!error) door.listen(asio::socket_base::max_listen_connections, error);
        if (error) co_return fail(error.message());
        auto pass = platform::random_bytes<32>();
        if (!pass) co_return fail(pass.error());
        if (auto started = launch_helper(door.local_endpoint(), to_hex(*pass)); !started)
            co_return fail("не запущен: " + started.error().text);

        for (auto until = Clock::now() + pass_within; !closed && Clock::now() < until;) {
            auto accept = [](tcp::acceptor& door) -> Task<std::optional<tcp::socket>> {
                auto [error, socket] = co_await door.async_accept(as_value);
                co_return error ? std::nullopt : std::optional(std::move(socket));
            };
            auto socket = co_await within(one_pass_within, accept(door));
            if (!socket || !*socket) continue;
            BridgeLink link(std::move(**socket));
            auto first = co_await within(one_pass_within, link.read());
            auto* shown = first && *first ? std::get_if<bridge::Pass>(&**first) : nullptr;
            if (shown && CRYPTO_memcmp(shown->pass.data(), pass->data(), pass->size()) == 0) co_return std::move(link);
        }
        co_return fail("мост не принят (пропуск не предъявлен за 20 с)");
    }

    Task<> serve(BridgeLink& link) {
        using namespace asio::experimental::awaitable_operators;
        diag("помощник стола: мост установлен");
        parts->helper_up = true;
        co_await (take_results(link) || pass_wishes(link) || until_closed());
        parts->helper_up = false;
        if (auto frame = parts->window_frame(); frame.dragging) {
            frame.dragging = false;
            parts->put_window_frame(frame);
        }
        for (auto& answer : std::exchange(curtain_answers, {})) answer(false);
        if (!closed) diag("помощник стола: мост закрыт");
    }
    Task<> until_closed() { co_await ended.pop(); }

    Task<> take_results(BridgeLink& link) {
        while (auto message = co_await link.read()) {
            if (auto* video = std::get_if<bridge::VideoBlob>(&*message)) {
                // Nothing else is read meanwhile, so the helper notices that the network is slow.
                while (!give(video->blob)) co_await pause_for(sender_busy);
            } else {
                std::visit([this](const auto& result) { take(result); }, *message);
            }
        }
    }
    // False while the last frame was not taken.
    bool give(const std::shared_ptr<const Bytes>& frame) {
        auto place = parts->pictures.reserve();
        if (place && place->commit(frame)) parts->wake();
        return place.has_value();
    }
    void take(const bridge::Cursor& result) { parts->put_cursor(result.pieces); }
    void take(const bridge::Screens& result) {
        std::vector<screen::LiveScreen> screens;
        for (const auto& one : result.screens)
            screens.push_back({{one.x, one.y, one.width, one.height}, 0, one.primary});
        if (parts->screens.set_reported(std::move(screens))) news.push(true);
    }
    void take(const bridge::EncoderLoad& result) {
        parts->load_recent = result.recent_slow;
        parts->load_any = result.recent_slow || result.sticky_slow;
    }
    void take(const bridge::WindowFrame& frame) {
        parts->put_window_frame({0, frame.x, frame.y, frame.width, frame.height, frame.dragging});
    }
    void take(const bridge::Log& result) { write_log(result.line); }
    void take(const bridge::CurtainDone& result) {
        if (result.on != curtain) return;
        for (auto& answer : std::exchange(curtain_answers, {})) answer(result.done);
    }
    void take(const auto&) {}

    // Tells the helper what changed since it was told last; a new one everything.
    Task<> pass_wishes(BridgeLink& link) {
        std::vector<Bytes> told;  // by place in the list below
        do {
            auto settings = parts->settings();
            auto limits = settings.limits.value_or(picture::Limits{});
            auto area = parts->screens.reported() ? parts->screens.current().area : platform::Rect{};
            std::vector<Bridge> wishes{
                bridge::Capture{parts->logon_screen, parts->live, area.x, area.y, area.width, area.height},
                bridge::QualityMode{settings.mode},
                bridge::Limits{limits.bitrate, limits.frame_ms, limits.width, limits.height},
                bridge::Budget{settings.rich_picture, settings.bitrate_cap.value_or(0)},
                bridge::Chroma444{settings.chroma444},
                bridge::BlockInput{parts->block_input},
                bridge::Curtain{curtain},
            };
            told.resize(wishes.size());
            for (std::size_t i = 0; i < wishes.size(); ++i) {
                auto bytes = proto::pack(wishes[i]);
                if (std::exchange(told[i], bytes) != bytes && !co_await link.write(wishes[i])) co_return;
            }
            if (parts->key_frame.exchange(false)) {
                if (!co_await link.write(bridge::KeyFrame{})) co_return;
                diag("помощник стола: запрос полного кадра ушёл в мост");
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
    bool closed = false, curtain = false;
    std::vector<std::function<void(bool)>> curtain_answers;  // to the last wish
};

HelperBridge::HelperBridge(Loop& loop, std::shared_ptr<FeedParts> parts)
    : link_(std::make_shared<Link>(loop, std::move(parts))) {
    spawn(loop, "помощник стола", [](std::shared_ptr<Link> link) -> Task<> { co_await link->keep(); }(link_));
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
    link_->curtain = on;
    pass_on();
}

}  // namespace qz::desk
