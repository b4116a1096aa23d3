#include "desk/worker.h"

#include <algorithm>
#include <utility>

#include "desk/attendance.h"
#include "desk/effect.h"
#include "desk/encoding.h"
#include "desk/follower.h"
#include "desk/window_tracker.h"
#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "pixels/downscale.h"
#include "platform/places.h"
#include "screen/capture.h"
#include "screen/cursor.h"
#include "screen/hidden.h"
#include "screen/input.h"

namespace qz::desk {
namespace {

constexpr auto rest_turn = 50ms;     // how often a resting worker looks whether it is needed
constexpr auto turn = 10ms;          // the pointer is looked at this often,
constexpr auto still_turn = 30ms;    // and a little less once both have been still
constexpr auto still_after = 1s;     // for so long
constexpr auto effect_turn = 2ms;    // while input has just been applied
constexpr auto retry_after = 250ms;  // when the screen can't be captured
constexpr auto screens_every = 1s;   // whether monitors came or went

// For QZ_VIDIAG: what the thread did with its time, every 5 seconds.
struct Account {
    bool on = platform::variable("QZ_VIDIAG").has_value();
    Instant since = Clock::now();
    unsigned turns = 0, due = 0, refused = 0, empty = 0, frames = 0;
    Clock::duration waiting{}, input{}, pointer{}, work{};

    void count_turn() {
        ++turns;
        if (!on || elapsed(since) < 5s) return;
        auto ms = [](Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); };
        diag(
            "FEED iters={} due={} rmiss={} empty={} frames={} wait_ms={:.0f} step_ms={:.0f} cursor_ms={:.0f} "
            "work_ms={:.0f}",
            turns, due, refused, empty, frames, ms(waiting), ms(input), ms(pointer), ms(work));
        *this = {};
    }
};

// Says the same thing once, and then at every 100th time.
class Complaint {
public:
    void say(const std::string& text) {
        if (std::exchange(text_, text) != text) {
            count_ = 1;
            diag("помощник стола: кадр не снят: {}", text);
        } else if (++count_ % 100 == 0) {
            diag("помощник стола: кадр всё ещё не снимается ({}): {}", count_, text);
        }
    }

private:
    std::string text_;
    unsigned count_ = 0;
};

class Worker {
public:
    explicit Worker(FeedParts& parts) : parts_(parts) {}

    void run(const std::stop_token& stop) {
        std::stop_callback wake(stop, [this] { parts_.bell.ring(); });
        if (parts_.in_helper) platform::release_left_over();  // by a service that was killed
        while (!stop.stop_requested()) {
            account_.count_turn();
            bool serving = parts_.live && !parts_.helper_up;
            attendance_.update(serving, serving && parts_.block_input);
            if (!parts_.helper_up) look_for_screens();
            auto screen = serving ? prepare() : std::nullopt;
            if (!screen) {
                // Input that has come since somebody began to watch waits for the next turn.
                if (!parts_.helper_up && (serving || !parts_.live)) parts_.input.take();
                rest();
                parts_.bell.wait(rest_turn);
                continue;
            }
            if (!std::exchange(serving_, true)) begin();
            screen_ = *screen;
            if (!still())  // a window that moves changes the picture
                if (auto frame = window_.look(screen_)) parts_.put_window_frame(*frame);
            timed(account_.input, [&] { apply_input(); });
            timed(account_.pointer, [&] { tell_pointer(); });
            timed(account_.work, [&] { capture(); });
            timed(account_.waiting, [&] { wait(); });
        }
        rest();
    }

private:
    static void timed(Clock::duration& sum, auto work) {
        auto start = Clock::now();
        work();
        sum += elapsed(start);
    }

    bool still() const { return elapsed(moved_at_) >= still_after; }
    // Until there is something to do. What changes on the screen counts when a picture of it is of use.
    void wait() {
        const auto due = encoding_.wants_picture();
        const auto now = Clock::now();
        const Clock::duration most = effect_.expected() ? effect_turn : still() ? still_turn : turn;
        if (due && *due <= now && retry_at_ <= now)
            source_.wait(most, parts_.bell);
        else
            parts_.bell.wait(due && *due > now ? std::min(*due - now, most) : most);
    }

    void look_for_screens() {
        if (screens_seen_ && elapsed(*screens_seen_) < screens_every) return;
        screens_seen_ = Clock::now();
        if (!platform::monitors().empty() && parts_.screens.set_reported(screen::list())) parts_.wake();
    }

    // The area to capture; nothing while there is none.
    std::optional<platform::Rect> prepare() {
        auto area = follower_.prepare(parts_.logon_screen, parts_.screens.current().area);
        if (!area && !std::exchange(unavailable_, true))
            diag("помощник стола: входной стол недоступен (стол «{}», пользователь вошёл: {})", follower_.desktop(),
                 follower_.logged_on());
        if (area) unavailable_ = false;
        return area;
    }

