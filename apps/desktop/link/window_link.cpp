#include "desktop/link/window_link.h"

#include <algorithm>
#include <mutex>

#include "base/product.h"
#include "channel/program/service_link.h"
#include "channel/program/update_retry.h"
#include "desktop/link/presence.h"
#include "desktop/link/window_events.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "lan/addresses.h"
#include "text/text.h"

namespace qz::desktop {
namespace {

constexpr Clock::duration shortest_pause = 250ms, longest_pause = 1s;
constexpr Clock::duration longest_misfit_pause = 60s;  // with a service of another version
constexpr auto look_every = 8s;                        // whether the service runs, while there is no link
constexpr auto restoring = "Восстанавливаем связь со службой…",
               denied = "Служба не приняла это окно — закройте и запустите программу снова";

}  // namespace

// All of it happens in turns on the link's thread. Each turn says when the next one is due; news, and what other
// threads want, bring it forward.
struct WindowLink::Keeper {
    explicit Keeper(std::function<void()> changed) : changed(std::move(changed)) {}

    const std::function<void()> changed;
    mutable std::mutex gate;
    WindowState state;  // behind the gate, as is
    WindowEvents events{state};

    // Of the link's thread
    Timer* next_turn = nullptr;
    bool ending = false;
    bool talking = false, accepted = false, accepted_before = false;
    Instant next_look;
    std::optional<std::string> obstacle;
    Clock::duration pause = shortest_pause, misfit_pause = longest_pause;
    Instant next_try;
    std::string logged;
    std::uint64_t offers = 0;  // of updates

    ServiceLink service{[this] { take_turn(); }};  // last: its thread uses all the others

    void take_turn() {
        if (next_turn) next_turn->cancel();
    }
    void from_outside(auto what) {
        asio::post(service.loop(), [this, what] {
            what();
            take_turn();
        });
    }
    void change(auto how) {
        {
            const std::lock_guard lock(gate);
            how();
        }
        changed();
    }

    Task<> run() {
        Timer timer(service.loop());
        TaskGroup questions(service.loop());
        next_turn = &timer;
        // The service tells them later, and again whenever they change.
        change([&, addresses = lan::local_addrs()] { state.lan_addresses = addresses; });
        while (!ending) {
            const auto closed = hear(questions);
            const auto answer_due = decline_unanswered();
            timer.expires_at(std::min(answer_due, closed ? keep_in_touch(*closed) : Instant::max()));
            co_await timer.async_wait(as_value);
        }
        next_turn = nullptr;
        co_await questions.end();
    }

    // Why there is no conversation; nothing while there is one.
    std::optional<std::string> hear(TaskGroup& questions) {
        const auto status = service.status();
        const auto news = service.take_events();
        if (!news.empty())
            change([&] {
                for (const ServiceEvent& event : news) std::visit(events, event);
            });
        for (const ServiceEvent& event : news) {
            if (std::holds_alternative<event::Ready>(event) && !std::exchange(accepted, true)) {
                service.send(command::AutoUpdateGet{});
                service.send(command::FileLimitGet{});
            }
            if (std::holds_alternative<event::Denied>(event)) obstacle = denied;
            if (const auto* notice = std::get_if<event::UpdateNotice>(&event);
                notice && notice->component == std::uint8_t(Role::Client)) {
                ++offers;
                if (notice->state == event::UpdateNotice::failed && notice->offered)
                    questions.spawn("повтор обновления", ask_about_retry(*notice->offered, offers));
            }
        }
        if (status.phase != ServiceLink::Status::closed) return std::nullopt;
        return status.reason;
    }

    Task<> ask_about_retry(std::string version, std::uint64_t offer) {
        const auto endpoint = resolve_endpoint();
        if (!endpoint) co_return;
        const auto answer = co_await ask_update_retry(service.loop(), *endpoint, version);
        const bool allowed = answer.allowed && answer.component == std::uint8_t(Role::Client) && answer.text == version;
        if (offer == offers)
            change([&] {
                if (state.update) state.update->may_retry = allowed;
            });
    }

