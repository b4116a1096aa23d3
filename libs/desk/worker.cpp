#include "desk/worker.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "desk/attendance.h"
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

constexpr auto look_again = 50ms;    // at the person's own keyboard
constexpr auto turn = 10ms;          // the pointer is looked at this often,
constexpr auto still_turn = 30ms;    // and a little less once it has been still
constexpr auto still_after = 1s;     // for so long
constexpr auto retry_after = 250ms;  // when the screen can't be captured
constexpr auto dark_after = 1s;      // without a display; the next one is often there sooner
constexpr auto screens_every = 1s;   // whether monitors came or went

// For so long after input, whatever changes is sent at once, not when the next picture is due.
Clock::duration effect_time() {
    static const auto time = [] {
        if (platform::variable("QZ_INPUT_PROBE") == "0") return 0ms;
        const auto wanted = to_number<unsigned>(platform::variable("QZ_INPUT_PROBE_WINDOW_MS").value_or(""));
        return std::chrono::milliseconds(std::min(wanted.value_or(40), 200u));
    }();
    return time;
}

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
            if (parts_.helper_up) {  // it does all this
                rest();
                attendance_.update({});
                parts_.bell.wait();
                continue;
            }
            const bool live = parts_.live;
            // Also while the specialist watches another feed.
            Attendance::Wishes wishes{.controlled = parts_.controlled, .block_input = parts_.block_input};
            if (!live || has_come_up()) {
                rest();  // as long as the desktop still knows of the visit
                attendance_.update(wishes);
            }
            wishes.live = live;
            attendance_.update(wishes);
            tell_attendance();
            look_for_screens();
            if (!live || attendance_.dismissed()) {
                // Input that has come since somebody began to watch waits for the next turn.
                if (!parts_.live) parts_.input.take();
                rest();
                parts_.bell.wait(attendance_.hears_keys() ? look_again : Clock::duration::max());
                continue;
            }
            screen_ = prepare();
            if (!std::exchange(serving_, true)) begin();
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

    void tell_attendance() {
        parts_.change_facts([this](auto& facts) {
            facts.input_blocked = attendance_.blocks_input();
            facts.input_unblockable = !attendance_.can_block_input();
            facts.input_taken_back = attendance_.taken_back();
            facts.dismissed = attendance_.dismissed();
        });
    }

    // A desktop that gave no picture while it was starting: all begins anew there.
    bool has_come_up() const { return serving_ && hidden_ && !platform::gives_no_picture(); }

    bool still() const { return elapsed(moved_at_) >= still_after; }
    // A slow viewer would only get it later, behind those before.
    bool awaits_effect() const { return elapsed(input_at_) < effect_time() && !parts_.settings().picture_ms; }
    // Until there is something to do. What changes on the screen counts when a picture of it is of use.
    void wait() {
        const auto due = encoding_.wants_picture();
        const auto now = Clock::now();
        const Clock::duration most = elapsed(pointer_moved_at_) < still_after ? turn : still_turn;
        if (due && (*due <= now || awaits_effect()) && retry_at_ <= now)
            source_.wait(most, parts_.bell);
        else
            parts_.bell.wait(due && *due > now ? std::min(*due - now, most) : most);
    }

    void look_for_screens() {
        if (screens_seen_ && elapsed(*screens_seen_) < screens_every) return;
        screens_seen_ = Clock::now();
        if (!platform::monitors().empty() && parts_.screens.set_reported(screen::list())) parts_.wake();
    }

    // The area to capture.
    platform::Rect prepare() {
        const auto screen = parts_.screens.current().area;
        const auto area = follower_.prepare(parts_.logon_screen, screen);
        if (const bool barred = !area; std::exchange(barred_, barred) != barred) {
            rest();
            diag("помощник стола: экран входа {}", area ? "показывается" : "не показывается: нет пароля доступа");
        }
        return area.value_or(screen);
    }

    void begin() {
        platform::release_left_over();  // by a helper that was killed
        hidden_ = platform::gives_no_picture();
        parts_.change_facts([this](auto& facts) { facts.hidden = hidden_; });
        shown_instead_.reset();
        seen_at_ = Clock::now();
    }

    // Lets go of everything, also of what the peers hold down.
    void rest() {
        if (!std::exchange(serving_, false)) return;
        if (auto events = held_.release(); !events.empty()) {
            input::apply(events, screen_);
            diag("помощник стола: отпущено клавиш и кнопок: {}", events.size());
        }
        platform::rest_hand();
        if (auto frame = window_.forget()) parts_.put_window_frame(*frame);
        encoding_.rest();
        source_ = {};
        pointer_.rest();
        first_picture_ = true;
    }

    void apply_input() {
        std::vector<proto::InputEvent> events;
        for (auto& entry : parts_.input.take()) {
            perf::record("inp.helper_queue", elapsed(entry.queued));
            held_.note(entry.event);
            events.push_back(entry.event);
        }
        if (events.empty() || hidden_ || barred_) return;  // nobody acts on what he can't see
        input::apply(events, screen_);
        // Moves alone come in streams, and a changed picture is soon due.
        const auto moves = [](auto& event) { return std::holds_alternative<proto::input::PointerMove>(event); };
        if (!std::ranges::all_of(events, moves)) input_at_ = Clock::now();
    }

    void tell_pointer() {
        if (follower_.take_switched() || parts_.key_frame.exchange(false)) {
            encoding_.request_key_frame(parts_.newcomer.exchange(false));
            pointer_.start_over();
        }
        auto pieces = pointer_.packets(screen_);
        if (pieces.empty()) return;
        pointer_moved_at_ = moved_at_ = Clock::now();
        parts_.put_cursor(std::move(pieces));
    }

    void capture() {
        const bool urgent = awaits_effect();
        auto due = encoding_.wants_picture();
        if (!due) ++account_.refused;
        auto start = Clock::now();
        if (!due || start < retry_at_ || (!urgent && start < *due)) return;
        // Without reports of changes each look takes the whole screen.
        if (!source_.follows() && start - looked_at_ < picture::frame_interval(parts_.settings())) return;
        looked_at_ = start;
        ++account_.due;

        auto shot = take_shot();
        if (!shot) {
            retry_at_ = start + retry_after;
            return complaint_.say(shot.error().text);
        }
        if (!*shot) {
            ++account_.empty;
            return encoding_.still();
        }
        moved_at_ = start;
        CapturedPicture taken{std::move(**shot), start, elapsed(start), urgent};
        if (urgent) perf::record("inp.capture", elapsed(input_at_));
        if (std::exchange(first_picture_, false))
            diag("помощник стола: первый растр сеанса {}×{}: захват {} мс", taken.picture.width, taken.picture.height,
                 taken.took / 1ms);
        ++account_.frames;
        encoding_.give(std::move(taken));
    }

    Result<std::optional<platform::Picture>> take_shot() {
        using picture::Hidden;
        if (barred_) return explain(Hidden::sign_in_screen);
        if (hidden_) return explain(Hidden::on_wayland);
        auto shot = source_.next(screen_, [this](Size screen) { return largest(screen); });
        if (shot) {
            seen_at_ = Clock::now();
            shown_instead_.reset();
        } else if (elapsed(seen_at_) >= dark_after && parts_.screens.reported() && platform::monitors().empty()) {
            return explain(Hidden::no_desktop);
        }
        return shot;
    }
    Size largest(Size screen) const { return picture::largest_picture(parts_.settings(), screen); }

    // Once, until there is something else to see.
    Result<std::optional<platform::Picture>> explain(picture::Hidden why) {
        const Size screen{std::uint32_t(screen_.width), std::uint32_t(screen_.height)};
        const std::pair wanted(why, pixels::fitted(screen, largest(screen)));
        if (shown_instead_ == wanted) return std::nullopt;
        auto picture = picture::explanation(wanted.second, why);
        if (picture) shown_instead_ = wanted;
        return picture;
    }

    FeedParts& parts_;
    Follower follower_;
    Attendance attendance_;
    WindowTracker window_;
    cursor::Teller pointer_;
    input::Held held_;
    picture::ScreenSource source_;
    Encoding encoding_{parts_};

    platform::Rect screen_;
    std::optional<Instant> screens_seen_;
    Instant input_at_;
    Instant retry_at_, looked_at_;
    Instant moved_at_;  // anything on the screen
    Instant pointer_moved_at_;
    Instant seen_at_;                                                // the screen
    std::optional<std::pair<picture::Hidden, Size>> shown_instead_;  // of the screen
    bool hidden_ = false;                                            // this desktop gives no picture
    bool barred_ = false;                                            // from the sign-in screen
    bool serving_ = false, first_picture_ = true;
    Complaint complaint_;
    Account account_;
};

}  // namespace

std::jthread start_worker(std::shared_ptr<FeedParts> parts) {
    constexpr auto name = "qzandrel-desktop";
    return start_thread(name, [parts = std::move(parts)](std::stop_token stop) {
        persist(name, stop, [&] { Worker(*parts).run(stop); });
    });
}

}  // namespace qz::desk