    void begin() {
        platform::release_left_over();  // by a helper that was killed
        parts_.hidden = platform::is_guest_display();
        taken_for_ = {};
        parts_.wake();
    }

    // Lets go of everything, also of what the peers hold down.
    void rest() {
        if (!std::exchange(serving_, false)) return;
        if (auto events = held_.release(); !events.empty()) {
            input::apply(events, screen_);
            diag("помощник стола: отпущено клавиш и кнопок: {}", events.size());
        }
        if (auto frame = window_.forget()) parts_.put_window_frame(*frame);
        encoding_.rest();
        source_ = {};
        pointer_.start_over();
        held_back_.reset();
        first_picture_ = true;
    }

    void apply_input() {
        std::vector<proto::InputEvent> events;
        for (auto& entry : parts_.input.take()) {
            perf::record("inp.helper_queue", elapsed(entry.queued));
            held_.note(entry.event);
            events.push_back(entry.event);
        }
        if (events.empty() || parts_.hidden) return;  // nobody acts on what he can't see
        effect_.expect(events, screen_, source_.current());
        input::apply(events, screen_);
        input_at_ = Clock::now();
    }

    void tell_pointer() {
        if (follower_.take_switched() || parts_.key_frame.exchange(false)) {
            encoding_.request_key_frame();
            pointer_.start_over();
        }
        auto pieces = pointer_.packets(screen_);
        if (pieces.empty()) return;
        moved_at_ = Clock::now();
        parts_.put_cursor(std::move(pieces));
    }

    void capture() {
        bool quickly = effect_.expected();
        auto due = encoding_.wants_picture();
        if (!due) ++account_.refused;
        if (!due || Clock::now() < retry_at_ || (!quickly && Clock::now() < *due && !held_back_)) return;
        ++account_.due;

        auto start = Clock::now();
        auto shot = take_shot(std::chrono::duration_cast<std::chrono::milliseconds>(effect_.look_for()));
        if (!shot) {
            retry_at_ = start + retry_after;
            return complaint_.say(shot.error().text);
        }
        if (*shot) {
            moved_at_ = start;
            held_back_ = {std::move((*shot)->picture), start, elapsed(start)};
            if (quickly) {
                perf::record("inp.capture", elapsed(input_at_));
                held_back_->urgent = effect_.shown(source_.current(), (*shot)->changed);
                if (held_back_->urgent) perf::record("inp.reaction_capture", elapsed(input_at_));
            }
        }
        // What doesn't show the effect waits until that comes, or is not expected any more.
        if (!held_back_) {
            ++account_.empty;
            return encoding_.still();
        }
        if (effect_.expected() && !held_back_->urgent) return;
        if (std::exchange(first_picture_, false))
            diag("помощник стола: первый растр сеанса {}×{}: захват {} мс", held_back_->picture.width,
                 held_back_->picture.height, held_back_->took / 1ms);
        ++account_.frames;
        encoding_.give(std::move(*std::exchange(held_back_, std::nullopt)));
    }

    Result<std::optional<picture::Duplicator::Shot>> take_shot(std::chrono::milliseconds wait) {
        auto settings = parts_.settings();
        if (parts_.in_helper) settings.rich_picture = false;  // counts for its bit rate only
        auto largest = picture::largest_picture(settings);
        if (parts_.hidden)
            return explain(pixels::fitted({std::uint32_t(screen_.width), std::uint32_t(screen_.height)}, largest));
        auto shot = source_.capture_pick(screen_, largest, wait);
        // A still screen is taken again when the encoder wants it in another size.
        if (shot && !*shot && largest != taken_for_) shot = source_.again(screen_, largest);
        if (shot) taken_for_ = largest;
        return shot;
    }

    Result<std::optional<picture::Duplicator::Shot>> explain(Size size) {
        if (size == taken_for_) return std::nullopt;
        auto text = picture::explanation(size);
        if (!text) return fail(text.error());
        taken_for_ = size;
        return picture::Duplicator::Shot{std::move(*text), {}};
    }

    FeedParts& parts_;
    Follower follower_;
    Attendance attendance_;
    WindowTracker window_;
    cursor::Teller pointer_;
    input::Held held_;
    picture::Duplicator source_;
    Encoding encoding_{parts_};

    platform::Rect screen_;
    std::optional<Instant> screens_seen_;
    Effect effect_;
    Instant input_at_;
    Instant retry_at_;
    Instant moved_at_;  // anything on the screen
    std::optional<CapturedPicture> held_back_;
    Size taken_for_;
    bool serving_ = false, unavailable_ = false, first_picture_ = true;
    Complaint complaint_;
    Account account_;
};

}  // namespace

std::jthread start_worker(std::shared_ptr<FeedParts> parts) {
    return start_thread("qzandrel-desktop",
                        [parts = std::move(parts)](std::stop_token stop) { Worker(*parts).run(stop); });
}

}  // namespace qz::desk
