#include "host/sessions/control.h"

#include "base/one_of.h"
#include "base/text.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/sessions/access.h"
#include "host/sessions/diagnostics.h"
#include "host/sessions/feeds.h"
#include "host/sessions/linked_keys.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/power.h"
#include "host/sessions/session_lists.h"
#include "host/sessions/terminal_and_tunnels.h"
#include "lan/wake.h"
#include "link/video_writer.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

using namespace proto::control;
namespace policy = proto::policy;

constexpr auto screens_known_after = 15s;  // a PC that has just started may name some of them first
constexpr auto greeting_pause = 1s;        // a peer can't flood the programs of this PC with notices
constexpr auto wake_pause = 1min;          // a peer can't keep the disk busy with new addresses
constexpr auto key_frame_price = 500ms;    // where others get it, too
constexpr std::size_t largest_payload = 1365;

enum class Heard {
    yes,
    no,       // its sender may not say this now; the programs hear that the channel is open, and no more
    silence,  // nor that
};

// Nothing follows from these here: a path ends by itself, and peers of today don't send the others.
template <class M>
constexpr bool unheard = one_of<M, Closing, Retired27, Retired29, Retired30, Retired32>;

// Done late, these would meet somebody who is at work again, or be done twice.
template <class M>
constexpr bool only_at_once = one_of<M, Reboot, LockScreen, SignOut, PowerOff, SafeModeReboot, KillProcess>;

// What a message takes of this PC. Some change what others see, are told to people, or need the threads of all.
template <class M>
constexpr Clock::duration price = []() -> Clock::duration {
    if (one_of<M, Reboot, LockScreen, SignOut, PowerOff, SafeModeReboot, QualityMode>) return 1s;
    if (one_of<M, PickScreen, PinMonitor, TakesFullChroma, TakesRows, ScreenBlank, InputLock, RecordingNotice>)
        return 300ms;
    if (one_of<M, AccessPassword, AccessCode, SpecialistName, SoundWanted, KillProcess>) return 50ms;
    return 1ms;
}();

template <class M>
Heard hear(const Seat& seat, const M& message) {
    const auto when = [](bool allowed) { return allowed ? Heard::yes : Heard::no; };
    const bool admitted = seat.under_way();
    if constexpr (one_of<M, AccessPassword, HangUp, ResumeKey>)
        return Heard::yes;
    else if constexpr (one_of<M, AccessCode, SpecialistName, DropOnly>)
        return when(seat.hosts());
    // Said once, when the path opens: often before the password.
    else if constexpr (one_of<M, TakesMoveHints, TakesFullChroma, TakesWindowFrame, TakesRows>)
        return when(seat.hosts());
    // The specialist works on this PC, and learns whether it did what he asked
    else if constexpr (one_of<M, InputLock, ScreenBlank>)
        // Who asks for the lock again is told why it stays off, also while he only looks.
        return seat.controls() || (seat.views() && admitted) || (one_of<M, InputLock> && seat.input_taken_back)
                   ? Heard::yes
                   : Heard::silence;
    else if constexpr (one_of<M, Reboot, LockScreen, SignOut, PowerOff, SafeModeReboot>)
        return seat.controls() ? Heard::yes : Heard::silence;
    else if constexpr (one_of<M, KillProcess>)
        return seat.controls() && policy::allows(seat.guest.rights, policy::Action::processes) ? Heard::yes
                                                                                               : Heard::silence;
    else if constexpr (one_of<M, DiagnosticsAsk>)
        return when(seat.hosts() && admitted && !seat.guest.restricted);
    else if constexpr (one_of<M, SoundWanted, RecordingNotice>)
        return when(seat.hosts() && admitted);
    // What others see, too
    else if constexpr (one_of<M, PickScreen, QualityMode>)
        return when(seat.may_watch());
    // His service says these by itself, also when he may not.
    else if constexpr (one_of<M, KeyFrameRequest, QualityReply, PictureTime>)
        return seat.may_watch() ? Heard::yes : Heard::silence;
    else if constexpr (one_of<M, PinMonitor>)
        return when(seat.may_watch() && message.index < 8);
    // The PC that the specialist works on answers
    else if constexpr (one_of<M, Monitors, CodeNeeded, AccessRefused, WakeAddress, Diagnostics, QualityProbe,
                              WindowFrame>)
        return when(seat.views() && admitted);
    else if constexpr (one_of<M, Terminal>)
        return when(admitted && proto::terminal::bounded(message.message) &&
                    proto::terminal::is_request(message.message) != seat.viewer());
    else if constexpr (one_of<M, Echo, LinkedKey>)
        return when(admitted);
    else if constexpr (one_of<M, ControlOpen>)
        return Heard::no;
    else {
        static_assert(unheard<M>, "Who may say this, and when?");
        return Heard::silence;
    }
}