    // When the next one is due.
    Instant decline_unanswered() {
        const auto now = Clock::now();
        auto due = Instant::max();
        bool declined = false;
        std::unique_lock lock(gate);
        std::erase_if(state.requests, [&](Request& request) {
            const bool over = now >= request.declined_at;
            if (over && state.linked) {
                service.send(command::ConsentAnswer{request.id, false, 0});
                events.missed(request);
                events.note(text::format("Подключение отклонено по истечении {} секунд", answered_within.count()));
                return declined = true;
            }
            if (over) request.declined_at = now + answered_within;
            due = std::min(due, request.declined_at);
            return false;
        });
        const bool expired = state.terminal && now >= state.terminal->expires_at;
        if (expired) state.terminal.reset();
        if (state.terminal) due = std::min(due, state.terminal->expires_at);
        lock.unlock();
        if (declined || expired) changed();
        return due;
    }

    // Begins the next conversation when it is time; says when that will be.
    Instant keep_in_touch(const std::string& reason) {
        if (std::exchange(talking, false)) part(reason);
        const auto now = Clock::now();
        if (now < next_try) return next_try;
        if (now >= next_look && !platform::variable("QZ_LOCAL_ADDR")) {
            next_look = now + look_every;
            obstacle = make_sure_service_runs();
        }
        const auto endpoint = resolve_endpoint();
        if (!endpoint) {
            show(endpoint.error().text);
            return next_try = now + longest_pause;
        }
        talking = true;
        service.connect(*endpoint);
        return Instant::max();
    }

    void part(const std::string& reason) {
        if (reason == ServiceLink::other_version) {
            accepted = false;
            next_try = Clock::now() + misfit_pause;
            misfit_pause = std::min(2 * misfit_pause, longest_misfit_pause);
            return show(reason);
        }
        misfit_pause = longest_pause;
        if (std::exchange(accepted, false)) {
            accepted_before = true;
            next_look = {};
            obstacle.reset();
            pause = shortest_pause;
        } else {
            pause = std::min(2 * pause, longest_pause);
        }
        next_try = Clock::now() + pause;
        ++offers;
        if (auto problem = recent_service_problem()) obstacle = std::move(problem);
        show(obstacle ? *obstacle : accepted_before ? restoring : reason);
    }

    void show(const std::string& text) {
        if (text != restoring && std::exchange(logged, text) != text) diag("{}", text);
        if (!state.linked && state.link_text == text) return;  // nobody else writes these
        change([&] {
            events.end_of_conversation();
            state.link_text = text;
        });
    }

    bool answer(auto answer) {
        {
            const std::lock_guard lock(gate);
            const auto asked = std::ranges::find(state.requests, answer.request, &Request::id);
            if (!state.linked || asked == state.requests.end()) return false;
            events.answered(answer.request);
            service.send(std::move(answer));
        }
        changed();
        return true;
    }
};

WindowLink::WindowLink(std::function<void()> changed) : keeper_(std::make_unique<Keeper>(std::move(changed))) {
    spawn(keeper_->service.loop(), "связь со службой", keeper_->run());
}
WindowLink::~WindowLink() {
    keeper_->from_outside([keeper = keeper_.get()] { keeper->ending = true; });
}

WindowState WindowLink::state() const {
    const std::lock_guard lock(keeper_->gate);
    return keeper_->state;
}

void WindowLink::send(ClientCommand command) { keeper_->service.send(std::move(command)); }
std::size_t WindowLink::send_if_linked(ClientCommand command) {
    const std::lock_guard lock(keeper_->gate);
    auto& state = keeper_->state;
    if (!state.linked) return 0;
    state.wishes.push_back({std::uint32_t(command.index())});
    keeper_->service.send(std::move(command));
    return state.wishes.size();
}
bool WindowLink::answer(command::ConsentAnswer answer) { return keeper_->answer(std::move(answer)); }
bool WindowLink::answer(command::ConsentMask answer) { return keeper_->answer(std::move(answer)); }
bool WindowLink::answer(command::TerminalConsent answer) {
    if (!send_if_linked(answer)) return false;
    keeper_->change([&] { keeper_->events.answered_terminal(answer.allow); });
    return true;
}

void WindowLink::look_now() {
    keeper_->from_outside([keeper = keeper_.get()] { keeper->next_look = keeper->next_try = {}; });
}

void WindowLink::chat_seen() {
    keeper_->change([&] { keeper_->state.unread = 0; });
}
void WindowLink::missed_seen() {
    keeper_->change([&] { keeper_->state.missed.clear(); });
}
void WindowLink::hide_session_ended() {
    keeper_->change([&] { keeper_->state.session_ended = false; });
}

}  // namespace qz::desktop
