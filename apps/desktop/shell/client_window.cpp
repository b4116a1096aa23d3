/*
 * Runs the client as a loop over frames. Before each one, the wishes that the last drawing left in
 * view_.done are carried out, a new WindowState is taken from the link, and the methods that
 * announce, tell and follow compare it with the one before, so that a change is spoken of once.
 * The drawing then shows the new state and gathers the next wishes. Around this stand the tray
 * icon, notifications, banner and watermark, fed from the same state. A window that came up for a
 * guest leaves with him; one that the person opened stays.
 */
#include "desktop/shell/client_window.h"

#include <QApplication>
#include <QWindow>
#include <algorithm>

#include "base/product.h"
#include "base/text.h"
#include "channel/events.h"
#include "desktop/profile/folder.h"
#include "desktop/profile/master_password.h"
#include "desktop/screens/first_run.h"
#include "desktop/screens/layers.h"
#include "desktop/screens/main_screen.h"
#include "desktop/screens/screens.h"
#include "desktop/screens/settings.h"
#include "desktop/screens/specialist.h"
#include "desktop/shell/above_all.h"
#include "desktop/shell/title_bar.h"
#include "diag/log.h"
#include "display/display.h"
#include "display/input.h"
#include "lifecycle/registration.h"
#include "records/trusted_files.h"
#include "ui/bridge.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;

constexpr QSizeF window_size(480, 724);
// In seconds: half an hour between two update checks, and the quiet time before a question may
// come up.
constexpr double ask_for_updates_every = 1800, hand_rests = 2;
constexpr QColor edge(0x20, 0x2a, 0x44);

constexpr const char *too_late = "Показанный запрос уже завершён; другим запросам ответ не отправлен",
                     *received_files = "Открыть полученные файлы",
                     *unanswered = "Ответ не отправлен: нет связи со службой. Запрос оставлен для повторного решения";

QString shown(const char* russian) { return Text(russian).shown(); }

// Empty when the request carries no usable name, so that the caller can choose words without one.
std::string name_of(const Request& request) {
    return person_name(request.name).empty() ? std::string() : specialist_name(request.name);
}

// The widget's own one is that of before it was last hidden.
std::uint32_t system_id(const Window& window) {
    // Without a native window there is no handle yet, and 0 stands for it.
    const QWindow* shown = window.windowHandle();
    return shown ? std::uint32_t(shown->winId()) : 0;
}

// Goes round: system, light, dark, and system again.
Theme next(Theme theme) {
    return theme == Theme::system ? Theme::light : theme == Theme::light ? Theme::dark : Theme::system;
}

QString words_of(const Request& request) {
    const std::string name = name_of(request);
    return (name.empty() ? Text("Кто-то хочет подключиться") : filled("{} хочет подключиться", name)).shown();
}

// Somebody works here, or asks to.
bool has_guest(const WindowState& state) {
    return !state.sessions.empty() || !state.requests.empty() || state.terminal;
}

// Tells of the first request only; the others wait their turn.
TrayFacts tray_facts(const WindowState& state) {
    TrayFacts facts{.number = state.number, .in_session = !state.sessions.empty()};
    if (state.requests.empty()) return facts;
    const Request& request = state.requests.front();
    facts.request = {.id = request.id, .who = specialist_line(request)};
    // No entry means the code hasn't come: the person is told so if he could let this one in, else
    // nothing. An entry without digits leaves the code unset.
    if (const auto code = state.check_codes.find(request.id); code == state.check_codes.end())
        facts.request->code = state.can_let_in(request) ? text::tr(code_comes_later) : "";
    else if (!code->second.digits.empty())
        facts.request->code = text::format("{}: {}", text::tr("Код сверки"), spaced_code(code->second.digits));
    return facts;
}

}  // namespace