class Actions {
public:
    Actions(Host& host, Seat& seat) : host_(host), seat_(seat) {}

    // Access
    void operator()(AccessPassword& m) { judge(host_, seat_, std::move(m.password), Guest::owes_password); }
    void operator()(AccessCode& m) { judge(host_, seat_, std::move(m.code), Guest::owes_code); }
    void operator()(CodeNeeded&) {
        if (is_inside()) return;
        seat_.visit.stage = Visit::wants_code;
        tell_about(host_, seat_.about(), "Нужен код доступа");
    }
    void operator()(AccessRefused& m) {
        if (is_inside()) return;
        seat_.visit.stage = Visit::wants_password;
        tell_about(host_, seat_.about(), m.code ? "Неверный код доступа" : "Неверный пароль доступа");
    }
    void operator()(DropOnly&) {
        if (std::exchange(seat_.guest.restricted, true)) return;
        alog(seat_, "Сеанс только передаёт файл, доступ: {}", actions::describe_flags(seat_.guest.rights_in_use()));
        seat_.sound_wanted = false;
        refresh_live(host_);
    }
    void operator()(LinkedKey& m) {
        if (!seat_.viewer()) return;
        seat_.visit.stage = Visit::inside;
        seat_.visit.link_key = m.key;
    }
    void operator()(ResumeKey& m) { seat_.guest.shown_key = m.key; }
    void operator()(SpecialistName& m) {
        auto name = person_name(m.name);
        if (name.empty() || name == seat_.peer_name) return;
        seat_.peer_name = name;
        fanout_client(host_.programs, event::SpecialistName{seat_.session, std::move(name)});
    }
    void operator()(HangUp&) { seat_.end(seat_.viewer() ? "завершён на том ПК" : "специалист завершил сеанс"); }
    void operator()(WakeAddress& m);

