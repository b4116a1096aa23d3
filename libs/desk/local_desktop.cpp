#include "desk/local_desktop.h"

#include <algorithm>

#include "desk/attendance.h"
#include "desk/follower.h"
#include "desk/picture_stream.h"
#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "platform/places.h"
#include "screen/capture.h"
#include "screen/cursor.h"
#include "screen/input.h"

namespace qz::desk {
namespace {

constexpr auto rest_turn = 50ms;  // how often a resting thread looks whether it is needed
constexpr auto look_for_screens_every = 1s;
constexpr auto sender_busy = 10ms;   // the last frame was not taken yet
constexpr auto longest_wait = 30ms;  // the pointer is looked at this often
// After input, pictures are taken out of turn, so that its effect shows at once.
constexpr auto first_look = 18ms, next_look = 8ms, last_look = 34ms;

// For QZ_VIDIAG: what the thread did with its time, every 5 seconds.
struct Account {
    bool on = platform::variable("QZ_VIDIAG").has_value();
    Instant since = Clock::now();
    unsigned turns = 0, due = 0, refused = 0, empty = 0, frames = 0;
    Clock::duration waiting{}, input{}, pointer{}, work{};

    void turn() {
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

// Adds the time of `work` to `sum`.
auto timed(Clock::duration& sum, auto work) {
    struct Stop {
        Clock::duration& sum;
        Instant start = Clock::now();
        ~Stop() { sum += elapsed(start); }
    } stop{sum};
    return work();
}

class LocalDesktop {
public:
    explicit LocalDesktop(FeedParts& parts) : parts_(parts) {}

    void run(std::stop_token stop) {
        while (!stop.stop_requested()) {
            account_.turn();
            attendance_.update(serving(), serving() && parts_.block_input);
            auto screen =
                serving() ? follower_.prepare(parts_.logon_screen, parts_.screens.current().area) : std::nullopt;
            if (!screen) {
                rest(stop);
                continue;
            }
            timed(account_.input, [&] { apply_input(*screen); });
            timed(account_.pointer, [&] { tell_pointer(*screen); });
            bool sender_ready = !capture_due() || timed(account_.work, [&] { return capture(*screen); });
            auto next = std::min(next_picture_, look_.value_or(Instant::max()));
            auto wait =
                sender_ready ? std::clamp<Clock::duration>(next - Clock::now(), 0ns, longest_wait) : sender_busy;
            timed(account_.waiting, [&] { parts_.input.wait(wait, stop); });
        }
        release_held();
    }

private:
    bool serving() const { return parts_.live && !parts_.helper_up; }

    void look_for_screens() {
        if (screens_seen_ && elapsed(*screens_seen_) < look_for_screens_every) return;
        screens_seen_ = Clock::now();
        if (!platform::monitors().empty()) parts_.screens.set_reported(screen::list());
    }

    void release_held() {
        auto events = held_.release();
        if (!events.empty()) input::apply(events, screen_);
    }

    void rest(std::stop_token stop) {
        release_held();
        stream_.rest();
        source_ = {};
        pointer_.start_over();
        look_.reset();
        if (!parts_.helper_up) parts_.input.take();
        pause(rest_turn, stop);
    }

    void apply_input(const platform::Rect& screen) {
        screen_ = screen;
        std::vector<proto::InputEvent> events;
        for (auto& entry : parts_.input.take()) {
            held_.note(entry.event);
            events.push_back(entry.event);
        }
        if (events.empty()) return;
        input::apply(events, screen);
        auto now = Clock::now();
        if (!input_since_) input_since_ = now;
        look_ = now + first_look;
        look_until_ = now + last_look;
    }

    void tell_pointer(const platform::Rect& screen) {
        if (parts_.key_frame.exchange(false)) {
            stream_.request_key_frame();
            pointer_.start_over();
        }
        auto pieces = pointer_.packets(screen);
        if (pieces.empty()) return;
        parts_.put_cursor(std::move(pieces));
        parts_.wake();
    }

    bool capture_due() const {
        auto now = Clock::now();
        return now >= next_picture_ || (look_ && now >= *look_);
    }

    // Captures, and encodes when there is something to send. False when the sender has not taken the last frame yet.
    bool capture(const platform::Rect& screen) {
        ++account_.due;
        if (input_since_ && !std::exchange(input_waited_, true))
            perf::record("inp.wait_capture", elapsed(*input_since_));
        auto place = parts_.pictures.reserve();
        if (!place) return ++account_.refused, false;

        perf::Span span("tx.frame");
        auto start = Clock::now();
        stream_.configure(parts_.settings());
        if (follower_.take_switched()) stream_.request_key_frame();
        if (auto frame = make_frame(screen, start)) {
            ++account_.frames;
            if (input_since_) perf::record("inp.to_encoded", elapsed(*input_since_));
            input_since_.reset();
            input_waited_ = false;
            if (place->commit(std::move(frame)))
                parts_.wake();
            else
                stream_.request_key_frame();  // nobody gets this one
        } else {
            ++account_.empty;
        }
        stream_.note_turn(elapsed(start));
        parts_.load_recent = stream_.load().recent;
        parts_.load_any = stream_.load().any;

        if (look_ && start >= *look_) look_ = start < look_until_ ? std::optional(start + next_look) : std::nullopt;
        next_picture_ = start + stream_.pace();
        return true;
    }

    std::shared_ptr<const Bytes> make_frame(const platform::Rect& screen, Instant start) {
        auto largest = stream_.largest_picture();
        auto shot = source_.capture_pick(screen, largest, 0ms);
        // A still screen is captured again when the encoder wants it in another size.
        if (shot && !*shot && largest != captured_for_) shot = source_.again(screen, largest);
        if (!shot) {
            stream_.request_key_frame();
            return nullptr;
        }
        captured_for_ = largest;
        if (!stream_.wanted(shot->has_value())) return nullptr;
        auto fresh = *shot ? std::optional(std::move((*shot)->picture)) : std::nullopt;
        return stream_.encode(fresh, start).value_or(nullptr);
    }

    FeedParts& parts_;
    Follower follower_;
    Attendance attendance_;
    picture::Duplicator source_;
    cursor::Teller pointer_;
    PictureStream stream_;
    input::Held held_;
    std::optional<Instant> screens_seen_;
    platform::Rect screen_;  // where input went last
    Size captured_for_;
    Instant next_picture_, look_until_;
    std::optional<Instant> look_;         // the next picture out of turn
    std::optional<Instant> input_since_;  // the first input whose effect was not sent yet
    bool input_waited_ = false;
    Account account_;
};

}  // namespace

std::jthread start_local_desktop(std::shared_ptr<FeedParts> parts) {
    return start_thread("qzandrel-desktop",
                        [parts = std::move(parts)](std::stop_token stop) { LocalDesktop(*parts).run(stop); });
}

}  // namespace qz::desk
