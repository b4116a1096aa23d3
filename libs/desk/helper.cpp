#include "desk/helper.h"

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <mutex>

#include "desk/bridge.h"
#include "desk/worker.h"
#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "screen/overlay.h"
#include "screen/sound.h"

namespace qz::desk {
namespace {

constexpr std::size_t most_lines = 64;  // of the log, waiting to be sent
constexpr auto life_every = 1s;

// What any thread wants to tell the service.
struct Outbox {
    Inbox<bool> news;
    std::mutex lock;
    std::vector<Bridge> messages;

    // Dropped when `most` wait already.
    void send(Bridge message, std::size_t most = -1) {
        {
            std::lock_guard guard(lock);
            if (messages.size() >= most) return;
            messages.push_back(std::move(message));
        }
        news.push(true);
    }
    std::vector<Bridge> take() {
        std::lock_guard guard(lock);
        return std::exchange(messages, {});
    }
};

class Helper {
public:
    Helper(Loop& loop, helpers::HelperLink link)
        : outbox_(std::make_shared<Outbox>(Inbox<bool>(loop, 1))),
          watched_(loop, 1),
          link_(std::move(link)),
          parts_(
              std::make_shared<FeedParts>([news = outbox_->news] { news.push(true); }, screen::list(), std::nullopt)) {
        parts_->in_helper = true;
    }

    Task<> run() {
        using namespace asio::experimental::awaitable_operators;
        diag("помощник стола: мост принят");
        diag("помощник стола: замер стадий {}", perf::on() ? "включён" : "выключен");
        forward_log(
            [outbox = outbox_](std::string_view line) { outbox->send(bridge::Log{std::string(line)}, most_lines); });
        auto worker = start_worker(parts_);
        co_await (take_wishes() || give_results() || show_life());
        forward_log({});
    }

private:
    Task<> take_wishes() {
        while (auto message = co_await link_.read()) std::visit([this](const auto& wish) { take(wish); }, *message);
    }
    void take(const bridge::Capture& wish) {
        parts_->logon_screen = wish.logon_screen;
        parts_->live = wish.live;
        if (wish.live) watched_.push(true);
        parts_->screens.pick({wish.x, wish.y, wish.width, wish.height});
        parts_->bell.ring();
    }
    void take(const bridge::KeyFrame& wish) {
        if (wish.newcomer) parts_->newcomer = true;
        parts_->key_frame = true;
        parts_->bell.ring();
    }
    void take(const bridge::Inputs& wish) {
        for (const auto& event : wish.events) parts_->push_input(event);
    }
    void take(const bridge::Quality& wish) {
        parts_->apply({.mode = wish.mode,
                       .limits = parts_->settings().limits,
                       .bitrate_cap = wish.bitrate_cap,
                       .rich_picture = wish.rich_picture,
                       .chroma444 = wish.chroma444,
                       .tall = wish.tall,
                       .picture_ms = wish.picture_ms});
    }
    void take(const bridge::Limits& wish) {
        auto settings = parts_->settings();
        settings.limits = {std::uint32_t(wish.frame_ms), wish.width, wish.height, wish.bitrate};
        parts_->apply(settings);
    }
    void take(const bridge::Controlled& wish) {
        parts_->controlled = wish.on;
        parts_->bell.ring();
    }
    void take(const bridge::BlockInput& wish) {
        parts_->block_input = wish.on;
        parts_->bell.ring();
    }
    void take(const bridge::Curtain& wish) {
        overlay::send(overlay::Curtain{wish.on, [outbox = outbox_, on = wish.on](bool done) {
                                           outbox->send(bridge::CurtainDone{on, done});
                                       }});
    }
    void take(const bridge::Listen& wish) { ear_.listen(wish.device); }
    void take(const bridge::FrameTaken&) {
        on_its_way_.reset();
        parts_->bell.ring();
    }
    void take(const auto&) {}

    Task<> give_results() {
        std::uint64_t window_told = 0;
        do {
            for (auto& message : outbox_->take())
                if (!co_await link_.write(message)) co_return;
            if (const auto facts = parts_->facts(); std::exchange(facts_told_, facts) != facts)
                if (!co_await link_.write(facts)) co_return;
            if (parts_->screens.take_changed() && !co_await link_.write(all_screens())) co_return;
            if (auto pieces = parts_->take_cursor(); !pieces.empty())
                if (!co_await link_.write(bridge::Cursor{std::move(pieces)})) co_return;
            if (auto frame = parts_->window_frame(); std::exchange(window_told, frame.change) != frame.change)
                if (!co_await link_.write(
                        bridge::WindowFrame{frame.x, frame.y, frame.width, frame.height, frame.dragging}))
                    co_return;
            if (auto frame = parts_->pictures.take_alone()) {
                on_its_way_.emplace(std::move(frame->second));
                if (!co_await link_.write(bridge::VideoBlob{frame->first})) co_return;
            }
        } while (co_await outbox_->news.pop());
    }
    // The service replaces a helper that says nothing while somebody watches.
    Task<> show_life() {
        while (co_await watched_.pop())
            for (; parts_->live; co_await pause_for(life_every)) {
                facts_told_.reset();
                outbox_->news.push(true);
            }
    }
    bridge::Screens all_screens() const {
        bridge::Screens message;
        for (const auto& screen : parts_->screens.all())
            message.screens.push_back(
                {screen.area.x, screen.area.y, screen.area.width, screen.area.height, screen.primary});
        return message;
    }

    std::shared_ptr<Outbox> outbox_;
    Inbox<bool> watched_;  // somebody watches now
    BridgeLink link_;
    std::shared_ptr<FeedParts> parts_;
    std::optional<DesktopFacts> facts_told_;
    sound::Ear ear_{[outbox = outbox_](Bytes packet) { outbox->send(bridge::Sound{std::move(packet)}); },
                    [outbox = outbox_](std::string error) { outbox->send(bridge::NoSound{std::move(error)}); }};
    // Held until the service has passed the last frame on: so none is made that would only wait.
    std::optional<FrameAdmission<std::shared_ptr<const Bytes>>::Reservation> on_its_way_;
};

}  // namespace

void helper_main(const std::string& address) {
    Loop loop;
    auto link = helpers::call_back(loop, address);
    if (!link) return diag("помощник стола: мост службы недоступен");
    Helper helper(loop, std::move(*link));
    spawn(loop, "помощник стола", helper.run());
    loop.run();
}

}  // namespace qz::desk