// The callbacks reach members that are built later, as the one of notifications_ does with tray_,
// so none may run before construction is over.
ClientWindow::ClientWindow()
    : window_(window_size, ui_scale()),
      place_(window_),
      link_([this] { window_.wake(); }),
      notifications_([this](const Notification& unseen) { tray_.say(unseen.title, unseen.text); }),
      tray_({.open = [this] { show(); },
             // A specialist at work may have pressed it, and nobody would see him any more.
             .quit = [this] { link_.state().sessions.empty() ? quit() : hide(); },
             .copy_number = [this] { copy_number(); },
             .answer =
                 [this](const std::string& id, bool allow) {
                     // let_in needs the whole request, so it must still be in state_. A refusal,
                     // or an id that is gone, goes out as a plain answer.
                     const auto request = std::ranges::find(state_.requests, id, &Request::id);
                     const bool waits = allow && request != state_.requests.end();
                     answer(waits ? let_in(*request, view_) : command::ConsentAnswer{id, allow, 0});
                 }}),
      banner_([this] {
          for (const Session& session : link_.state().sessions) link_.send(command::Hangup{session.id});
      }) {
    window_.setWindowTitle(QStringLiteral("Q-Zandrel Client"));
    view_.screen = first_screen();
    view_.installation = look_at_service();
    // Read again by follow_installer, to decide whether a failure is told in the status line.
    view_.installation.asks = !view_.installation.registered || !view_.installation.older.empty();
    // The answer is no in either case: closing hides the window at most, and does nothing while a
    // layer lies on top.
    window_.may_close = [this] {
        if (!top_layer(state_, view_)) hide();
        return false;
    };
    window_.draw = [this](Ui& ui) { draw(ui); };
    open_bridge(window_, [this] { return report(); });
    // Must follow open_bridge: a hook that is already in before_frame is kept here and run after
    // our own, where a plain assignment would lose it.
    window_.before_frame = [this, bridge = window_.before_frame] {
        before_frame();
        if (bridge) bridge();
    };
}

// ---- Coming and going

void ClientWindow::show() {
    // The person wants the window now. This cancels a hide() that still waits for the tray's
    // answer, and keeps follow_guest from taking the window away.
    leaving_ = came_for_guest_ = false;
    link_.look_now();
    place_.fit();
    window_.showNormal();
    platform::fetch_into_view(system_id(window_));
    window_.raise();
    window_.activateWindow();
    window_.repaint_after(0);
}

void ClientWindow::hide() {
    if (view_.screen == Screen::settings) go_to(Screen::main);  // whoever comes next may be somebody else
    // The tray's answer may come later. If show() or come_forward() clears the flag in between,
    // the answer finds it false and does nothing.
    leaving_ = true;
    tray_.find([this](bool there) {
        if (!std::exchange(leaving_, false)) return;
        // Without a tray icon the window is minimised, as hiding would leave no way back. With one
        // it is still only minimised while it is the way out of a session; came_for_guest_ then
        // lets follow_guest hide it after the session.
        came_for_guest_ = there && is_way_out();
        there && !came_for_guest_ ? window_.hide() : window_.showMinimized();
    });
}

// Where nothing hears the person's keys, Alt+Tab has to find the button that ends a session.
bool ClientWindow::is_way_out() const { return !state_.sessions.empty() && !platform::OwnKeyboard::can_be_heard(); }

void ClientWindow::quit() { QApplication::exit(); }

// ---- A frame

void ClientWindow::before_frame() {
    // Many desktops start programs to say whether they are dark: only for somebody who looks.
    if (window_.isVisible() && !std::exchange(has_theme_, true))
        open_theme(own_file("theme.txt"), [this] { window_.wake(); });
    // Comes before the new state is taken, because these wishes were made on the drawing of the
    // old one. Emptying done keeps them from being carried out twice.
    carry_out(std::exchange(view_.done, {}));
    // The one place where before_ moves on. A second exchange in the same frame would make the two
    // states alike, and the methods below would miss what is new.
    before_ = std::exchange(state_, link_.state());
    // Goes first among these, as it sets in_sight_, which come_forward also reads for the
    // terminal.
    announce_requests();
    announce_session();
    announce_terminal();
    tell_of_chat();
    tell_of_service();
    follow_installer();
    follow_updates();
    follow_guest();
    show_outside();
}

