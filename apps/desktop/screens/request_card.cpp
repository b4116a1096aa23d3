// The question whether a specialist may come in. Only a click or Space on a button lets him: Enter, which a person may
// be typing for something else, does nothing here, and Escape only after a pause.
#include <QWindow>
#include <algorithm>
#include <cmath>

#include "desktop/screens/main_screen.h"
#include "desktop/screens/specialist.h"
#include "proto/policy.h"
#include "ui/bridge.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;
namespace policy = proto::policy;

// look_at_another has two uses: how recently another question must have been drawn for this one to
// count as following it, and the longest time that presses can put an answer off.
constexpr auto first_look = 1s, look_at_another = 3s;
constexpr auto another = "Это уже другой запрос";
constexpr double code_height = 81;    // with a code or without: nobody presses what has just moved
constexpr double room_for_all = 440;  // on lower screens code and choices need it

// Three cases share one height: the code is there, it will come only after the connection, or it
// is still awaited. In the last one state.can_let_in() is false and the buttons that allow stay
// disabled.
void code_card(Ui& ui, const Request& request, const WindowState& state) {
    const auto code = state.check_codes.find(request.id);
    if (code != state.check_codes.end())
        return check_code(ui, code->second.digits, "Сверьте код со специалистом. Пока вы не ответили, экран не виден.",
                          code_height);
    const bool comes_later = state.can_let_in(request);
    const Text text = comes_later ? code_comes_later : "вычисление ключей…";
    check_code_frame(ui, code_height, [&] {
        const QColor colour = palette().accent_text;
        ui.row([&] {
            if (!comes_later) label(ui, "Код сверки:", {.font = {13.5}, .colour = colour});
            label(ui, text, {.font = {comes_later ? 13.5 : 20.0, Weight::medium}, .colour = colour});
        });
        label(ui, "Пока вы не ответили, экран не виден.", {.font = {13}, .colour = colour});
    });
    if (comes_later) return tell_once(ui, text);
    const std::chrono::duration<double> left = request.code_awaited_until - Clock::now();
    // Counts as unsettled until shortly after the wait for the code ends. max() keeps a later time
    // that was_looked_at() may have set earlier in this drawing.
    ui.window.settles_at = std::max(ui.window.settles_at, ui.window.now + left.count() + 0.3);
}

// While the choice equals this, the main button speaks of control and let_in() sends a level; any
// other choice goes out as a mask.
constexpr std::uint32_t usual = policy::view | policy::control | policy::files | policy::clipboard;

// Key under which the choice of rights is remembered. A number or an address outlives the request,
// so who calls again finds his rights as they were left. Without either the id serves, and callers
// who can't be told apart don't share a choice.
std::string caller(const Request& request) {
    const std::string& from = request.lan ? request.address : request.number;
    return from.empty() ? request.id : from;
}

void rights_choice(Ui& ui, std::uint32_t& rights, bool enabled) {
    using enum policy::Right;
    const double half = (ui.width() - ui.gap) / 2;
    const auto box = [&](const Text& text, std::uint32_t right) {
        // no_sound is a right turned round: its box is ticked while the bit is clear. Flipping the
        // bit with ^= therefore suits both kinds of box.
        const bool on = right == no_sound ? !(rights & right) : rights & right;
        ui.column(half, [&] {
            if (check_row(ui, text, on, enabled)) rights ^= right;
        });
    };
    ui.row([&] {
        box("Мышь и клавиатура", control);
        box("Буфер обмена", clipboard);
    });
    ui.row([&] {
        box("Файлы", files);
        box("Звук", no_sound);
    });
}

