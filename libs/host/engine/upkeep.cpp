#include "host/engine/upkeep.h"

#include <map>
#include <set>

#include "base/beat.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/commands/tunnels.h"
#include "host/commands/window.h"
#include "host/engine/resumes.h"
#include "host/engine/server.h"
#include "host/sessions/access.h"
#include "host/sessions/chat.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/linked_keys.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/power.h"
#include "host/sessions/session_lists.h"
#include "lan/addresses.h"
#include "lan/settings.h"
#include "lifecycle/windows.h"
#include "platform/sessions.h"
#include "proto/chat.h"
#include "state/policies.h"

namespace qz::host {

namespace {

constexpr auto period = 500ms;
// Duties that are not due every time: once in so many passes.
constexpr unsigned tell_screens = 10, log_counters = 10, look_at_port = 20, look_at_addresses = 40;

constexpr auto idle_warning = 60s;          // before an idle session is closed
constexpr auto working_pause = 10s;         // no idleness yet, however short the limit is
constexpr auto password_limit = 5min;       // for a specialist who has to ask for it first
constexpr auto road_limit = 3min;           // for a session without a road: a PC may sleep, the person there may think
constexpr auto picture_patience = 2s;       // before a first picture is asked for again
constexpr std::uint8_t most_requests = 10;  // for it

class Upkeep {
public:
    explicit Upkeep(Host& host) : host_(host) { log_changes(false); }

    void pass() {
        ++passes_;
        exchange_link_keys(host_);
        report_lost_paths(host_);
        host_.seats.each([&](Seat& seat) { chat_retry(host_, seat); });
        follow_screen();
        show_sessions();
        expire_requests();
        tell_monitors();
        for (auto& seat : host_.seats.outgoing) watch_first_picture(*seat);
        if (passes_ % log_counters == 0) log_changes(true);
        look_after_server(host_, passes_);
        release_forgotten_keys();
        follow_lookers_on();
        let_go_of_unattended_pcs();
        close_idle_sessions();
        close_unproven_sessions();
        close_stranded_sessions();
        if (passes_ % look_at_addresses == 0) watch_addresses();
        keep_lan_sessions(host_);
        drop_closed();
        end_forwards(host_);
        if (passes_ % look_at_port == 0) follow_port_setting();
        write_counts();
        host_.seats.each([&](Seat& seat) { announce_code(host_, seat); });
        tell_live_sessions();
        tell_end_of_recording();
        watch_last_session();
        tell_that_nobody_sees();
        follow_dismissal();
        try_resume(host_);
    }

private:
    // Who comes to the screen learns who works on this PC.
    void follow_screen() {
        for (const auto& program : host_.programs) {
            const bool here = program->speaks_for_this_pc();
            if (std::exchange(program->at_screen, here) == here || !here) continue;
            if (program->role == Role::Client) show_incoming(host_, *program);
        }
    }

    // Nobody works on this PC unseen: when whoever is at the screen has no window that shows it, one is opened.
    void show_sessions() {
        const auto& incoming = host_.seats.incoming;
        if (std::ranges::none_of(incoming, [](const auto& seat) { return seat != nullptr; }) ||
            std::ranges::any_of(host_.programs, [](const auto& program) {
                return !program->outbox->closed() && program->at_screen &&
                       (program->role == Role::Client || program->watch_sessions);
            }))
            return;
        const auto session = platform::console_session();
        if (!session || !session->user || session->environment.empty()) return;  // nobody, or his desktop isn't up yet
        bool wanted = false;
        for (auto& seat : host_.seats.incoming)
            if (seat && !seat->access.closing && (seat->access.admitted || pending_consent(*seat)))
                wanted |= std::exchange(seat->window_for, session->logon) != session->logon;
        if (!wanted) return;
        host_.on_pool(lifecycle::open_client_window, [](Host&, const Result<>& opened) {
            diag("входящий сеанс без окна Client: {}", opened
                                                           ? "окно запущено в сеансе пользователя"
                                                           : fmt::format("окно не запущено ({})", opened.error().text));
        });
    }

    void expire_requests() {
        for (auto& seat : host_.seats.incoming) {
            if (!seat || !seat->access.awaiting_consent || !seat->access.consent_asked_at ||
                elapsed(*seat->access.consent_asked_at) < question_stands)
                continue;
            say_goodbye(host_, *seat);
            diag("запрос {} закрыт: «Разрешить» не нажали за {} с", seat->short_key(), question_stands / 1s);
            seat.reset();
        }
    }

    void tell_monitors() {
        if (!host_.feed.take_screens_changed() && passes_ % tell_screens != tell_screens / 2) return;
        for (auto& seat : host_.seats.incoming)
            if (seat) publish_monitors(host_, *seat);
    }