void ClientWindow::draw(Ui& ui) {
    // Settled once for the frame: a click below may change view_, yet the drawing and the keys
    // must agree on whether something covers the screen.
    const auto layer = top_layer(state_, view_);
    // A request is answered on the main screen, so it takes the person out of the settings for
    // good, unlike the first steps below.
    if (!state_.requests.empty() && view_.screen == Screen::settings) view_.screen = Screen::main;
    // The first steps go on when nobody asks or works here any more.
    const Screen shown = view_.screen == Screen::first_steps && has_guest(state_) ? Screen::main : view_.screen;
    // Only a press or a key shows that somebody has read the missed requests; a pointer that
    // passes over doesn't.
    const bool used = std::ranges::any_of(ui.window.events, [](const Event& event) {
        return event.kind == Event::Kind::press || event.kind == Event::Kind::key;
    });
    if (used && shown == Screen::main && !state_.missed.empty()) link_.missed_seen();
    // The pointer also leaves a window when a notification comes up under it.
    if (std::ranges::any_of(ui.window.events, [](const Event& event) { return event.kind != Event::Kind::leave; })) {
        // follow_updates measures from here how long the hand has rested.
        used_at_ = Clock::now();
        if (in_sight_)  // notifications may lie on the question
            for (const Request& request : state_.requests) notifications_.withdraw(request.id);
    }
    ui.frame({.fill = palette().window_bg, .border = edge, .radius = 0, .margin = {1, 1, 1, 1}, .height = ui.height()},
             [&] {
                 ui.gap = 0;
                 // The bar offers the button that ends a session where the panel with its own
                 // isn't shown, or could be out of view.
                 const bool has_end =
                     state_.linked && !state_.sessions.empty() && (shown != Screen::main || panel_can_hide(ui, state_));
                 // Kept for show_outside, which runs before the next drawing and needs to know
                 // whether the codes can be seen.
                 panel_hidden_ = has_end;
                 const BarClick click = title_bar(ui, shown, has_end);
                 if (click == BarClick::home) go_to(Screen::main);
                 if (click == BarClick::settings)
                     go_to(view_.screen == Screen::settings ? Screen::main : Screen::settings);
                 if (click == BarClick::news) view_.news = true;
                 // Only noted here; the sessions are hung up by carry_out before the next frame.
                 if (click == BarClick::end)
                     for (const Session& session : state_.sessions) view_.done.send({command::Hangup{session.id}});
                 if (click == BarClick::theme) set_theme(next(theme()));
                 separator(ui);
                 screen(ui, screen_names[std::size_t(shown)], [&] {
                     ui.frame({.margin = {20, 20, 20, 20}, .height = ui.height()},
                              [&] { drawn_by(shown)(ui, state_, view_); });
                 });
             });
    if (layer) draw_layer(ui, *layer, state_, view_);
    take_keys(ui, layer.has_value());
    if (view_.status.draw(ui) || std::exchange(open_files_, false)) open_received_files(ui, view_, state_.linked);
    switch (window_buttons(ui)) {
        case WindowClick::none:
            break;
        case WindowClick::minimize:
            window_.showMinimized();
            break;
        case WindowClick::close:
            hide();
            break;
    }
}

