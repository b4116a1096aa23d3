#include "host/commands/hand_out.h"

#include "base/text.h"
#include "host/commands/commands.h"
#include "host/sessions/access.h"
#include "host/sessions/linked_keys.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "lan/trust.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

using Target = HandOutState::Target;
using Door = Target::Door;
namespace control = proto::control;
namespace wire = proto::wire;

constexpr std::size_t most_targets = 40, at_once = HandOutState::at_once;
constexpr auto patience = question_stands + 15s;  // with a PC that owes an answer: a person may be asked there
constexpr auto agreement_limit = 10s;
constexpr auto knock_every = 2s;  // until it lets the file in: on a direct road messages get lost
constexpr auto turn_period = 40ms, sending_period = 3ms;
constexpr auto opening_limit = 10s;  // of the file
constexpr auto again_after = 10s;    // until a PC that could not be reached is called once more
constexpr auto long_enough = 3min;   // such a PC is called for so long at least
constexpr auto long_silence = 3s;    // of a PC that is hardly there any more

void say(Host& host, std::uint32_t user, std::string_view number, std::string_view text) {
    tell_admin(host, user, fmt::format("{}: {}", proto::grouped_number(number), text));
}
void say(Host& host, const Target& target, std::string_view text) { say(host, target.user, target.number, text); }

// It is called no more.
void conclude(Host& host, HandOutState& run, const std::string& number, std::string_view outcome) {
    say(host, run.user, number, outcome);
    std::erase_if(run.missed, [&](const auto& pc) { return pc.number == number; });
}

Result<std::deque<std::string>> numbers_of(const std::vector<std::string>& targets) {
    std::deque<std::string> numbers;
    for (const auto& target : targets) {
        auto number = proto::digits9(target);
        // The digits of an address may be the number of another PC.
        if (!number || target.contains('.')) return fail("в списке есть не номер");
        if (std::ranges::find(numbers, *number) == numbers.end()) numbers.push_back(std::move(*number));
    }
    if (numbers.empty()) return fail("нет номеров");
    if (numbers.size() > most_targets) return fail("не больше 40 компьютеров за один раз");
    return numbers;
}

transfer::OlderSend send_file(Host& host, const HandOutState& run, Target& target) {
    const transfer::Report report{
        [&host, user = run.user, label = proto::grouped_number(target.number)](event::FileProgress progress) {
            progress.name = fmt::format("{}: {}", label, progress.name);
            fanout_admin(host.programs, user, progress);
        },
        [](const std::string&) {}, [](const std::string&, std::uint64_t, bool) {}};
    const transfer::OlderSend::Peer peer{
        .send = [&path = target.path](
                    ByteView payload) { return path.send_channel(proto::Channel::legacy_files, payload); },
        .room = [&path = target.path] { return path.bulk_room(); },
        .heard = [&path = target.path] { return path.heard(); }};
    return {run.worker, peer, report, [file = run.file]() -> Result<transfer::Source> { return file; },
            [id = run.id](const transfer::Source& file) { return transfer::file_form(id, file); }};
}

// Nobody looks at the code of these sessions.
std::string_view doubt_about(const Host& host, const Target& target) {
    const auto& proof = *target.path.proof();
    if (target.password && proof.code.empty()) return "связь не защищена от подмены, пароль не отправлен";
    if (lan::is_another_device(host.cfg.state_dir, target.number, proof.device))
        return "отвечает другой ПК, чем раньше. Подключитесь к нему и сверьте код";
    return {};
}

// A PC that wants no password opens with the first thing that it says; that may get lost, though.
void knock(const Host& host, Target& target, Instant now) {
    const auto& path = target.path;
    if (target.door != Door::closed || !path.keyed() || !path.live() ||
        (target.knocked && now - *target.knocked < knock_every))
        return;
    if (!target.knocked) target.failure = doubt_about(host, target);
    if (!target.failure.empty()) return;
    if (std::exchange(target.knocked, now) && !target.password) {
        target.door = Door::open;
        return;
    }
    target.path.send_control(control::DropOnly{});
    if (target.password) target.path.send_control(control::AccessPassword{target.password->clone()});
}