    void watch_first_picture(Seat& seat) {
        auto& video = seat.video_in;
        if (!seat.views() || !video.first_requests || video.frames || seat.access.specialist_owes()) return;
        const auto road = seat.path.relayed() ? "через реле" : "напрямую";
        if (video.first_requests < most_requests) {
            if (video.last_key_request && elapsed(*video.last_key_request) < picture_patience) return;
            ++video.first_requests;
            video.last_key_request = Clock::now();
            seat.path.send_control(proto::control::KeyFrameRequest{});
        } else if (reported_.insert(seat.session).second) {
            diag("сеанс {}: картинка не пришла после {} запросов кадра ({})", seat.session, most_requests, road);
            tell_about(host_, seat.about(),
                       seat.silent() ? fmt::format("Картинка не приходит ({}). Проверьте, что сеть пропускает "
                                                   "UDP/QUIC к серверу, и повторите подключение",
                                                   road)
                                     : "Удалённый ПК сейчас не показывает экран");
        }
    }

    void log_changes(bool write) {
        const auto& now = host_.counters;
        const auto& paths = link::receive_counters();
        const auto& relay = link::relay_counters();
        const auto keep = [write](std::string& last, std::string line) {
            if (std::exchange(last, line) != line && write) write_log(line);
        };
        const auto* watched = host_.seats.outgoing.first();
        const auto arrived = watched ? watched->video_in.losses : proto::AuLossObserver();
        keep(video_line_,
             fmt::format("видео: отправка ok {} / сбой {}; ввод (кнопок {}, клавиш {}, отклонено {}); приём "
                         "пакетов {} (без допуска {}), кадров {}, запросов кадра {}; AU собрано {}, потеряно {}, "
                         "повторов {}",
                         now.pictures_sent, now.pictures_refused, now.buttons, now.keys, now.input_dropped,
                         now.video_packets, now.video_unwanted, now.frames, now.key_requests, arrived.complete,
                         arrived.lost, arrived.duplicates));
        keep(relay_line_,
             fmt::format("реле-приём: пакетов {}, байт {}, не расшифровано {}, отброшено как эхо/повтор {}; насос "
                         "срочная/видео/объёмная {}/{}/{}, выдач демультиплексора {}, обрывов насоса {}",
                         paths.relay_bodies, paths.relay_bytes, paths.unreadable, paths.repeated, relay.frames[0],
                         relay.frames[1], relay.frames[2], relay.delivered, relay.broken));
    }

    // A peer that went without a word leaves no key down here.
    void release_forgotten_keys() {
        for (auto& seat : host_.seats.incoming)
            if (seat && seat->silent()) seat->release_input();
    }

    void follow_lookers_on() {
        for (auto& seat : host_.seats.incoming)
            if (seat && seat->access.only_looks_until) seat->refresh_input();
    }

    // When the specialist's programs are gone, as after a crash, nobody else could give the person there his PC back.
    void let_go_of_unattended_pcs() {
        for (auto& seat : host_.seats.outgoing) {
            if (!seat->views() || std::ranges::any_of(host_.programs, [&](const auto& program) {
                    return program->role == Role::Admin && !program->outbox->closed() && program->may_see(seat->user);
                }))
                continue;
            auto grip = std::exchange(seat->grip, {});
            for (const auto& event : grip.held.release())
                seat->path.send_surely(proto::Channel::input, proto::pack(event));
            if (grip.screen) seat->path.send_control(proto::control::ScreenBlank{false});
            if (grip.input) seat->path.send_control(proto::control::InputLock{false});
        }
    }

    void close_idle_sessions() {
        const auto limit = idle_limit(host_.cfg.state_dir) * 60s;
        if (limit == 0s) return;
        for (auto& seat : host_.seats.incoming) {
            if (!seat || !seat->let_in() || seat->access.awaiting_consent) continue;
            const auto idle = elapsed(seat->last_activity);
            if (idle >= limit) {
                seat->end_reason = "закрыт за бездействие";
                seat->access.closing = true;
            } else if (idle >= std::max<Clock::duration>(limit - idle_warning, working_pause) &&
                       !std::exchange(seat->idle_warned, true)) {
                tell_client(host_, sentence::idle);
                seat->path.send_surely(proto::Channel::chat, proto::chat_line(sentence::idle));  // he only waits
            }
        }
    }

    // Whoever never gives the password holds a place that others need, and holds up every installer.
    void close_unproven_sessions() {
        for (auto& seat : host_.seats.incoming) {
            if (!seat || seat->access.closing || !seat->access.awaiting_password ||
                elapsed(seat->opened_at) < password_limit)
                continue;
            seat->end_reason = "пароль доступа не введён";
            seat->access.closing = true;
        }
    }

    // The other PC has gone, or there is no way to it.
    void close_stranded_sessions() {
        std::map<std::uint64_t, Instant> stranded;
        host_.seats.each([&](Seat& seat) {
            if (seat.lan || seat.access.awaiting_consent || !host_.server.connected() || seat.reachable()) return;
            const auto known = stranded_.find(seat.serial);
            const auto since = known == stranded_.end() ? Clock::now() : known->second;
            stranded.emplace(seat.serial, since);
            if (elapsed(since) >= road_limit) seat.access.closing = true;
        });
        stranded_ = std::move(stranded);
    }

    void watch_addresses() {
        if (auto now = lan::local_addrs(); std::exchange(addresses_, now) != now)
            fanout(host_.programs, link_state(host_));
    }

