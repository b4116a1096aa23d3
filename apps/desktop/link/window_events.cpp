#include "desktop/link/window_events.h"

#include <algorithm>
#include <ranges>
#include <span>

#include "base/product.h"
#include "base/text.h"
#include "base/version.h"
#include "channel/commands.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "proto/policy.h"
#include "text/text.h"

namespace qz::desktop {
namespace {

constexpr std::size_t longest_name = 40, most_chat_lines = 400, most_missed = 3, most_codes = 100;

Request read_request(const event::ConsentRequest& news) {
    Request request{.id = news.session,
                    .number = specialist_number(news.text),
                    .lan = news.session.starts_with("lan-"),
                    .declined_at = Clock::now() + answered_within,
                    .code_awaited_until = Clock::now() + code_comes_within};
    for (std::string_view rest = news.text; !rest.empty();) {
        const auto line = next_line(rest);
        if (request.name.empty() && line.starts_with(sentence::connects)) {
            request.name = first_chars(trim(line.substr(sentence::connects.size())), longest_name);
        } else if (line.starts_with(sentence::local_network)) {
            const auto address = line.substr(sentence::local_network.size());
            request.address = trim(address.substr(0, address.find(" · ")));
            request.lan = true;
        } else if (line.starts_with(sentence::invited)) {
            request.invited = line;
        }
    }
    return request;
}

Session known_by(const event::IncomingSessionInfo& info) {
    return {.id = info.session,
            .name = info.name,
            .number = info.peer,
            .rights = info.rights,
            .lan = info.lan,
            .away = !info.connected};
}

auto find(auto& list, const auto& id, auto member) {
    const auto found = std::ranges::find(list, id, member);
    return found == list.end() ? nullptr : &*found;
}
bool contains(const std::vector<std::string>& list, const std::string& text) {
    return std::ranges::count(list, text) > 0;
}

template <class Command>
constexpr auto place_of = proto::IndexIn<Command, CommandSet::Variant>::value;

}  // namespace

void WindowEvents::note(std::string line) {
    if (!line.empty() && line != noted_) write_log(noted_ = std::move(line));
}

void WindowEvents::say(std::string text, bool problem) {
    if (text.empty()) return;
    state_.said = {state_.said.count + 1, text, problem, text.starts_with(sentence::file_came)};
    note(std::move(text));
}

void WindowEvents::end_of_conversation() {
    greeted_ = state_.linked = names_sessions_ = false;
    answered_.clear();
    answered_terminal_.reset();
    if (state_.update) state_.update->may_retry = false;
}

void WindowEvents::missed(const Request& request) {
    state_.missed.push_back({request, wall_now()});
    if (state_.missed.size() > most_missed) state_.missed.pop_front();
}

void WindowEvents::answered(const std::string& request) {
    auto& requests = state_.requests;
    const auto asked = std::ranges::find(requests, request, &Request::id);
    if (asked == requests.end()) return;
    answered_.push_back(std::move(*asked));
    requests.erase(asked);
}
void WindowEvents::answered_terminal(bool allowed) {
    answered_terminal_ = std::exchange(state_.terminal, std::nullopt);
    if (!allowed) answered_terminal_.reset();  // that is never refused
}

void WindowEvents::ask_again() {
    for (Request& request : std::exchange(answered_, {}))
        if (!find(state_.requests, request.id, &Request::id)) state_.requests.push_back(std::move(request));
    if (!state_.terminal) state_.terminal = std::exchange(answered_terminal_, std::nullopt);
}

// ---- The service and this PC

// It comes again whenever the number or the password changes. The lists that follow the first one tell which requests
// and sessions have outlived a break.
void WindowEvents::operator()(const event::Ready& news) {
    if (!std::exchange(greeted_, true)) {
        cut_off_ = state_.wishes.size();
        forget_what_goes_on();
        state_.update.reset();
        state_.auto_update.reset();
        state_.auto_update_problem.reset();
        state_.file_limit.reset();
    }
    state_.linked = true;
    state_.link_text = "Служба Q-Zandrel работает";
    state_.number = news.number;
    state_.password_set = news.password_set;
}

void WindowEvents::operator()(const event::Notice& news) {
    std::vector<std::string_view> lines;
    for (std::string_view rest = news.text; !rest.empty();) lines.push_back(next_line(rest));
    // What the notice is about stands below the product's name and this PC's number.
    const auto number =
        std::ranges::find_if(lines, [](std::string_view line) { return line.starts_with(sentence::number); });
    if (number != lines.end())
        lines.erase(lines.begin(), number + 1);
    else if (!lines.empty() && lines.front().starts_with("Q-Zandrel"))
        lines.erase(lines.begin());
    std::string text;
    for (auto line : lines) {
        line = trim(line);
        if (line == sentence::password_kept) state_.password_set = true;
        const bool about_number = line == sentence::made_from_image || line == sentence::others_had_access;
        if (about_number) state_.why_new = line;
        const bool road = line == sentence::road_direct || line == sentence::road_relayed;
        if (road) state_.path = line;
        // It stands beside the number; the specialist's business; and the end of one who was never let in.
        if (about_number || road || line == sentence::control_open ||
            (line.starts_with(sentence::session_closed) && !std::exchange(left_, false)))
            note(std::string(line));
        else if (!line.empty())
            text += (text.empty() ? "" : " · ") + std::string(line);
    }
    say(std::move(text));
}

void WindowEvents::operator()(const event::StatusLine& news) {
    const auto text = trim(news.text);
    if (text.starts_with(sentence::in_session)) return began(text.substr(sentence::in_session.size()));
    if (text == sentence::recorded) state_.recorded = true;
    if (text == sentence::not_recorded) state_.recorded = false;
    if (text == sentence::input_off) state_.input_off = true;
    if (text == sentence::input_on) state_.input_off = false;
    if (text == sentence::seen) state_.unseen.clear();
    if (text == sentence::idle) state_.idle_since = Clock::now();
    if (text.starts_with(sentence::device_refused)) {
        const auto device = text.substr(sentence::device_refused.size());
        state_.refused_device = device.substr(0, device.find(' '));
    }
    if (text.starts_with(sentence::unseen)) return note(state_.unseen = text);  // the panel says it all the time
    if (text.starts_with(sentence::file_lies)) return note(std::string(text));  // sentence::file_came has told of it
    say(text == sentence::input_off ? own_input_off : std::string(text));
}

// Before this window was there. What it has seen itself stays: chosen files go by that (screens/chat.cpp).
void WindowEvents::began(std::string_view seconds_ago) {
    const auto seconds = to_number<std::uint32_t>(seconds_ago.substr(0, seconds_ago.find(' ')));
    const auto since = Clock::now() - std::chrono::seconds(seconds.value_or(0));
    if (since + 2s < state_.in_session_since) state_.in_session_since = since;
}

void WindowEvents::forget_what_goes_on() {
    state_.recorded = state_.input_off = false;
    state_.unseen.clear();
    state_.files_on_their_way.clear();
}

void WindowEvents::operator()(const event::LinkState& news) {
    state_.lan_addresses = news.addresses;
    state_.listening_port = news.port;
    state_.listening = news.listening;
    state_.server_online = news.server_up;
}

void WindowEvents::operator()(const event::UpdateNotice& news) {
    if (news.component != std::uint8_t(Role::Client)) return;
    UpdateOffer offer{
        .version = news.offered, .note = news.note, .size = news.size, .state = news.state, .progress = news.progress};
    if (offer.state == event::UpdateNotice::offer && offer.version &&
        !is_newer(*offer.version, product::client.version)) {
        offer.state = event::UpdateNotice::no_offer;
        offer.version.reset();
    }
    state_.update = std::move(offer);
}

void WindowEvents::operator()(const event::Outcome& news) {
    const auto wish = std::ranges::find_if(state_.wishes, [&](const Wish& wish) {
        return wish.command == news.command && wish.outcome == Outcome::waits;
    });
    if (wish != state_.wishes.end()) wish->outcome = news.error ? Outcome::refused : Outcome::done;
    if (!news.error) return;
    if (news.command == place_of<command::ConsentAnswer> || news.command == place_of<command::ConsentMask> ||
        news.command == place_of<command::TerminalConsent>)
        ask_again();
    say(*news.error, true);
}

// ---- People

void WindowEvents::operator()(const event::ConsentRequest& news) {
    left_ = false;
    auto request = read_request(news);
    auto& requests = state_.requests;
    std::erase_if(requests,
                  [&](const Request& other) { return other.id != request.id && same_specialist(other, request); });
    if (find(requests, request.id, &Request::id)) return;
    state_.check_codes.erase(request.id);  // the service tells it again
    requests.push_back(std::move(request));
}

void WindowEvents::operator()(const event::WaitingRequests& news) {
    const auto gone = [&](const Request& request) {
        return !find(news.rows, request.id, &proto::AddressRow::public_id);
    };
    std::erase_if(state_.requests, [&](const Request& request) { return gone(request) && (missed(request), true); });
    std::erase_if(answered_, gone);
}

void WindowEvents::operator()(const event::LiveSessions& news) {
    // The settings have come before it.
    for (Wish& wish : std::span(state_.wishes).first(std::exchange(cut_off_, 0)))
        if (wish.outcome == Outcome::waits) wish.outcome = Outcome::lost;
    const auto runs = [&](const std::string& id) { return contains(news.sessions, id); };
    std::vector<Session> sessions;
    for (const auto& id : news.sessions) {
        if (const auto* info = find(details_, id, &event::IncomingSessionInfo::session))
            sessions.push_back(known_by(*info));
        else if (const auto* known = find(state_.sessions, id, &Session::id))
            sessions.push_back(*known);
        else if (const auto* asked = find(state_.requests, id, &Request::id))
            sessions.push_back({.id = id, .name = asked->name, .number = asked->number, .lan = asked->lan});
        else
            sessions.push_back({.id = id});
    }
    if (sessions.empty()) {
        state_.path.reset();
        state_.idle_since.reset();
        forget_what_goes_on();
        if (!state_.sessions.empty()) state_.session_ended = true;
    } else {
        if (state_.sessions.empty()) state_.in_session_since = Clock::now();
        state_.session_ended = false;
    }
    for (const Session& session : state_.sessions) {
        if (runs(session.id)) continue;
        state_.check_codes.erase(session.id);
        left_ = true;
    }
    for (auto& [id, code] : state_.check_codes)  // it may have come long before he typed the password
        if (code.shown_until != Instant() && runs(id) && !find(state_.sessions, id, &Session::id))
            code.shown_until = Clock::now() + code_compared_within;
    state_.sessions = std::move(sessions);
    std::erase_if(state_.requests, [&](const Request& request) { return runs(request.id); });
    std::erase_if(state_.missed, [&](const MissedRequest& request) { return runs(request.id); });
    std::erase_if(state_.chat, [&](const ChatLine& line) { return !runs(line.session); });
    if (state_.chat.empty()) state_.unread = 0;
    if (state_.terminal && !runs(state_.terminal->session)) state_.terminal.reset();
}

void WindowEvents::operator()(const event::IncomingSessions& news) {
    details_ = news.sessions;
    for (Session& session : state_.sessions)
        if (const auto* info = find(details_, session.id, &event::IncomingSessionInfo::session))
            session = known_by(*info);
    if (answered_terminal_)
        if (const auto* session = find(state_.sessions, answered_terminal_->session, &Session::id);
            !session || session->rights & proto::policy::terminal)
            answered_terminal_.reset();
}

void WindowEvents::operator()(const event::SpecialistName& news) {
    if (news.name.empty()) return;
    if (auto* session = find(state_.sessions, news.session, &Session::id)) session->name = news.name;
    if (auto* request = find(state_.requests, news.session, &Request::id)) request->name = news.name;
}

void WindowEvents::operator()(const event::Scoped& news) {
    const auto* code = std::get_if<event::CheckCode>(&*news.event);
    if (!code) return;
    if (!std::exchange(names_sessions_, true))
        for (const Request& request : state_.requests) state_.check_codes.erase(request.id);  // these were guesses
    keep_code(news.scope, code->code);
}

void WindowEvents::operator()(const event::CheckCode& news) {
    if (!names_sessions_ && state_.requests.size() == 1) keep_code(state_.requests.front().id, news.code);
}

void WindowEvents::keep_code(const std::string& session, const std::string& digits) {
    auto& codes = state_.check_codes;
    // Whoever never gets in can call over and over.
    if (codes.size() >= most_codes)
        std::erase_if(codes, [&](const auto& known) {
            return !find(state_.sessions, known.first, &Session::id) &&
                   !find(state_.requests, known.first, &Request::id);
        });
    const auto [code, is_new] = codes.try_emplace(session);
    if (!is_new && code->second.digits == digits) return;
    const bool reads_it = find(state_.requests, session, &Request::id);
    code->second = {digits, reads_it ? Instant() : Clock::now() + code_compared_within};
}

void WindowEvents::operator()(const event::TerminalAsk& news) {
    if (state_.terminal && state_.terminal->session == news.session && state_.terminal->request == news.request) return;
    state_.terminal = {news.session, news.request, Clock::now() + terminal_answered_within};
    note("Запрос фонового управления терминалом: требуется отдельное разрешение");
}

void WindowEvents::operator()(const event::Chat& news) {
    ChatLine line{
        .session = news.session, .own = news.own, .text = news.text, .at = wall_now(), .number = ++chat_lines_};
    if (!news.own) {
        const auto* session = find(state_.sessions, news.session, &Session::id);
        line.sender = !news.name.empty() ? news.name : session ? session->name : "";
        if (line.sender.empty()) line.sender = "Специалист";
        ++state_.unread;
    }
    state_.chat.push_back(std::move(line));
    if (state_.chat.size() > most_chat_lines) state_.chat.pop_front();
}

// After a break it tells again what the window mostly knows.
void WindowEvents::operator()(const event::ChatHistory& news) {
    std::vector<ChatLine> known;
    std::erase_if(state_.chat, [&](ChatLine& line) {
        return line.session == news.session && (known.push_back(std::move(line)), true);
    });
    auto next = known.begin();
    for (const auto& [own, text] : news.lines) {
        const auto same =
            std::find_if(next, known.end(), [&](const ChatLine& line) { return line.own == own && line.text == text; });
        ChatLine line{
            .session = news.session, .sender = own ? "" : news.peer, .own = own, .text = text, .number = ++chat_lines_};
        if (same != known.end()) {
            line.at = same->at;
            line.number = same->number;
            next = same + 1;
        }
        state_.chat.push_back(std::move(line));
    }
    while (state_.chat.size() > most_chat_lines) state_.chat.pop_front();
}

void WindowEvents::operator()(const event::FileProgress& news) {
    auto& files = state_.files_on_their_way;
    const bool is_new = !contains(files, news.name);
    if (news.finished) {
        std::erase(files, news.name);
        note(text::format(
            news.ok ? "{} получен" : "{}: передача не удалась — попросите специалиста отправить файл ещё раз",
            news.name));
    } else if (is_new) {
        files.push_back(news.name);
        note(text::format("Получаю файл {}…", news.name));
    }
}

}  // namespace qz::desktop