    // Picture and sound
    void operator()(KeyFrameRequest&) {
        if (!may_start_over()) return;
        auto& out = seat_.video_out;
        if (!out.last_picture) {
            if (!out.left_behind()) feed().request_key_frame();
            return;
        }
        if (!seat_.quality.key_frame_requested(Clock::now())) return;  // one is on its way
        refresh_live(host_);
        start_over();
    }
    void operator()(PickScreen& m) { feed().pick_screen(m.index); }
    void operator()(PinMonitor& m) {
        const auto& choice = seat_.video_out.feed;
        if (choice.screen == m.index || m.index >= host_.feed.screens().size()) return;
        seat_.release_input();  // the other feed wouldn't let go of it
        change_feed(host_, seat_, {.screen = m.index, .slow = choice.slow});
        refresh_live(host_);
        diag("сеанс {}: закреплён за монитором {}", seat_.session, m.index);
    }
    void operator()(QualityMode& m) {
        seat_.quality.set_mode(m.mode);
        refresh_live(host_);
        feed().request_key_frame();
    }
    void operator()(QualityProbe& m) {
        if (const auto answer = seat_.quality.response(m.stamp, Clock::now()))
            seat_.path.send_control(QualityReply{answer->probe, answer->received});
    }
    void operator()(QualityReply& m);
    void operator()(PictureTime& m) {
        seat_.video_out.picture_ms = std::min(m.ms, picture::longest_picture_ms);
        refresh_live(host_);
    }
    void operator()(TakesMoveHints&) {}  // the peer takes lists of moved areas, but screens here report none
    void operator()(TakesFullChroma& m) {
        seat_.video_out.takes_chroma444 = m.on;
        refresh_live(host_);
    }
    void operator()(TakesRows& m) {
        seat_.video_out.takes_tall = m.most >= picture::most_rows;
        seat_.sorts_sound = true;  // as all do that know this message
        refresh_live(host_);
    }
    void operator()(TakesWindowFrame& m) { seat_.video_out.takes_window_frame = m.on; }
    void operator()(WindowFrame& m) { to_admin_scoped(event::WindowFrame{m.x, m.y, m.width, m.height, m.dragging}); }
    void operator()(Monitors& m) {
        seat_.visit.stage = Visit::inside;
        const bool known = !std::exchange(seat_.video_in.monitors, m.cards).empty();
        // The first list may come before all screens are known.
        if (auto& wanted = seat_.video_in.wanted_screen; wanted && *wanted < m.cards.size()) {
            seat_.video_in.pinned_screen = wanted;
            seat_.path.send_control(PinMonitor{*std::exchange(wanted, std::nullopt)});
        } else if (wanted && known && elapsed(seat_.opened_at) >= screens_known_after) {
            wanted.reset();
            tell_about(host_, seat_.about(), "Выбранного экрана на том ПК больше нет");
        }
        to_admin_scoped(event::Monitors{m.cards});
    }
    void operator()(SoundWanted& m) {
        if (!policy::allows(seat_.guest.rights, policy::Action::sound))
            return tell_admin(host_, seat_.user, "Владелец этого ПК запретил передачу звука");
        if (!seat_.guest.restricted) seat_.sound_wanted = m.on;
    }

    // The PC itself
    void operator()(ScreenBlank& m);
    void operator()(InputLock& m) {
        if (seat_.viewer()) {
            // It is still wanted: the other PC says that it can't be.
            if (!m.on && std::exchange(seat_.grip.input, false))
                return tell_about(
                    host_, seat_.about(),
                    "Ввод на том ПК остаётся включён: человек вернул его себе, или рабочий стол не даёт его выключать");
            return tell_about(host_, seat_.about(), m.on ? "Ввод на том ПК выключен" : "Ввод на том ПК включён");
        }
        if (m.on && seat_.input_taken_back) return void(seat_.path.send_control(InputLock{false}));
        seat_.input_locked = m.on;
        refresh_live(host_);
        log_action(seat_, m.on ? "Ввод на этом ПК выключен специалистом" : "Ввод на этом ПК включён");
        if (!m.on || host_.person.input_off) seat_.path.send_control(m);  // else once it holds
    }
    void operator()(RecordingNotice& m) {
        seat_.recorded = m.on;
        log_action(seat_, m.on ? "Специалист: сеанс записывается" : "Специалист: запись сеанса остановлена");
        host_.seats.any_incoming(&Seat::recorded) ? tell_client(host_, sentence::recorded)
                                                  : tell_client_end(host_, sentence::not_recorded);
    }
    void operator()(Reboot&) { run_power(host_, seat_, platform::PowerAction::restart); }
    void operator()(LockScreen&) { run_power(host_, seat_, platform::PowerAction::lock); }
    void operator()(SignOut&) { run_power(host_, seat_, platform::PowerAction::sign_out); }
    void operator()(PowerOff&) { run_power(host_, seat_, platform::PowerAction::power_off); }
    void operator()(SafeModeReboot&) { refuse_safe_mode(host_, seat_); }
    void operator()(KillProcess& m) {
        const auto answer = kill_process(m.pid);
        alog(seat_, "Специалист завершает процесс {}: {}", m.pid, answer);
        tell_counted(host_, "process", fmt::format("Специалист: {}", answer));
    }
    void operator()(DiagnosticsAsk&);
    void operator()(Diagnostics& m) { to_admin_scoped(event::Diagnostics{m.card}); }
    void operator()(Terminal& m) { on_terminal(host_, seat_, m.message); }
    void operator()(Echo& m) {
        if (seat_.hosts())
            seat_.path.send_control(m);
        else
            fanout_admin(host_.programs, seat_.user, event::PeerPong{m.stamp});
    }