    // A session over the old port goes on to its end. One that was taken may be free by now.
    void follow_port_setting() {
        const auto port = lan::configured_lan_port(host_.cfg.state_dir);
        const bool is_new = port != host_.lan.port;
        if ((host_.lan.listener && !is_new) || lan_sessions(host_) || !open_lan_listener(host_, port)) return;
        fanout(host_.programs, link_state(host_));
        if (is_new) tell(host_, "Новый порт локальной сети применён");
    }

    void write_counts() {
        host_.seats.each([](Seat& seat) {
            if (seat.action_log) seat.action_log->write_counts();
        });
        for (const auto& line : host_.repeats.due()) tell_client(host_, line);
    }

    void drop_closed() {
        bool closed = false;
        for (auto& seat : host_.seats.incoming) {
            if (!seat || !seat->access.closing) continue;
            say_goodbye(host_, *seat);
            seat.reset();
            closed = true;
        }
        if (closed) {
            tell_live_sessions();
            notify_client(host_, sentence::session_closed);
        }
        host_.seats.outgoing.drop_if([&](Seat& seat) {
            if (!seat.access.closing) return false;
            say_goodbye(host_, seat);
            fanout_admin(host_.programs, seat.user, event::SessionClosed{seat.session});
            notify_about(host_, seat.about(), "Сеанс закрыт: ПК завершил сеанс или связь потеряна");
            return true;
        });
    }

    void tell_live_sessions() {
        if (auto now = host_.seats.live_ids(); std::exchange(live_, now) != now) announce_live_sessions(host_);
    }

    // Whoever recorded may have gone without a word of it.
    void tell_end_of_recording() {
        const bool gone =
            std::ranges::any_of(recorders_, [this](auto serial) { return !host_.seats.by_serial(serial); });
        recorders_.clear();
        for (const auto& seat : host_.seats.incoming)
            if (seat && seat->recorded) recorders_.push_back(seat->serial);
        if (gone && recorders_.empty()) tell_client_end(host_, sentence::not_recorded);
    }

    void tell_that_nobody_sees() {
        const bool unseen =
            host_.feed.live() && host_.feed.hidden() && std::ranges::any_of(host_.programs, [](const auto& program) {
                return program->role == Role::Client && program->at_screen;
            });
        if (std::exchange(unseen_, unseen) || !unseen) return;
        const auto desktop = platform::console_session().value_or(platform::Session()).environment;
        const auto kind = desktop.find("XDG_CURRENT_DESKTOP");
        const bool plasma = kind != desktop.end() && kind->second == "KDE";
        tell_client(host_, plasma ? "Специалист не видит экран: рабочий стол работает на Wayland. Выйдите из системы и "
                                    "при входе выберите вариант «X11»"
                                  : "Специалист не видит экран: рабочий стол работает на Wayland. Выйдите из системы и "
                                    "при входе выберите вариант «на Xorg»");
    }

    // The desktop itself shows the person that somebody watches, and he has ended that there.
    void follow_dismissal() {
        if (!host_.feed.dismissed()) return;
        std::vector<std::string> watching;
        for (const auto& seat : host_.seats.incoming)
            if (seat && seat->watched()) watching.push_back(seat->session);
        for (auto& session : watching) {
            command::Hangup wish{std::move(session)};
            run(host_, {}, wish);
        }
    }

    // Opens the action logs, and locks this PC after the last session when its owner wants that.
    void watch_last_session() {
        bool live = false;
        for (auto& seat : host_.seats.incoming)
            if (seat && seat->let_in() && !seat->access.awaiting_consent) ensure_seat_log(host_, *seat), live = true;
        for (auto& seat : host_.seats.outgoing)
            if (seat->access.admitted && !seat->access.closing) ensure_seat_log(host_, *seat);
        if (!std::exchange(was_live_, live) || live || !lock_on_end(host_.cfg.state_dir)) return;
        host_.on_pool([] { return platform::request_power(platform::PowerAction::lock); },
                      [](Host& host, const Result<platform::PowerOutcome>& locked) {
                          if (locked == platform::PowerOutcome::unconfirmed)
                              tell_client(host, lock_unconfirmed);
                          else if (locked)
                              tell_client(host, "ПК заблокирован после завершения сеанса");
                          else
                              tell_client(host,
                                          fmt::format("ПК не заблокирован после сеанса: {}", locked.error().text));
                      });
    }

    Host& host_;
    unsigned passes_ = 0;
    std::set<std::string> reported_;             // sessions whose picture did not come
    std::map<std::uint64_t, Instant> stranded_;  // since when sessions have no road
    std::vector<std::uint64_t> recorders_;       // sessions whose specialists record what they see
    std::string video_line_, relay_line_;
    std::vector<std::string> addresses_ = lan::local_addrs(), live_;
    bool was_live_ = false, unseen_ = false;
};

}  // namespace

Task<> keep_up(Host& host) {
    for (Upkeep upkeep(host);; co_await pause_for(till_beat(period))) upkeep.pass();
}

}  // namespace qz::host