void ClientWindow::take_keys(Ui& ui, bool covered) {
    // Keys belong to the layer on top, or to the field where the person types.
    if (covered || window_.typing()) return;
    if (view_.screen == Screen::settings && ui.take_key(Qt::Key_Escape)) go_to(Screen::main);
    // None of the shortcuts below work on the agreement, so go_to can't lead past it from the
    // keyboard.
    if (view_.screen == Screen::agreement) return;
    if (ui.take_key(Qt::Key_Comma, Qt::ControlModifier))
        go_to(view_.screen == Screen::settings ? Screen::main : Screen::settings);
    if (ui.take_key(Qt::Key_Q, Qt::ControlModifier)) hide();
    const bool reads = window_.edits.contains(window_.focused);  // and copies from there
    if (view_.screen == Screen::main && !reads && ui.take_key(Qt::Key_C, Qt::ControlModifier)) copy_number();
}

// ---- What the person did

void ClientWindow::carry_out(Done done) {
    if (done.answer) answer(*done.answer);
    if (done.terminal_answer && !link_.answer(*done.terminal_answer))
        view_.status.set(window_, StatusKind::error, unanswered);
    for (Sending& sending : done.sendings) {
        // The command is moved away here; only the texts and the wish of the sending may be used
        // afterwards.
        const auto sent = link_.send_if_linked(std::move(sending.command));
        // Whoever asked learns whether the command went out, not whether the service did it.
        if (sending.wish) *sending.wish = sent;
        const Text& text = sent ? sending.sent : sending.unsent;
        if (!text.empty()) view_.status.set(window_, sent ? StatusKind::information : StatusKind::error, text);
    }
    if (done.go_to) go_to(*done.go_to);
    if (done.copy_number) copy_number();
    if (done.look_at_service) link_.look_now();
    if (done.install) install();
    if (done.saw_chat) link_.chat_seen();
    if (done.hid_session_ended) link_.hide_session_ended();
}

void ClientWindow::install() {
    Installation& service = view_.installation;
    // A second press while the installer runs is ignored.
    if (service.running) return;
    if (!state_.sessions.empty())
        return view_.status.set(window_, StatusKind::error, "Установка доступна после завершения сеанса");
    service.failure.clear();
    // From now on follow_installer asks for the outcome in each frame, until there is one.
    service.running = true;
    installer_.start();
}

// True from the link means that the answer went out. Otherwise the person must hear of it, as he
// believes that he has decided.
void ClientWindow::answer(const Answer& given) {
    if (std::visit([&](const auto& answer) { return link_.answer(answer); }, given)) {
        const bool let_in = std::visit([](const auto& answer) { return answer.allow; }, given);
        // Asks the link and not state_, which is still that of the last drawing and may hold the
        // request just refused.
        if (came_for_guest_ && !let_in && !has_guest(link_.state())) hide();
        return;
    }
    const auto& id = std::visit([](const auto& answer) -> const std::string& { return answer.request; }, given);
    // Decides between the two texts: a request that still waits can be answered again, one that is
    // gone can't.
    const bool waits = std::ranges::count(link_.state().requests, id, &Request::id) > 0;
    const char* text = waits ? unanswered : too_late;
    write_log(text);
    view_.status.set(window_, StatusKind::error, text);
    // With the window in use the status line is enough; else a notification tells it too, and the
    // window comes up.
    if (window_.isActiveWindow()) return;
    notify("answer", shown("Ответ на подключение"), shown(text));
    show();
}

void ClientWindow::copy_number() {
    const std::string number = group_number(state_.number);
    // There is nothing to copy before a number is known.
    if (number.empty()) return;
    if (copy_text(number)) {
        write_log("Номер скопирован в буфер обмена");
        view_.status.set(window_, StatusKind::success, filled("Номер {} скопирован", number));
    } else {
        view_.status.set(window_, StatusKind::error, "Не удалось скопировать номер — повторите попытку");
    }
}

void ClientWindow::go_to(Screen screen) {
    if (screen == Screen::settings && view_.screen != screen) {
        // The knowledge is used up by each entry. With a password set, the first call opens the
        // gate and leaves the screen as it is; the next, once the password is known, goes in.
        // Leaving and coming back asks again.
        if (!std::exchange(view_.knows_master_password, false) && has_master_password()) {
            view_.master_gate = true;
            return;
        }
        // The service doesn't tell these by itself.
        link_.send_if_linked(command::AutoUpdateGet{});
        link_.send_if_linked(command::FileLimitGet{});
    }
    view_.screen = screen;
    window_.repaint_after(0);
}