    void operator()(ControlOpen&) {}
    template <class M>
    void operator()(M&) {
        static_assert(unheard<M>, "what follows from this here?");
    }

private:
    // Who was let in by that PC owes nothing more, whatever it says.
    bool is_inside() const { return seat_.visit.stage == Visit::inside; }
    DesktopFeed& feed() { return host_.feed.feed_of(seat_.video_out.feed); }
    // A key frame for him fills the roads of all who watch with him.
    bool may_start_over() {
        const auto watches_too = [&](const Seat& other) {
            return &other != &seat_ && other.watched() && &host_.feed.feed_of(other.video_out.feed) == &feed();
        };
        return std::ranges::none_of(host_.seats.incoming, watches_too) ||
               seat_.video_out.key_frames.may_take(key_frame_price);
    }
    // What he has got lost: nothing goes to him any more until there is a key frame, which his writer's news bring.
    void start_over() {
        seat_.video_out.last_loss = Clock::now();
        if (auto* writer = seat_.path.video_writer()) writer->start_over();
    }
    void to_admin_scoped(const PackedEvent& event) { fanout_admin_scoped(host_.programs, seat_.about(), event); }

    Host& host_;
    Seat& seat_;
};

void Actions::operator()(WakeAddress& m) {
    const auto now = Clock::now();
    auto& wake = seat_.wake;
    if (wake && (wake->address == m.mac || elapsed(wake->noted, now) < wake_pause)) return;
    wake = {m.mac, now};
    seat_.visit.stage = Visit::inside;
    // A PC that was dialled by its address has no number to keep this under.
    const auto number = seat_.lan || !seat_.outgoing_to ? std::nullopt : proto::digits9(*seat_.outgoing_to);
    const auto device = seat_.device();
    if (!number || (device && is_stand_in(host_, seat_, *device))) return;
    host_.on_pool([folder = host_.cfg.state_dir, number, mac = m.mac] { return wake::remember(folder, *number, mac); },
                  [user = seat_.user](Host& host, const Result<>& kept) {
                      tell_admin(host, user,
                                 kept ? "Адрес для пробуждения запомнен"
                                      : fmt::format("Адрес для пробуждения не сохранён: {}", kept.error().text));
                  });
}

void Actions::operator()(QualityReply& m) {
    // A relay has brought all that waited for a dead line before this.
    if (!seat_.path.loses() && m.stamp > seat_.last_probe_then) seat_.heard_again.reset();
    const auto now = Clock::now();
    seat_.quality.note_load(feed().overloaded(), now);
    const bool arrived = seat_.quality.acknowledge({m.stamp, m.received}, now);
    refresh_live(host_);
    if (!arrived && may_start_over()) start_over();
}

void Actions::operator()(ScreenBlank& m) {
    if (seat_.viewer()) {
        if (!m.on && std::exchange(seat_.grip.screen, false))
            tell_about(host_, seat_.about(), "Экран того ПК не затемнить: его рабочий стол этого не позволяет");
        return;
    }
    // The screen gets light again when nobody watches any more. Who never did may not make it dark.
    if (m.on && !seat_.watched()) return;
    seat_.screen_dark = m.on;
    for (auto& seat : host_.seats.incoming)
        if (!m.on) seat.screen_dark = false;
    host_.person.dark = m.on;
    host_.feed.set_curtain(m.on, [&host = host_, on = m.on, serial = seat_.serial](bool done) {
        auto* seat = host.seats.by_serial(serial);
        if (!done) {
            diag("затемнение экрана не {}", on ? "включилось" : "снялось");
            if (!on || !seat) return;
            seat->screen_dark = false;
            seat->path.send_control(ScreenBlank{false});
            return;
        }
        if (seat) log_action(*seat, on ? "Специалист: экран этого ПК затемнён" : "Специалист: затемнение экрана снято");
        tell_here(host, on ? "Картинка на том ПК скрыта" : "Картинка на том ПК снова видна");
    });
}