// Whether somebody else's question stood here just now. He has hung up, or has his answer, and the person may be about
// to press a button there.
bool follows_another(Ui& ui, const Request& request) {
    struct Shown {
        Request request;
        Instant at;
        bool follows = false;
    };
    // Kept under one name for whichever request is drawn, so it still holds the previous one when
    // the next appears.
    Shown& shown = ui.keep<Shown>("shown");
    if (shown.request.id != request.id) {
        // The first question ever follows nobody, nor does a new call of the same specialist. `at`
        // is renewed at each drawing, so the time runs from when the other question was last in
        // sight. The alert comes once, as the ids are equal from the next drawing on.
        shown.follows = !shown.request.id.empty() && !same_specialist(shown.request, request) &&
                        elapsed(shown.at) < look_at_another;
        if (shown.follows) ui.window.alert(filled("{}: {}", text::tr(another), specialist_line(request)).shown());
    }
    shown.request = request;
    shown.at = Clock::now();
    return shown.follows;
}

}  // namespace

// Reads the choice by the same key as the card, so an answer given elsewhere carries the same
// rights. No entry at all means the usual ones.
Answer let_in(const Request& request, const View& view) {
    const auto chosen = view.rights_of_callers.find(caller(request));
    if (chosen == view.rights_of_callers.end() || chosen->second == usual)
        return command::ConsentAnswer{request.id, true, 0};
    return command::ConsentMask{request.id, true, chosen->second};
}

// Has to run before the buttons and the check for Escape. For a second after any key but Space and
// Escape it takes those two and Return away, so they find nothing to press. Tab counts as typing
// as well.
void take_typing(Ui& ui) {
    Instant& typed = ui.keep<Instant>("typed");
    const auto answers = [](const Event& event) { return event.key == Qt::Key_Space || event.key == Qt::Key_Escape; };
    for (const Event& event : ui.window.events)
        if (event.kind == Event::Kind::key && !answers(event)) typed = Clock::now();
    if (elapsed(typed) >= first_look) return;
    for (const int key : {Qt::Key_Space, Qt::Key_Escape, Qt::Key_Return}) ui.take_key(key);
}

bool was_looked_at(Ui& ui, bool follows) {
    struct Look {
        Instant since = Clock::now(), pressed = since;
        quint64 frame = 0;
    };
    Look& look = ui.keep<Look>("look");
    const QWindow* window = ui.window.windowHandle();
    const bool in_sight = window && window->isExposed();  // not hidden, minimised or on another desktop
    // Starts the wait again when the window can't be seen or the question was absent from the
    // frame before. A new Look has frame 0 and usually starts here too.
    if (!in_sight || ui.window.frame_number > look.frame + 1) look.since = look.pressed = Clock::now();
    look.frame = ui.window.frame_number;
    const auto left = [&] {
        // The shorter wait wins: one second since the last press that counted, or three since the
        // question appeared. With presses at 0.6, 1.2, 1.8 and 2.4 s the first would end at 3.4 s,
        // but the second ends at 3.
        return std::min(first_look - elapsed(look.pressed), look_at_another - elapsed(look.since));
    };
    const bool presses = std::ranges::count(ui.window.events, Event::Kind::press, &Event::kind) > 0;
    // A press after the wait is over must not renew it, or the click that gives the answer would
    // disable its own button.
    if (follows && presses && left() > 0s) look.pressed = Clock::now();
    const double seconds = std::chrono::duration<double>(left()).count();
    if (seconds <= 0) return true;
    ui.window.settles_at = ui.window.now + seconds + 0.1;
    // Nothing else may happen while the person just looks, so the frame that enables the buttons
    // is ordered here.
    ui.window.repaint_after(seconds);
    return false;
}