// ---- What came from the service

void ClientWindow::announce_requests() {
    const auto has = [](const WindowState& state, const Request& request) {
        return std::ranges::count(state.requests, request.id, &Request::id) > 0;
    };
    // Answered or given up elsewhere: its notification would offer buttons for nothing.
    for (const Request& request : before_.requests)
        if (!has(state_, request)) notifications_.withdraw(request.id);

    const bool was_in_sight = std::exchange(in_sight_, window_.isVisible() && !window_.isMinimized());
    bool any = false;
    for (const Request& request : state_.requests) {
        if (has(before_, request)) {
            // A known request is told again only at the moment when the window goes out of sight.
            // If the person minimises it with a request waiting, he gets one notification, not one
            // a frame.
            if (was_in_sight && !in_sight_) notify_of(request);
            continue;
        }
        any = true;
        window_.alert(words_of(request) + u'\n' + to_qt(specialist_line(request)));
        if (!window_.isActiveWindow()) notify_of(request);
    }
    if (any) {
        view_.status = {};  // "Отказано" meant the one before
        come_forward();
    }
    // Set on the QWindow, as changing the flag on the widget would hide it. It goes again with the
    // last request.
    if (QWindow* window = window_.windowHandle()) window->setFlag(Qt::WindowStaysOnTopHint, !state_.requests.empty());
}

void ClientWindow::notify_of(const Request& request) {
    // Shown under the id of the request, by which the withdrawals find it.
    notifications_.show(request.id, {.title = QStringLiteral("Q-Zandrel Client"),
                                     .text = words_of(request),
                                     .buttons = {{"open", shown("Открыть запрос")}, {"deny", shown("Отклонить")}},
                                     .chosen =
                                         [this, id = request.id](const std::string& button) {
                                             // Any press but a refusal just brings up the window:
                                             // nobody is let in from a notification, where the
                                             // code can't be compared.
                                             if (button != "deny") return show();
                                             answer(command::ConsentAnswer{id, false, 0});
                                         },
                                     .stays = true});
}

void ClientWindow::announce_session() {
    // Only growth counts: from one session to two is announced, from two to one is not.
    if (state_.sessions.size() > before_.sessions.size())
        window_.alert(shown("Специалист подключён к этому ПК") + u'\n' +
                      to_qt(specialist_line(state_.sessions.back())));
}

void ClientWindow::announce_terminal() {
    // A question that stays the same from frame to frame is announced once.
    if (!state_.terminal || state_.terminal == before_.terminal) return;
    if (view_.screen != Screen::agreement) view_.screen = Screen::main;
    window_.alert(shown("Специалист просит разрешения запускать команды"));
    come_forward();
}

void ClientWindow::come_forward() {
    // Taken before the window moves. If it was already up for a guest, it remains so for a second
    // one; if the person had it in sight himself, it stays his and won't be hidden later.
    const bool was_away = came_for_guest_ || !in_sight_;
    leaving_ = false;
    window_.focus(0);  // what the person types now is meant for something else
    if (!window_.isActiveWindow()) place_.come_forward(is_desktop("GNOME"));
    came_for_guest_ = was_away;
    flash();
}

// A window that came up for him goes with him, once the person has turned to something else.
void ClientWindow::follow_guest() {
    // Something is left to read, or the person has gone to another screen: then the window stays
    // although the guest is gone.
    const bool tells = !state_.missed.empty() || state_.unread || view_.screen != Screen::main;
    if (came_for_guest_ && !has_guest(state_) && !tells && !window_.isActiveWindow()) hide();
}