void Actions::operator()(DiagnosticsAsk&) {
    if (std::exchange(seat_.collects_diagnostics, true)) return;
    host_.on_pool(collect_diagnostics, [serial = seat_.serial](Host& host, proto::DiagnosticsCard card) {
        // The list of processes is what can be too long for one message.
        while (!card.processes.empty() &&
               proto::pack<proto::ControlMessage>(Diagnostics{card}).size() > largest_payload)
            card.processes.pop_back();
        auto* seat = host.seats.by_serial(serial);
        if (!seat) return;
        seat->collects_diagnostics = false;
        if (!(seat->guest.rights & (policy::view | policy::processes))) card.processes.clear();
        seat->path.send_control(Diagnostics{std::move(card)});
    });
}

void greet(Host& host, Seat& seat) {
    const auto now = Clock::now();
    if (seat.greeted && elapsed(*seat.greeted, now) < greeting_pause) return;
    const bool first = !std::exchange(seat.greeted, now);
    notify_both(host, seat, sentence::control_open);
    if (!first || !seat.hosts() || !seat.usable()) return;
    // Both ends are open. What this one said before the other was is lost, and the list of screens may have been.
    publish_monitors(host, seat);
    // Now he can also read that he would type his password in vain.
    if (seat.guest.stage != Guest::owes_password) return;
    if (const auto why = no_way_in(host, seat.guest)) {
        turn_out(seat, *why);
        tell_refusal(host, specialist_of(seat), *why);
    }
}

void tell_too_late(Seat& seat) {
    log_action(seat, "Специалист: команда дошла слишком поздно и не выполнена");
    tell_guest(seat,
               "Связь прерывалась, и команда дошла до того ПК слишком поздно. Она не выполнена: "
               "повторите её, если она ещё нужна");
}

void tell_only_looks(Seat& seat) {
    tell_guest(seat, "Команда не выполнена: на том ПК вы сейчас можете только смотреть");
}

}  // namespace

void on_control(Host& host, Seat& seat, ByteView payload) {
    auto message = proto::unpack<proto::ControlMessage>(payload);
    if (!message) return greet(host, seat);
    std::visit(
        [&]<class M>(M& m) {
            // What the two services tell each other by themselves shows nobody at work.
            if (!one_of<M, QualityProbe, QualityReply, PictureTime, Closing, KeyFrameRequest>) seat.note_activity();
            seat.charge(price<M>);
            const auto heard = hear(seat, m);
            if (heard == Heard::yes && only_at_once<M> && seat.catches_up()) return tell_too_late(seat);
            if (heard == Heard::yes) Actions(host, seat)(m);
            if (heard == Heard::no) greet(host, seat);
            if (heard == Heard::silence && one_of<M, Reboot, LockScreen, SignOut, PowerOff> && seat.may_watch())
                tell_only_looks(seat);
        },
        *message);
}

void on_relayed(Host& host, Seat& seat, ByteView body) {
    const auto opened = seat.path.take_channel(body, seat.received);
    if (!opened || opened->channel != proto::Channel::control) return;
    auto message = proto::unpack<proto::ControlMessage>(opened->payload);
    wipe(seat.received);
    if (!message) return;
    std::visit(
        [&]<class M>(M& m) {
            if (seat.viewer() ? one_of<M, CodeNeeded, AccessRefused>
                              : one_of<M, AccessPassword, AccessCode, ResumeKey, DropOnly>)
                Actions(host, seat)(m);
        },
        *message);
}

}  // namespace qz::host
