// What the specialist's program wants to know of other PCs, or has them do, without a session.
#include "base/text.h"
#include "host/commands/commands.h"
#include "host/sessions/notices.h"
#include "lan/wake.h"
#include "platform/files.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;

constexpr std::size_t longest_number = 32;
constexpr auto facts_patience = 4s;
constexpr int asked_at_once = 16;             // for each user
constexpr std::size_t most_waiting = 10'000;  // for each user: more than an address book has

event::HostInfo facts(std::string number, const std::optional<Result<proto::Wire>>& answer) {
    event::HostInfo facts{std::move(number), {}, 0, {}};
    if (!answer) return facts;
    if (const auto* found = *answer ? std::get_if<wire::HostInfoResp>(&**answer) : nullptr) {
        facts.info = found->info;
        facts.age_secs = found->age_secs;
        return facts;
    }
    // The server knows nothing of that PC, or keeps no facts at all.
    const auto reason = refusal(*answer);
    if (reason != proto::wire::unknown_request && reason != proto::wire::no_facts) facts.error = reason;
    return facts;
}

Task<> ask_for_facts(Host& host, std::uint32_t user) {
    auto& questions = host.questions[user];
    ++questions.under_way;
    while (!questions.waiting.empty()) {
        auto number = std::move(questions.waiting.front());
        questions.waiting.pop_front();
        const auto answer = co_await within(facts_patience, host.server.call(wire::HostInfoReq{number}));
        fanout_admin(host.programs, user, facts(std::move(number), answer));
    }
    --questions.under_way;
}

// The network card's address that the PC with the number told in an earlier session.
Result<wake::Mac> known_mac(const platform::Path& state_dir, std::string_view number) {
    const auto digits = proto::digits9(number);
    if (!digits) return fail("нет номера");
    const auto stored = platform::read_plain_file(state_dir / "wake" / *digits, 7);
    if (!stored) return fail("адрес для пробуждения ещё не известен. Он появляется после сеанса с этим компьютером.");
    wake::Mac mac;
    if (stored->size() != mac.size()) return fail("адрес для пробуждения повреждён");
    std::ranges::copy(*stored, mac.begin());
    return mac;
}

// Twelve hexadecimal digits, whatever stands between them.
std::optional<wake::Mac> parse_mac(std::string_view text) {
    std::string digits;
    for (const char c : text)
        if (std::isxdigit(static_cast<unsigned char>(c))) digits += c;
    wake::Mac mac;
    if (digits.size() != 2 * mac.size()) return std::nullopt;
    for (std::size_t i = 0; i < mac.size(); ++i) std::from_chars(&digits[2 * i], &digits[2 * i] + 2, mac[i], 16);
    return mac;
}

void wake_up(Host& host, const HostCmd& from, const Result<wake::Mac>& mac) {
    const auto sent = mac ? wake::send_magic(host.loop, *mac) : fail(mac.error());
    notify_admin(host, from.user(), sent ? "Пакет пробуждения отправлен в эту сеть" : sent.error().text);
}

}  // namespace

void run(Host& host, const HostCmd& from, command::HostInfo& wish) {
    std::string number(trim(wish.target));
    if (number.empty() || number.size() > longest_number)
        return fanout_admin(host.programs, from.user(), event::HostInfo{std::move(number), {}, 0, "номер не подходит"});
    auto& [waiting, under_way] = host.questions[from.user()];
    if (std::ranges::count(waiting, number)) return;  // all programs of his hear the answer
    if (waiting.size() >= most_waiting)
        return fanout_admin(host.programs, from.user(),
                            event::HostInfo{std::move(number), {}, 0, "слишком много запросов сразу"});
    waiting.push_back(std::move(number));
    if (under_way < asked_at_once) host.tasks.spawn("facts", ask_for_facts(host, from.user()));
}

Task<> run(Host& host, const HostCmd& from, command::Journal&) {
    auto answer = co_await host.server.call(wire::JournalList{});
    if (auto* journal = answer ? std::get_if<wire::Journal>(&*answer) : nullptr)
        fanout_admin(host.programs, from.user(), event::Journal{std::move(journal->lines)});
    else
        notify_admin(host, from.user(), refusal(answer, "Журнал не ответил"));
}

Task<> run(Host& host, const HostCmd& from, command::InviteCreate&) {
    const auto* seat = seat_of(host, from);
    if (!seat || seat->lan) {
        notify_admin(host, from.user(), "Приглашение: пригласить можно только в открытый сеанс через сервер");
        co_return;
    }
    auto answer = co_await host.server.call(wire::InviteCreate{seat->session});
    if (auto* invitation = answer ? std::get_if<wire::InviteCreated>(&*answer) : nullptr)
        fanout_admin(host.programs, from.user(),
                     event::Invitation{std::move(invitation->code.reveal()), invitation->ttl_secs});
    else
        notify_admin(host, from.user(), fmt::format("Приглашение: {}", refusal(answer)));
}

void run(Host& host, const HostCmd& from, command::Wake& wish) {
    wake_up(host, from, known_mac(host.cfg.state_dir, wish.target));
}

void run(Host& host, const HostCmd& from, command::WakeLan& wish) {
    if (const auto mac = parse_mac(wish.target))
        wake_up(host, from, *mac);
    else
        notify_admin(host, from.user(), "MAC-адрес не разобран");
}

}  // namespace qz::host