// GNOME has no task bar: it would say that a window waits, and only seconds later what we have to say.
void ClientWindow::flash() {
    if (!is_desktop("GNOME")) QApplication::alert(&window_);
}

void ClientWindow::notify(const std::string& about, const QString& title, const QString& text) {
    notifications_.show(about, {.title = title, .text = text, .chosen = [this](const std::string&) { show(); }});
}

void ClientWindow::tell_of_chat() {
    if (window_.isActiveWindow()) notifications_.withdraw("chat");
    // Searched from the end, for the newest line that somebody else wrote.
    const auto line =
        std::find_if(state_.chat.rbegin(), state_.chat.rend(), [](const auto& line) { return !line.own; });
    // Only a rising count means a new message; it falls when the person reads.
    if (state_.unread <= before_.unread || line == state_.chat.rend()) return;
    const QString title = filled("{} — сообщение", specialist_name(line->sender)).shown(),
                  words = to_qt(first_chars(line->text, 160));
    window_.alert(title + u'\n' + words);
    if (window_.isActiveWindow()) return;
    notify("chat", title, words);
    flash();
}

void ClientWindow::tell_of_service() {
    // Compared by count and not by text, since the service may say the same thing twice.
    if (state_.said.count == before_.said.count) return;
    const Text text = of_service(state_.said.text);
    view_.status.set(window_, state_.said.problem ? StatusKind::error : StatusKind::information, text,
                     state_.said.file_came ? received_files : Text());
    if (!state_.said.file_came || window_.isActiveWindow()) return;
    // The press only sets a flag and wakes the window: opening the files needs a Ui, which exists
    // only while drawing.
    notifications_.show("file", {.title = QStringLiteral("Q-Zandrel Client"),
                                 .text = text.shown(),
                                 .buttons = {{"folder", shown(received_files)}},
                                 .chosen = [this](const std::string&) { open_files_ = true, window_.wake(); }});
}

void ClientWindow::follow_installer() {
    Installation& service = view_.installation;
    if (!service.running) {
        // Somebody may have installed it in a terminal.
        if (state_.linked && !before_.linked && !service.registered && lifecycle::service_installed()) service = {};
        return;
    }
    const auto outcome = installer_.outcome();
    // Still running. Nothing wakes the window when the installer ends, so it looks again in a
    // tenth of a second.
    if (!outcome) return window_.repaint_after(0.1);
    service.running = false;
    // Asked anew after a failure too, rather than taken from the outcome.
    service.registered = lifecycle::service_installed();
    if (!*outcome) {
        service.failure = outcome->error().text;
        diag("служба не установлена: {}", service.failure);
        if (!service.asks)
            view_.status.set(window_, StatusKind::error,
                             "Установка не завершена. Причина сохранена в результате установки");
        return;
    }
    // Forgets what was found at the start, including that the window had to ask for an
    // installation.
    service = {};
    link_.look_now();
    view_.status.set(window_, StatusKind::success, "Q-Zandrel установлен. Состояние автозапуска доступно в настройках");
    // Started from somewhere else, this copy ends with gives_way so that the installed one can
    // follow. A program that already runs from there, or with a folder of its own set, goes on.
    if (!platform::variable("QZ_CLIENT_DIR") && platform::own_image().parent_path() != setup::install_dir())
        QApplication::exit(gives_way);
}

