#include "desk/feed.h"

#include <algorithm>

#include "desk/feed_parts.h"
#include "desk/helper_bridge.h"
#include "desk/worker.h"
#include "diag/log.h"
#include "platform/places.h"
#include "proto/cursor.h"
#include "screen/input.h"
#include "screen/overlay.h"

namespace qz {
namespace {

// Calls the host on the loop, once for all that happened since it was called last, and no more once `call` is gone.
std::function<void()> waker(Loop& loop, std::weak_ptr<std::function<void()>> call) {
    return [&loop, call, asked = std::make_shared<std::atomic<bool>>(false)] {
        if (asked->exchange(true)) return;
        asio::post(loop, [asked, call] {
            *asked = false;
            if (auto wake = call.lock()) (*wake)();
        });
    };
}

std::string name_of(const DesktopFeed::Choice& choice) {
    return (choice.screen ? fmt::format("монитора {}", *choice.screen) : "выбранного экрана") +
           (choice.slow ? " для медленных каналов" : "");
}

}  // namespace

void FeedParts::put_cursor(std::vector<Bytes> pieces) {
    {
        std::lock_guard guard(lock_);
        if (pieces.size() != 1 || !proto::is_place(pieces.front())) cursor_.clear();
        if (!cursor_.empty() && proto::is_place(cursor_.back())) cursor_.pop_back();
        std::ranges::move(pieces, std::back_inserter(cursor_));
    }
    wake();
}

DesktopFeed::DesktopFeed(Loop& loop, std::function<void()> wake)
    : loop_(loop),
      wake_(std::make_shared<std::function<void()>>(std::move(wake))),
      parts_(std::make_shared<FeedParts>(waker(loop, wake_), screen::list(), std::nullopt)),
      helper_(start_helper()) {}

DesktopFeed::DesktopFeed(DesktopFeed& main, const Choice& choice)
    : loop_(main.loop_),
      wake_(main.wake_),
      // A service learns of the screens from its first helper, and this feed has none yet.
      parts_(std::make_shared<FeedParts>(main.parts_->wake, main.parts_->screens.all(), choice.screen)),
      choice_(choice),
      helper_(start_helper()) {
    show_logon_screen(main.parts_->logon_screen);
}

std::unique_ptr<desk::HelperBridge> DesktopFeed::start_helper() const {
    if (platform::variable("QZ_DESKTOP_BRIDGE") != "1") return nullptr;
    return std::make_unique<desk::HelperBridge>(loop_, parts_);
}
void DesktopFeed::tell_helper() {
    if (helper_) helper_->pass_on();
}

DesktopFeed::~DesktopFeed() = default;

std::shared_ptr<const Bytes> DesktopFeed::take_picture() {
    auto picture = parts_->pictures.take();
    if (picture) {
        parts_->bell.ring();
        tell_helper();
    }
    return picture.value_or(nullptr);
}
std::vector<Bytes> DesktopFeed::take_cursor() { return parts_->take_cursor(); }
std::vector<proto::MonitorCard> DesktopFeed::screens() const { return parts_->screens.cards(); }
bool DesktopFeed::take_screens_changed() { return parts_->screens.take_changed(); }
DesktopFeed::WindowFrame DesktopFeed::window_frame() const { return parts_->window_frame(); }
bool DesktopFeed::overloaded() const { return parts_->facts().overloaded; }
bool DesktopFeed::hidden() const { return parts_->facts().hidden; }
bool DesktopFeed::local_input_blocked() const { return parts_->facts().input_blocked; }
bool DesktopFeed::local_input_unblockable() const { return parts_->facts().input_unblockable; }
bool DesktopFeed::dismissed() const {
    return parts_->facts().dismissed ||
           std::ranges::any_of(satellites_, [](const auto& satellite) { return satellite->dismissed(); });
}
bool DesktopFeed::local_input_taken_back() const { return parts_->facts().input_taken_back; }

bool DesktopFeed::live() const { return parts_->live; }
void DesktopFeed::set_live(bool on) {
    if (on) {
        if (!local_.joinable()) local_ = desk::start_worker(parts_);
        parts_->live = true;
        parts_->bell.ring();
        return tell_helper();
    }
    parts_->live = false;
    parts_->pictures.reset();
    parts_->take_cursor();
    parts_->screens.forget_pick();
    request_key_frame();
}

void DesktopFeed::request_key_frame(bool newcomer) {
    if (newcomer) parts_->newcomer = true;
    parts_->key_frame = true;
    parts_->bell.ring();
    tell_helper();
}

void DesktopFeed::push_input(const proto::InputEvent& event) {
    if (!parts_->helper_up && !local_.joinable()) return input::apply({&event, 1}, parts_->screens.current().area);
    parts_->push_input(event);
    tell_helper();
}

bool DesktopFeed::pick_screen(std::uint8_t index) {
    auto before = parts_->screens.current().index;
    bool picked = parts_->screens.pick(index);
    auto now = parts_->screens.current();
    diag("выбор экрана {}: {}, область {}×{} в ({}, {})", index, picked ? "принят" : "нет такого экрана",
         now.area.width, now.area.height, now.area.x, now.area.y);
    if (picked && now.index != before) request_key_frame();  // and the helper learns of it
    return picked;
}

std::uint8_t DesktopFeed::screen() const { return parts_->screens.current().index; }

void DesktopFeed::wish(std::atomic<bool>& part, bool on) {
    if (part.exchange(on) == on) return;
    if (!local_.joinable()) local_ = desk::start_worker(parts_);
    parts_->bell.ring();
    tell_helper();
}
void DesktopFeed::set_controlled(bool on) { wish(parts_->controlled, on); }
void DesktopFeed::block_local_input(bool on) { wish(parts_->block_input, on); }
void DesktopFeed::show_logon_screen(bool allowed) {
    parts_->logon_screen = allowed;
    tell_helper();
    for (auto& satellite : satellites_) satellite->show_logon_screen(allowed);
}
picture::Settings DesktopFeed::settings() const { return parts_->settings(); }
void DesktopFeed::apply(const picture::Settings& settings) {
    parts_->apply(settings);
    tell_helper();
}

void DesktopFeed::listen(std::optional<std::string> device) {
    if (device == parts_->sound.device) return;
    parts_->sound = {.device = std::move(device)};  // nobody must hear what was meant for those before
    tell_helper();
}
std::optional<Bytes> DesktopFeed::take_sound() {
    auto& packets = parts_->sound.packets;
    if (packets.empty()) return {};
    auto packet = std::move(packets.front());
    packets.pop_front();
    return packet;
}
std::optional<std::string> DesktopFeed::take_sound_error() { return std::exchange(parts_->sound.error, std::nullopt); }

void DesktopFeed::set_curtain(bool on, std::function<void(bool ok)> done) {
    if (helper_) return helper_->set_curtain(on, std::move(done));  // only the person's session has the screen
    overlay::send(overlay::Curtain{on, [&loop = loop_, done = std::move(done), host = std::weak_ptr(wake_)](bool ok) {
                                       asio::post(loop, [done, ok, host] {
                                           if (host.lock()) done(ok);
                                       });
                                   }});
}

DesktopFeed& DesktopFeed::satellite_for(const Choice& choice) {
    if (auto& feed = feed_of(choice); feed.choice_ == choice) return feed;
    satellites_.push_back(std::unique_ptr<DesktopFeed>(new DesktopFeed(*this, choice)));
    diag("сателлит {}: создан", name_of(choice));
    return *satellites_.back();
}

DesktopFeed& DesktopFeed::feed_of(const Choice& choice) {
    const auto found = std::ranges::find(satellites_, choice, [](const auto& satellite) { return satellite->choice_; });
    return found == satellites_.end() ? *this : **found;
}

DesktopFeed& DesktopFeed::hands_of(const Choice& choice) {
    auto &own = feed_of(choice), &shared = feed_of({.screen = choice.screen});
    return shared.live() && shared.screen() == own.screen() ? shared : own;
}

std::vector<DesktopFeed*> DesktopFeed::satellites() {
    std::vector<DesktopFeed*> all;
    for (auto& satellite : satellites_) all.push_back(satellite.get());
    return all;
}

void DesktopFeed::keep_satellites(std::span<const Choice> chosen) {
    std::erase_if(satellites_, [&](const auto& satellite) {
        const bool unused = std::ranges::find(chosen, satellite->choice_) == chosen.end();
        if (unused) diag("сателлит {}: снят", name_of(satellite->choice_));
        return unused;
    });
}

}  // namespace qz