// Before anybody is asked there: he reads what this session is for.
void announce(Host& host, Target& target) {
    if (!target.path.keyed() || std::exchange(target.announced, true)) return;
    auto sealed = target.path.seal_for_server(proto::pack<proto::ControlMessage>(control::DropOnly{}));
    host.tell_server(wire::RelayData{target.session, std::move(sealed)});
}

// The PC, not a person who is asked there, owes us something and has gone.
bool is_gone(const Target& target, Instant now) {
    return (target.password || target.door == Door::open) && elapsed(target.path.heard(), now) >= long_silence;
}

// False once the PC has got the file, or won't get it.
bool serve(Host& host, const HandOutState& run, Target& target, Instant now) {
    announce(host, target);
    if (target.failure.empty()) knock(host, target, now);
    if (!target.failure.empty()) return false;
    if (target.door != Door::open) {
        // Where a person is asked, some servers have the key agreed only afterwards.
        const bool may_be_asked = target.path.keyed() || !target.password;
        if (now - target.asked < (may_be_asked ? patience : agreement_limit)) return true;
        target.failure = "нет ответа";
        target.missed = !may_be_asked || is_gone(target, now);
        return false;
    }
    if (!target.file) target.file.emplace(send_file(host, run, target));
    const auto state = target.file->step(now);
    if (state == transfer::OlderSend::State::failed) {
        target.failure = target.file->failure();
        target.missed = is_gone(target, now);
    }
    return state == transfer::OlderSend::State::sending;
}

void on_control(Host& host, Target& target, const proto::ControlMessage& message) {
    if (std::holds_alternative<control::CodeNeeded>(message)) {
        if (target.door != Door::closed) return;
        target.door = Door::wants_code;
        target.asked = Clock::now();
        say(host, target, "нужен код доступа");
    } else if (const auto* refused = std::get_if<control::AccessRefused>(&message)) {
        target.failure = refused->code ? "Неверный код доступа" : "Неверный пароль доступа";
    } else if (!target.password || std::holds_alternative<control::Monitors>(message) ||
               std::holds_alternative<control::WakeAddress>(message) ||
               std::holds_alternative<control::LinkedKey>(message)) {
        target.door = Door::open;
    }
}

void on_opened(Host& host, Target& target, const std::optional<link::PathFollower::Opened>& opened) {
    if (!opened) return;
    if (opened->channel == proto::Channel::control) {
        if (const auto message = proto::unpack<proto::ControlMessage>(opened->payload))
            on_control(host, target, *message);
    } else if (opened->channel == proto::Channel::legacy_files && target.file) {
        const auto message = proto::unpack<proto::FileMsg>(opened->payload);
        if (message && std::holds_alternative<proto::file::Deny>(*message)) target.file->refused("файл не принят");
    } else if (opened->channel == proto::Channel::disk && target.file) {
        const auto message = proto::unpack<proto::DiskMsg>(opened->payload);
        if (const auto* have = message ? std::get_if<proto::disk::Have>(&*message) : nullptr)
            target.file->confirmed(*have);
        if (const auto* ack = message ? std::get_if<proto::disk::Ack>(&*message) : nullptr)
            target.file->confirmed(*ack);
        if (const auto* ahead = message ? std::get_if<proto::disk::Ahead>(&*message) : nullptr)
            target.file->confirmed(*ahead);
        if (const auto* failure = message ? std::get_if<proto::disk::Fail>(&*message) : nullptr)
            target.file->refused(without_controls(failure->text, " "));
    }
}

void lose(Target& target, std::string reason) {
    target.failure = std::move(reason);
    target.missed = true;
}

Task<> receive(Host& host, std::string session) {
    link::PathPacket packet;
    Bytes plain;
    while (auto* target = find_target(host.hand_outs, session)) {
        if (!co_await target->path.receive(packet)) co_return;
        if (!(target = find_target(host.hand_outs, session))) co_return;
        if (packet.kind == link::PathPacket::Kind::path_gone)
            lose(*target, "связь оборвалась");
        else
            on_opened(host, *target, target->path.take_channel(packet, plain));
    }
}