void request_card(Ui& ui, const Request& request, const WindowState& state, View& view) {
    const double left = std::chrono::duration<double>(request.declined_at - Clock::now()).count();
    // Rounded up, so 0.2 s still shows 1, and 0 appears only when the time is over.
    const int seconds = int(std::ceil(std::clamp(left, 0.0, 60.0)));
    ui.window.repaint_after(0.2);
    const bool low = ui.height() < room_for_all;

    // try_emplace() leaves an earlier choice alone. The reference leads into view, so what the
    // boxes change below is what let_in() reads in the same drawing.
    std::uint32_t& rights = view.rights_of_callers.try_emplace(caller(request), usual).first->second;

    // Stands outside the part named by the request's id, since it has to remember one request
    // while the next is drawn.
    const bool follows = follows_another(ui, request);

    std::optional<Answer> answer;
    ui.part(request.id, [&] {
        // was_looked_at() comes first on purpose: behind a false state.linked it would be skipped,
        // miss frames and begin its second anew once the link is back.
        const bool ready = was_looked_at(ui, follows) && state.linked;
        take_typing(ui);
        ui.take_key(Qt::Key_Return);
        // The key is taken before ready is asked, so an Escape that comes too early is used up and
        // doesn't decline later.
        if (ui.take_key(Qt::Key_Escape) && ready) answer = command::ConsentAnswer{request.id, false, 0};
        Frame frame = panel_frame();
        frame.border = palette().accent;
        frame.border_width = 1.5;
        frame.margin = {16, 16, 16, 16};
        const auto question = [&] {
            // Can't wrap below zero: the request that is drawn is itself in the list.
            const auto others = state.requests.size() - 1;
            label(ui,
                  follows  ? Text(another)
                  : others ? filled("Входящий запрос · ждут ещё {}", others)
                           : "Входящий запрос",
                  {.font = {13}, .colour = follows ? palette().warning : palette().accent_text});
            label(ui, as_is(specialist_name(request.name)),
                  {.font = {18, Weight::medium}, .colour = palette().text_strong, .cut = true});
            const std::string from = request.lan ? request.address : group_number(request.number);
            const std::string_view road = text::tr(request.lan ? "Локальная сеть" : "Через сервер");
            label(ui, from.empty() ? as_is(road) : filled("{} · {}", road, from), note());
            if (!request.invited.empty())
                label(ui, of_service(request.invited), {.font = {13}, .colour = palette().text_muted, .cut = true});
            ui.space(2);
            code_card(ui, request, state);
            ui.space(4);
            if (!state.linked) label(ui, "Восстанавливаем связь со службой…", {.colour = palette().warning});
            rights_choice(ui, rights, ready);
        };
        const auto buttons = [&] {
            ui.space(4);
            // Declining needs no code, so only the two buttons that allow wait for
            // state.can_let_in().
            const bool may_allow = ready && state.can_let_in(request);  // he reads the code first
            bool allow = button(ui, {.text = rights == usual ? "Разрешить управление" : "Разрешить выбранное",
                                     .kind = ButtonKind::primary,
                                     .enabled = may_allow,
                                     .width = ui.width(),
                                     .height = 46,
                                     .name = "allow",
                                     .font = {16, Weight::bold}});
            // Tests know it by this name too.
            if (qa_mode())
                allow |= ui.interact("custom", {}, {.name = QStringLiteral("custom"), .enabled = may_allow}).clicked;
            if (allow) answer = let_in(request, view);
            ui.row([&] {
                const double half = (ui.width() - ui.gap) / 2;
                if (button(ui, {.text = "Только просмотр", .enabled = may_allow, .width = half, .name = "view-only"})) {
                    // Of the choices above only the sound matters here. Level 1 can't say that it
                    // is off, so that case goes out as a mask; files, clipboard and control are
                    // left out either way.
                    if (rights & policy::no_sound)
                        answer = command::ConsentMask{request.id, true, policy::view | policy::no_sound};
                    else
                        answer = command::ConsentAnswer{request.id, true, 1};
                }
                if (button(ui, {.text = filled("{} ({} с)", text::tr("Отклонить"), seconds),
                                .kind = ButtonKind::danger_outline,
                                .enabled = ready,
                                .width = half,
                                .name = "deny"}))
                    answer = command::ConsentAnswer{request.id, false, 0};
            });
            if (!low) label(ui, "Esc — отклонить запрос", caption());
        };
        ui.frame(frame, [&] {
            // The buttons are drawn last but reached first by Tab, so one Tab and Space are enough
            // to allow.
            ui.scroll({.name = "question", .shrinks = true, .shade = palette().surface}, question,
                      [&] { ui.first_by_tab(buttons); });
        });
    });
    // Written only when there is an answer, so a later drawing doesn't wipe one that hasn't been
    // fetched.
    if (answer) view.done.answer = std::move(answer);
}

}  // namespace qz::desktop
