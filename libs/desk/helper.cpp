#include "desk/helper.h"

#include <boost/asio/connect.hpp>
#include <charconv>
#include <mutex>
#include <thread>

#include "base/text.h"
#include "desk/bridge.h"
#include "desk/worker.h"
#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "platform/places.h"
#include "screen/overlay.h"

namespace qz::desk {
namespace {

using asio::ip::tcp;

constexpr int connect_attempts = 20;
constexpr auto connect_pause = 100ms;
constexpr std::size_t most_lines = 64;  // of the log, waiting to be sent
constexpr auto load_every = 1s;

// Pairs of hexadecimal digits; what is none or missing is 0.
ByteArray<32> pass_of_environment() {
    auto text = platform::variable("QZ_DESK_TOKEN").value_or("");
    auto digits = trim(text);
    ByteArray<32> pass{};
    for (std::size_t i = 0; i < pass.size() && 2 * i + 2 <= digits.size(); ++i)
        std::from_chars(&digits[2 * i], &digits[2 * i] + 2, pass[i], 16);
    return pass;
}

std::optional<tcp::socket> connect(Loop& loop, const std::string& address) {
    auto colon = address.rfind(':');
    auto port = to_number<std::uint16_t>(
        std::string_view(address).substr(std::min(colon, address.size()) + (colon != address.npos)));
    boost::system::error_code error;
    auto host = asio::ip::make_address(address.substr(0, colon), error);
    for (int attempt = 0; !error && port && attempt < connect_attempts; ++attempt) {
        tcp::socket socket(loop);
        socket.connect({host, *port}, error);
        if (!error) return socket;
        error = {};
        std::this_thread::sleep_for(connect_pause);
    }
    return {};
}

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
    Helper(Loop& loop, tcp::socket socket)
        : outbox_(std::make_shared<Outbox>(Inbox<bool>(loop, 1))),
          link_(std::move(socket)),
          parts_(
              std::make_shared<FeedParts>([news = outbox_->news] { news.push(true); }, screen::list(), std::nullopt)) {
        parts_->in_helper = true;
    }

    Task<> run() {
        using namespace asio::experimental::awaitable_operators;
        if (!co_await link_.write(bridge::Pass{pass_of_environment()})) {
            diag("помощник стола: пропуск моста не ушёл");
            co_return;
        }
        diag("помощник стола: мост принят");
        diag("помощник стола: замер стадий {}", perf::on() ? "включён" : "выключен");
        forward_log(
            [outbox = outbox_](std::string_view line) { outbox->send(bridge::Log{std::string(line)}, most_lines); });
        auto worker = start_worker(parts_);
        co_await (take_wishes() || give_results());
        forward_log({});
    }

private:
    Task<> take_wishes() {
        while (auto message = co_await link_.read()) std::visit([this](const auto& wish) { take(wish); }, *message);
    }
    void take(const bridge::Capture& wish) {
        parts_->logon_screen = wish.logon_screen;
        parts_->live = wish.live;
        parts_->screens.pick({wish.x, wish.y, wish.width, wish.height});
    }
    void take(const bridge::KeyFrame&) { parts_->key_frame = true; }
    void take(const bridge::Inputs& wish) {
        for (const auto& event : wish.events) parts_->input.push(event);
    }
    void take(const bridge::QualityMode& wish) {
        change([&](auto& settings) { settings.mode = wish.mode; });
    }
    void take(const bridge::Limits& wish) {
        change([&](auto& settings) {
            settings.limits = {std::uint32_t(wish.frame_ms), wish.width, wish.height, wish.bitrate};
        });
    }
    void take(const bridge::Budget& wish) {
        change([&](auto& settings) {
            settings.rich_picture = wish.rich_picture;
            settings.bitrate_cap = wish.bits_per_second ? std::optional(wish.bits_per_second) : std::nullopt;
        });
    }
    void take(const bridge::Chroma444& wish) {
        change([&](auto& settings) { settings.chroma444 = wish.on; });
    }
    void take(const bridge::BlockInput& wish) { parts_->block_input = wish.on; }
    void take(const bridge::Curtain& wish) {
        blank::send(blank::Curtain{
            wish.on, [outbox = outbox_, on = wish.on](bool done) { outbox->send(bridge::CurtainDone{on, done}); }});
    }
    void take(const auto&) {}

    void change(auto edit) {
        auto settings = parts_->settings();
        edit(settings);
        parts_->apply(settings);
    }

    Task<> give_results() {
        std::uint64_t window_told = 0;
        Instant load_told;
        do {
            for (auto& message : outbox_->take())
                if (!co_await link_.write(message)) co_return;
            if (parts_->screens.take_changed() && !co_await link_.write(all_screens())) co_return;
            if (auto pieces = parts_->take_cursor(); !pieces.empty())
                if (!co_await link_.write(bridge::Cursor{std::move(pieces)})) co_return;
            if (auto frame = parts_->window_frame(); std::exchange(window_told, frame.change) != frame.change)
                if (!co_await link_.write(
                        bridge::WindowFrame{frame.x, frame.y, frame.width, frame.height, frame.dragging}))
                    co_return;
            if (auto picture = parts_->pictures.take()) {
                if (!co_await link_.write(bridge::VideoBlob{*picture})) co_return;
                if (elapsed(load_told) < load_every) continue;
                load_told = Clock::now();
                if (!co_await link_.write(bridge::EncoderLoad{parts_->load_recent, parts_->load_any})) co_return;
            }
        } while (co_await outbox_->news.pop());
    }
    bridge::Screens all_screens() const {
        bridge::Screens message;
        for (const auto& screen : parts_->screens.all())
            message.screens.push_back(
                {screen.area.x, screen.area.y, screen.area.width, screen.area.height, screen.primary});
        return message;
    }

    std::shared_ptr<Outbox> outbox_;
    BridgeLink link_;
    std::shared_ptr<FeedParts> parts_;
};

}  // namespace

void helper_main(const std::string& address) {
    Loop loop;
    auto socket = connect(loop, address);
    if (!socket) return diag("помощник стола: мост службы недоступен");
    Helper helper(loop, std::move(*socket));
    spawn(loop, "помощник стола", helper.run());
    loop.run();
}

}  // namespace qz::desk