void call_again(Host& host, HandOutState& run, const std::string& number, std::string reason) {
    auto& missed = run.missed;
    auto known = std::ranges::find(missed, number, &HandOutState::Missed::number);
    if (known == missed.end()) {
        say(host, run.user, number, "пока недоступен, позвоним ещё");
        known = missed.insert(known, {number, Clock::now()});
    }
    known->reason = std::move(reason);
    known->next = Clock::now() + again_after;
}

void open(Host& host, HandOutState& run, const std::string& number, const wire::SessionOpened& opened) {
    const auto& session = opened.session_id;
    // What the server says of it would be taken from that one, which would end with it.
    if (host.seats.outgoing.by_id(session) || find_target(host.hand_outs, session))
        return call_again(host, run, number, "сервер спутал его сеанс с открытым");
    if (opened.needs_password && run.password.empty()) {
        host.tell_server(wire::Hangup{session});
        return conclude(host, run, number, "нет пароля доступа");
    }
    if (opened.needs_allow) say(host, run.user, number, "ждём разрешения на том ПК");
    auto report = [&host, session](const Result<link::PathOutcome>& outcome) {
        if (auto* target = find_target(host.hand_outs, session); target && !outcome)
            lose(*target, outcome.error().text);
    };
    run.targets.push_back(std::make_unique<Target>(
        Target{.user = run.user,
               .number = number,
               .session = session,
               .path = link::PathFollower(host.loop, path_setup(host, true, std::move(report))),
               .password = opened.needs_password ? std::optional(run.password.clone()) : std::nullopt}));
    host.tasks.spawn("hand-out", receive(host, session));
}

// Whoever was missed is called for as long as the others take.
void look_after_missed(Host& host, HandOutState& run, Instant now) {
    const auto is_other = [&](const std::string& number) {
        return std::ranges::find(run.missed, number, &HandOutState::Missed::number) == run.missed.end();
    };
    const bool others = std::ranges::any_of(run.waiting, is_other) ||
                        std::ranges::any_of(run.targets, [&](const auto& target) { return is_other(target->number); });
    std::erase_if(run.missed, [&](HandOutState::Missed& pc) {
        if (!pc.next || now < *pc.next) return false;
        if (!others && now - pc.first >= long_enough) {
            say(host, run.user, pc.number, pc.reason);
            return true;
        }
        pc.next.reset();
        run.waiting.push_back(pc.number);
        return false;
    });
}

// A control item: what the server tells of the new session comes after it. The run waits for it.
Task<> dial_next(Host& host, HandOutState& run) {
    const auto number = run.waiting.front();
    const auto answer = co_await host.server.connect_named(number, host.account.name_of(run.user));
    run.dialling = false;
    run.waiting.pop_front();
    if (const auto* opened = answer ? std::get_if<wire::SessionOpened>(&*answer) : nullptr)
        open(host, run, number, *opened);
    else if (answer && std::holds_alternative<wire::ConnectElsewhere>(*answer))
        conclude(host, run, number, "ПК на другом узле");
    else
        call_again(host, run, number, refusal(answer, "подключение не принято"));
}

void settle(Host& host, HandOutState& run, Target& target) {
    target.path.send_control(control::HangUp{});  // the server may be away
    host.tell_server(wire::Hangup{target.session});
    // It may have the whole file: then it would get a second one.
    const bool may_have_it = target.file && target.file->all_sent();
    if (target.missed && !may_have_it) return call_again(host, run, target.number, target.failure);
    conclude(host, run, target.number, target.failure.empty() ? "файл ушёл" : target.failure);
    const auto& proof = target.path.proof();
    if (target.failure.empty() && proof && !proof->code.empty()) remember_device(host, target.number, proof->device);
}

