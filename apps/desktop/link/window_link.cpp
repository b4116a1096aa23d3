#include "desktop/link/window_link.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <ranges>

#include "base/text.h"
#include "channel/program/service_link.h"
#include "diag/tasks.h"

namespace qz::desktop {
namespace {

constexpr auto answered_within = 60s, pause_between = 1s;

Request request_of(const event::ConsentRequest& news) {
    Request request{.id = news.session, .text = news.text, .declined_at = Clock::now() + answered_within};
    for (const auto part : std::views::split(news.text, '\n')) {
        const auto line = trim({part.begin(), part.end()});
        constexpr std::string_view connects = "Подключается ", local = "Локальная сеть: ";
        if (request.name.empty() && line.starts_with(connects)) {
            request.name = first_chars(trim(line.substr(connects.size())), 40);
            continue;
        }
        if (line.starts_with(local)) {
            request.lan = true;
            request.address = line.substr(local.size(), line.find(" · ") - local.size());
        }
        std::string digits;
        std::ranges::copy_if(line, std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
        if (!request.name.empty() && request.number.empty() && digits.size() == 9) request.number = digits;
    }
    return request;
}

void apply(WindowState& state, const event::Ready& news) {
    state.linked = true;
    state.link_text = "Служба Q-Zandrel работает";
    state.number = news.number;
    state.password_set = news.password_set;
}
void apply(WindowState& state, const event::LinkState& news) { state.server_online = news.server_up; }
void apply(WindowState& state, const event::ConsentRequest& news) {
    if (!std::ranges::count(state.requests, news.session, &Request::id)) state.requests.push_back(request_of(news));
}
void apply(WindowState& state, const event::LiveSessions& news) {
    std::erase_if(state.requests, [&](const auto& request) { return std::ranges::count(news.sessions, request.id); });
    std::vector<Session> sessions;
    for (const auto& id : news.sessions) {
        const auto known = std::ranges::find(state.sessions, id, &Session::id);
        sessions.push_back(known == state.sessions.end() ? Session{.id = id} : *known);
    }
    state.sessions = std::move(sessions);
}
void apply(WindowState& state, const event::SpecialistName& news) {
    for (Session& session : state.sessions)
        if (session.id == news.session) session.name = news.name;
}
void apply(WindowState&, const auto&) {}

}  // namespace

struct WindowLink::Keeper {
    std::function<void()> changed;
    mutable std::mutex gate;
    std::condition_variable woken;
    WindowState state;
    bool news = true;
    ServiceLink service{[this] { wake(); }};
    std::jthread thread;  // last: it uses all the others

    void wake() {
        std::lock_guard lock(gate);
        news = true;
        woken.notify_one();
    }

    void run(const std::stop_token& stop) {
        Instant tried;
        while (!stop.stop_requested()) {
            const auto status = service.status();
            auto events = service.take_events();
            std::unique_lock lock(gate);
            for (const auto& event : events) std::visit([&](const auto& news) { apply(state, news); }, event);
            if (status.phase == ServiceLink::Status::closed) {
                state.linked = false;
                if (!status.reason.empty()) state.link_text = status.reason;
            }
            lock.unlock();
            changed();
            lock.lock();
            if (status.phase == ServiceLink::Status::closed) {
                woken.wait_for(lock, tried + pause_between - Clock::now(), [&] { return stop.stop_requested(); });
                tried = Clock::now();
                if (const auto endpoint = resolve_endpoint()) service.connect(*endpoint);
            }
            woken.wait(lock, [&] { return news || stop.stop_requested(); });
            news = false;
        }
    }

    template <class Command>
    bool answer(Command command) {
        std::lock_guard lock(gate);
        const auto asked = std::ranges::find(state.requests, command.request, &Request::id);
        if (!state.linked || asked == state.requests.end()) return false;
        state.requests.erase(asked);
        service.send(std::move(command));
        changed();
        return true;
    }
    void change(auto change) {
        std::lock_guard lock(gate);
        change(state);
        changed();
    }
};

WindowLink::WindowLink(std::function<void()> changed) : keeper_(std::make_unique<Keeper>()) {
    keeper_->changed = std::move(changed);
    keeper_->thread =
        start_thread("связь со службой", [keeper = keeper_.get()](std::stop_token stop) { keeper->run(stop); });
}
WindowLink::~WindowLink() {
    keeper_->thread.request_stop();
    keeper_->wake();
}

WindowState WindowLink::state() const {
    std::lock_guard lock(keeper_->gate);
    return keeper_->state;
}
void WindowLink::send(ClientCommand command) { keeper_->service.send(std::move(command)); }
bool WindowLink::send_if_linked(ClientCommand command) {
    if (!state().linked) return false;
    send(std::move(command));
    return true;
}
bool WindowLink::answer(command::ConsentAnswer answer) { return keeper_->answer(std::move(answer)); }
bool WindowLink::answer(command::ConsentMask answer) { return keeper_->answer(std::move(answer)); }
void WindowLink::look_now() { keeper_->wake(); }

void WindowLink::log(std::string line) {
    keeper_->change([&](WindowState& state) { state.events.push_back(std::move(line)); });
}
void WindowLink::chat_seen() {
    keeper_->change([](WindowState& state) { state.unread = 0; });
}
void WindowLink::hide_session_ended() {
    keeper_->change([](WindowState& state) { state.session_ended = false; });
}
void WindowLink::terminal_answered() {
    keeper_->change([](WindowState& state) { state.terminal.reset(); });
}

}  // namespace qz::desktop
