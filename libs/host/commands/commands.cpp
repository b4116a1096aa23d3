#include "host/commands/commands.h"

#include "base/one_of.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/commands/own_hand.h"
#include "host/sessions/notices.h"

namespace qz::host {

namespace {

// What a program says to its own link, which sees to it (channel/service/program_link.cpp).
template <class T>
constexpr bool of_the_link =
    one_of<T, command::GateProbe, command::Ping, command::SeenAsAdmin, command::TakenForAdmin, command::TakenForAdmin2,
           command::TakenForAdmin3, command::TakenForAdmin4, command::WatchConsents, command::WatchSessions,
           command::SetPicturesAlt, command::SetPicturesOff, command::SetPicturesRegions, command::FrameRingOpen,
           command::FrameRingAttached>;

// The control server answers these as the account that is signed in.
template <class T>
constexpr bool in_its_name = one_of<T, command::OrgLogout, command::ProfilePut, command::AddressBook,
                                    command::AddressSave, command::AddressSaveGrouped, command::AddressSaveFull,
                                    command::AddressRemove, command::GroupPut, command::GroupRemove, command::Journal>;

// The session that a command names, if any.
template <class T>
std::string_view named_in(const T& wish) {
    if constexpr (std::same_as<T, command::ChatSendTo>)
        return wish.target;
    else if constexpr (requires { wish.session; })
        return wish.session;
    else if constexpr (requires { wish.scope; })
        return wish.scope;
    else
        return {};
}

// Tells the window in any case, also when the work has failed in a way that nobody foresaw.
struct Settling {
    const HostCmd& cmd;
    Result<> outcome = fail("Настройка не сохранилась");
    ~Settling() { cmd.program->tell_outcome(cmd.command->index(), outcome); }
};

void refuse_account(Host& host, const HostCmd& from) {
    constexpr auto text = "В аккаунт на этом ПК вошёл другой пользователь";
    if (std::holds_alternative<command::AddressBook>(*from.command))
        from.program->send(event::BookError{text});
    else
        from.program->send(event::Notice{card(host, admin_title, text)});
}

constexpr std::size_t most_commands = 1000;  // of one user that wait

ControlItem first_of_line(std::deque<ControlItem>& line) {
    return [&line](Host& host) -> Task<> {
        struct Next {
            ~Next() {
                line.pop_front();
                if (!line.empty()) host.control(first_of_line(line));
            }
            Host& host;
            std::deque<ControlItem>& line;
        } const next{host, line};
        co_await line.front()(host);
    };
}

}  // namespace

void control_for(Host& host, std::uint32_t user, ControlItem item) {
    auto& line = host.commands[user];
    if (line.size() >= most_commands) return notify_admin(host, user, "слишком много запросов сразу");
    line.push_back(std::move(item));
    if (line.size() == 1) host.control(first_of_line(line));
}

void obey(Host& host, HostCmd cmd) {
    const auto is_strangers = [&](std::string_view session) {
        // In both lists when this PC was dialled from itself.
        const bool works_here = host.seats.incoming.by_id(session);
        if (works_here && cmd.program->speaks_for_this_pc()) return false;
        const auto* seat = host.seats.outgoing.by_id(session);
        return seat ? !cmd.program->may_see(seat->user) : works_here;
    };
    if (cmd.scope && is_strangers(*cmd.scope)) return;
    if (cmd.scope) host.seats.outgoing.focus(cmd.user(), *cmd.scope);
    if (guest_acts(host) && widens(host, *cmd.command)) {
        diag("отклонено: на этом ПК сейчас работает рука специалиста");
        return cmd.program->refuse(cmd.command->index(), sentence::own_hand_only);
    }
    const auto command = cmd.command;
    std::visit(
        [&]<class T>(T& wish) {
            if (is_strangers(named_in(wish))) return;
            if constexpr (of_the_link<T>) {
                return;
            } else if constexpr (SettingCommand<T>) {
                if constexpr (requires { run(host, cmd, wish); }) run(host, cmd, wish);
                host.keep([cmd = std::move(cmd)](Host& host) -> Task<> {
                    Settling wish{cmd};
                    wish.outcome = co_await store(host, cmd, std::get<T>(*cmd.command));
                });
            } else if constexpr (std::is_void_v<decltype(run(host, cmd, wish))>) {
                run(host, cmd, wish);
            } else if constexpr (std::same_as<decltype(run(host, cmd, wish)), Result<>>) {
                cmd.program->tell_outcome(cmd.command->index(), run(host, cmd, wish));
            } else {
                control_for(host, cmd.user(), [cmd](Host& host) -> Task<> {
                    // Whoever is at the screen may take over by signing in himself.
                    constexpr bool signs_in = std::same_as<T, command::OrgLogin>;
                    if constexpr (in_its_name<T> || signs_in)
                        if (!host.account.serves(cmd.user()) && !(signs_in && cmd.program->speaks_for_this_pc()))
                            co_return refuse_account(host, cmd);
                    co_await run(host, cmd, std::get<T>(*cmd.command));
                });
            }
        },
        *command);
}

}  // namespace qz::host