// False when there is none to hand out.
Task<bool> open_file(Host& host, HandOutState& run) {
    for (const auto limit = Clock::now() + opening_limit; !run.opening.ready(); co_await pause_for(turn_period))
        if (Clock::now() >= limit) break;
    auto file = run.opening.ready() ? run.opening.take() : fail("файл не открылся");
    if (file) run.file = std::move(*file);
    const auto count = run.waiting.size();
    tell_admin(host, run.user,
               file ? fmt::format("Раздача: {} ПК, сразу {}. Файл {}", count, std::min(count, at_once), run.file.name)
                    : file.error().text);
    co_return file.has_value();
}

// Nobody else ends the run.
Task<> hand_out(Host& host, HandOutState& run) {
    const auto user = run.user;
    if (!co_await open_file(host, run)) {
        host.hand_outs.erase(user);
        co_return;
    }
    const auto pause = [&] {
        const bool sending = std::ranges::any_of(run.targets, [](const auto& each) { return each->file.has_value(); });
        return pause_for(sending ? sending_period : turn_period);
    };
    for (;; co_await pause()) {
        const auto now = Clock::now();
        std::erase_if(run.targets, [&](const auto& target) {
            if (serve(host, run, *target, now)) return false;
            settle(host, run, *target);
            return true;
        });
        if (run.dialling) continue;
        look_after_missed(host, run, now);
        if (host.server.connected()) run.connected = now;
        const bool over = run.waiting.empty() && run.targets.empty() && run.missed.empty();
        if (over || (run.targets.empty() && now - run.connected >= long_enough)) {
            tell_admin(host, user, over ? "Раздача закончена" : "Раздача прервана");
            host.hand_outs.erase(user);
            co_return;
        }
        if (run.waiting.empty() || run.targets.size() == at_once || !host.server.connected()) continue;
        run.dialling = true;
        host.control([&run](Host& host) { return dial_next(host, run); });
    }
}

}  // namespace

Target* find_target(const HandOuts& runs, std::string_view session) {
    for (const auto& [user, run] : runs)
        for (const auto& target : run.targets)
            if (target->session == session) return target.get();
    return nullptr;
}

Task<> lead_target(Host& host, std::string session, proto::Wire push) {
    auto* target = find_target(host.hand_outs, session);
    if (const auto* end = std::get_if<wire::Revoke>(&push)) {
        target->failure = end->reason;
        target->missed = is_gone(*target, Clock::now());  // it was started anew
    } else if (const auto* data = std::get_if<wire::RelayData>(&push)) {
        Bytes plain;
        on_opened(host, *target, target->path.take_channel(data->body, plain));
    } else {
        const auto outcome = co_await target->path.on_wire(std::move(push));
        if ((target = find_target(host.hand_outs, session)) && !outcome) lose(*target, outcome.error().text);
    }
}

void target_forgotten(Host& host, std::string_view session) {
    auto* target = find_target(host.hand_outs, session);
    if (target && !target->path.live()) lose(*target, "связь оборвалась");
}

bool send_code(Host& host, std::uint32_t user, const SecretText& code) {
    const auto run = host.hand_outs.find(user);
    if (run == host.hand_outs.end()) return false;
    for (const auto& target : run->second.targets) {
        if (target->door != Door::wants_code) continue;
        if (!target->path.send_control(control::AccessCode{code.clone()})) {
            say(host, *target, "код не отправлен");
            return true;
        }
        target->door = Door::judges_code;
        target->asked = Clock::now();
        say(host, *target, "код отправлен");
        return true;
    }
    return false;
}

void run(Host& host, const HostCmd& from, command::DropOpen& wish) {
    const auto user = from.user();
    if (host.hand_outs.contains(user)) return tell_admin(host, user, "Раздача уже идёт");
    auto numbers = numbers_of(wish.targets);
    if (!numbers) return tell_admin(host, user, numbers.error().text);
    auto& run = host.hand_outs[user] = {
        .user = user, .waiting = std::move(*numbers), .password = std::move(wish.password), .id = ++host.last_file};
    const auto open = [path = wish.path, rights = rights_of(from)](const transfer::Stop&) {
        return rights.run([&] { return transfer::open_sized_source(path); });
    };
    run.opening = {run.worker, open};
    host.begun.raise();
    host.tasks.spawn("hand-out", hand_out(host, run));
}

}  // namespace qz::host