void ClientWindow::follow_updates() {
    const bool visible = window_.isVisible(), was_visible = std::exchange(was_visible_, visible),
               came_up = visible && !was_visible;
    const bool server_is_back = state_.server_online && !before_.server_online;
    if (came_up) {
        // Each time the window comes up, the same version may be offered once more.
        offered_.clear();
        used_at_ = Clock::now();  // he is about to press something
    }
    // Emptied while the text is made, so it is told once.
    if (auto& newer = view_.installation.newer; came_up && !newer.empty())
        view_.status.set(
            window_, StatusKind::information,
            filled("Установлена версия {} — перезапустите Q-Zandrel, чтобы обновить окно", std::exchange(newer, {})));
    if (!visible || !state_.linked) return;
    const double due = updates_asked_at_ + ask_for_updates_every;
    // Zero means never asked. Asked at 100, the next check is due at 1900; a frame at 400 orders
    // one in 1500 seconds.
    if (came_up || server_is_back || updates_asked_at_ == 0 || window_.now >= due) {
        // Noted only when it went out, so a failed attempt doesn't cost half an hour.
        if (link_.send_if_linked(command::UpdateCheck{})) updates_asked_at_ = window_.now;
    } else {
        window_.repaint_after(due - window_.now);
    }
    // Clearing offered_ lets the question come back when the guest has gone.
    if (has_guest(state_) && std::exchange(view_.update, {})) offered_.clear();  // it would lie on what tells of him
    // Nor in the settings, where he types, or in the first steps: he would have to begin anew.
    const bool busy = has_guest(state_) || view_.screen != Screen::main || top_layer(state_, view_);
    if (busy || !state_.update || state_.update->state != event::UpdateNotice::offer || !state_.update->version) return;
    // Already asked about this version; closing the question doesn't bring it back in the next
    // frame.
    if (offered_ == *state_.update->version) return;
    // A question that comes up under his hand takes the press that was meant for what stood there.
    if (const double rests = elapsed(used_at_) / 1.0s; rests < hand_rests)
        return window_.repaint_after(hand_rests - rests);
    offered_ = *state_.update->version;
    view_.update = offered_update(offered_);
}

void ClientWindow::show_outside() {
    tray_.show(tray_facts(state_));
    // Must come first, as it renews end_seen_at_, which is read next.
    look_for_end();
    // Where the person sees the button that ends a session, and the code to compare, nothing need lie above the screen.
    const bool can_end = window_.now <= end_seen_at_ + 1 && !state_.input_off;
    auto banner = session_banner(state_);
    const bool compares = banner && !banner->codes.empty() && panel_hidden_;
    // The banner stays, even with the button in sight, while there are codes to compare and the
    // panel that shows them is hidden.
    if (can_end && !compares) banner.reset();
    banner_.show(std::move(banner));
    std::vector<std::string> names;
    // Without a link the sessions in state_ may be out of date, so no names are drawn.
    if (state_.linked) std::ranges::transform(state_.sessions, std::back_inserter(names), &Session::name);
    watermark_.show(names, banner_.takes(), window_);
}

void ClientWindow::look_for_end() {
    if (state_.sessions.empty()) {
        // Counts as seen while nobody is connected. A new session thus has a second for the first
        // look, and the banner doesn't flash up at its start.
        end_seen_at_ = window_.now;
        return;
    }
    // Other windows can cover the button without any event here, so frames are ordered for as long
    // as a session lasts.
    window_.repaint_after(0.5);
    // Limits the looks however many frames there are. It is less than the half second above, so
    // that the ordered frame isn't turned away.
    if (window_.now < looked_at_ + 0.4) return;
    looked_at_ = window_.now;
    // The window was hidden while keys could still be heard, and now they can't: hide() then
    // leaves it minimised, where Alt+Tab finds it.
    if (!window_.isVisible() && is_way_out()) hide();
    const QRect button = window_.place_of(QStringLiteral("end"));
    if (button.isEmpty() || !window_.isVisible() || window_.isMinimized()) return;
    // Qt counts in points, the screen in pixels: at a scale of 1.5, a button at 100 lies at 150.
    const double scale = window_.devicePixelRatioF();
    const platform::Rect pixels{int(button.x() * scale), int(button.y() * scale), int(button.width() * scale),
                                int(button.height() * scale)};
    // If it is covered, the old time stays and runs out, and the banner comes up.
    if (platform::in_view(system_id(window_), pixels)) end_seen_at_ = window_.now;
}

}  // namespace qz::desktop
