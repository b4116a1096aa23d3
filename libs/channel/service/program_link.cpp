#include "channel/service/program_link.h"

#include <openssl/crypto.h>
#include <boost/asio/write.hpp>

#include "base/one_of.h"
#include "channel/frame_stream.h"
#include "channel/replies.h"
#include "channel/sentences.h"
#include "channel/service/event_writer.h"
#include "diag/log.h"

namespace qz {

namespace {

// Whoever reaches the channel may send a first frame. A decoded one takes many times its size.
constexpr std::uint32_t first_frame_limit = 64 << 10;
constexpr auto hello_limit = 10s;   // for a program that has connected to send it
constexpr auto answer_limit = 5s;   // for the host to answer a question without a window
constexpr auto short_session = 3s;  // shorter ones are counted: something is wrong with them
constexpr auto log_accepted = 2s;   // programs accepted closer together than this are logged once
constexpr auto log_short = 30s;     // between two lines about short sessions

// Over all connections since the process started.
struct {
    WallTime accepted, short_logged;
    std::uint64_t short_sessions = 0;
} history;

const char* name_of(Role role) { return role == Role::Admin ? "Admin" : "Client"; }

// Who may send a command, and what everybody else is told.
enum class Gate {
    anybody,
    person_here,         // "whoever is at the screen"
    admin_only_window,   // "this window only receives connections"
    admin_only_command,  // "for the specialist's window"
    admin_only,          // nothing
    client_only,         // the same, from the Client program; that of the specialist is told nothing
    own_sessions,        // the same, or from the Admin program, whose user has sessions of his own
    consent,             // the same, or from an Admin program that watches requests
};

template <class T>
constexpr Gate gate_of = [] {
    using namespace command;
    if constexpr (one_of<T, OrgLogin, Connect, Input, Access, PickMonitor, PinMonitor, ConnectWithMode, AddressBook,
                         AddressSave, AddressSaveGrouped, AddressSaveFull, AddressRemove, DropOpen, SetBlank, Reboot,
                         SetSound, Lock, SignOut, PowerOff, Factor, Wake, Journal, DiskList, Pull, Put, DiskRemove,
                         DiskRename, PickNode, ProfilePut, ClaimName, GroupPut, GroupRemove>)
        return Gate::admin_only_window;
    else if constexpr (one_of<T, SetClipboardSend, SafeModeReboot, AskDiagnostics, DiscoverLan, SetInputLock, WakeLan,
                              SetRecordingNotice, LanInfo, OrgLogout, KillProcess, SetQualityMode, TunnelOpen,
                              TunnelClose, HostInfo, InviteCreate, JoinByInvite, PeerPing>)
        return Gate::admin_only_command;
    else if constexpr (one_of<T, Terminal, ChatSendTo, ConnectAttempt, CancelAttempt, WatchConsents, SelectScope,
                              WatchSessions, Ping, SetPicturesAlt, SetPicturesRegions>)
        return Gate::admin_only;
    else if constexpr (one_of<T, TerminalConsent>)
        return Gate::client_only;
    else if constexpr (one_of<T, ConsentReply, ConsentAnswer, ConsentMask>)
        return Gate::consent;
    else if constexpr (one_of<T, SetAccessPassword, SetAccessFactor, AccessReset, SetPasswordRights, SetAccessMode,
                              SetAllowedDevices, SetIdleLimit, SetLockOnEnd, SetFilePolicy, SetFilesReceive,
                              SetFileLimit, SetTunnelPolicy, SetLanOnly, SetLanAllow, SetLanDiscovery, SetLanDirect,
                              SetLanPort, SetSoundCapture, SetAutoUpdate, UpdateApply>)
        return Gate::person_here;
    else if constexpr (one_of<T, Hangup, ChatSend, FileToSpecialist, SendFile, CancelSend>)
        return Gate::own_sessions;
    else if constexpr (one_of<T, UpdateCheck, AutoUpdateGet, FileLimitGet, SetPicturesOff, FrameRingOpen,
                              FrameRingAttached>)
        return Gate::anybody;
    else
        static_assert(false, "who may send this command?");
}();

// First frames carry the gate pass.
template <class T>
concept FirstFrame = requires(T frame) { frame.token; };

// The commands of a program that has opened a session.
class ProgramSession {
public:
    ProgramSession(std::shared_ptr<Program> program, const HostCommands& host)
        : program_(std::move(program)), host_(host) {}

    // False when the host has ended.
    bool handle(ClientCommand command) {
        return std::visit(
            [&]<class T>(T& typed) {
                if constexpr (FirstFrame<T>)
                    return true;
                else
                    return !admits(gate_of<T>, command.index()) || obey(typed, command);
            },
            command);
    }

private:
    bool admits(Gate gate, std::uint32_t command) {
        const bool admin = program_->role == Role::Admin;
        switch (gate) {
            case Gate::anybody:
                return true;
            case Gate::person_here:
                return is_person_here(command);
            case Gate::admin_only:
                return admin;
            case Gate::client_only:
                return !admin && is_person_here(command);
            case Gate::own_sessions:
                return admin || is_person_here(command);
            case Gate::consent:
                return (!admin || program_->consent) && is_person_here(command);
            case Gate::admin_only_window:
                if (!admin) program_->send(event::Notice{"Это окно только принимает подключения"});
                return admin;
            case Gate::admin_only_command:
                if (!admin) program_->send(event::Notice{"Команда доступна только окну специалиста"});
                return admin;
        }
        return false;
    }

    bool is_person_here(std::uint32_t command) {
        const bool here = program_->speaks_for_this_pc();
        if (!here) program_->refuse(command, sentence::not_at_the_screen);
        return here;
    }

    bool pass_on(ClientCommand& command, std::shared_ptr<LocalAttempt> attempt = {}) {
        HostCmd cmd{
            std::make_shared<ClientCommand>(std::move(command)), program_->role, program_, {}, std::move(attempt), {}};
        if (!program_->scope.empty() && !std::holds_alternative<command::SelectScope>(*cmd.command))
            cmd.scope = program_->scope;
        return host_(std::move(cmd));
    }

    bool obey(auto&, ClientCommand& command) { return pass_on(command); }

    bool obey(command::Ping&, ClientCommand&) { return program_->send(event::Pong{}), true; }
    bool obey(command::SetPicturesAlt& wish, ClientCommand&) { return program_->pictures_alt = wish.on, true; }
    bool obey(command::SetPicturesRegions& wish, ClientCommand&) { return program_->pictures_regions = wish.on, true; }
    bool obey(command::SetPicturesOff& wish, ClientCommand&) { return program_->pictures_off = wish.on, true; }

    bool obey(command::SelectScope& wish, ClientCommand& command) {
        program_->scope = wish.scope;
        return pass_on(command);
    }
    bool obey(command::WatchConsents&, ClientCommand& command) {
        program_->consent = true;
        return pass_on(command);
    }
    bool obey(command::WatchSessions&, ClientCommand& command) {
        program_->watch_sessions = true;
        return pass_on(command);
    }

    bool obey(command::ConnectAttempt& wish, ClientCommand& command) {
        if (attempt_ && attempt_->number >= wish.attempt) return true;
        if (attempt_) attempt_->cancel();
        attempt_ = std::make_shared<LocalAttempt>(wish.attempt, program_->user);
        return pass_on(command, attempt_);
    }
    bool obey(command::CancelAttempt& wish, ClientCommand& command) {
        if (attempt_ && attempt_->number == wish.attempt) {
            attempt_->cancel();
            return pass_on(command, attempt_);
        }
        program_->send(event::AttemptState{wish.attempt, {}});
        return true;
    }

    bool obey(command::FrameRingOpen& wish, ClientCommand&) {
        if (!wish.on) {
            program_->outbox->use_ring(nullptr);
        } else if (!program_->outbox->has_ring() && program_->role == Role::Admin && program_->identity) {
            auto ring = ring::Writer::create(program_->user);
            if (!ring) return true;  // pictures go on coming through the connection
            program_->send(event::FrameRing{ring->name(), ring::slot_size, ring::slot_count});
            program_->outbox->use_ring(std::make_shared<ring::Writer>(std::move(*ring)));
        }
        return true;
    }
    bool obey(command::FrameRingAttached& answer, ClientCommand&) {
        program_->outbox->ring_attached(answer.ok);
        return true;
    }

    std::shared_ptr<Program> program_;
    const HostCommands& host_;
    std::shared_ptr<LocalAttempt> attempt_;
};

std::shared_ptr<Program> program_of(Caller caller) {
    auto program = std::make_shared<Program>();
    program->role = *caller.role;
    program->identity = std::move(caller.identity);
    program->user = caller.user;
    return program;
}

Task<> serve_session(Stream& stream, Caller caller, command::Hello hello, const HostCommands& host) {
    const auto program = program_of(std::move(caller));
    program->outbox = std::make_shared<Outbox>([&stream] { hang_up(stream); });

    const Instant start = Clock::now();
    const WallTime accepted = wall_now();
    if (accepted - std::exchange(history.accepted, accepted) >= log_accepted)
        diag("окно {} принято службой", name_of(program->role));

    {
        EventWriter writer(stream, program->outbox);
        if (!host({std::make_shared<ClientCommand>(hello), program->role, program, {}, {}, {}})) co_return;
        ProgramSession session(program, host);
        Bytes body;
        while (auto command = co_await read_message<ClientCommand>(stream, body)) {
            wipe(body.data(), body.size());  // it may hold a password
            if (!session.handle(std::move(*command))) break;
        }
    }

    const auto lasted = elapsed(start);
    if (lasted >= short_session) co_return;
    ++history.short_sessions;
    if (const WallTime now = wall_now(); now - history.short_logged >= log_short) {
        history.short_logged = now;
        diag(
            "окно {} отвалилось через {} мс после приёма (обрывов подряд с начала работы: {}): "
            "канал закрыт самим окном или записью в него",
            name_of(program->role), lasted / 1ms, history.short_sessions);
    }
}

// What every first frame carries.
struct Introduction {
    GatePass pass;
    bool admin;  // counts only where the system doesn't tell
};
std::optional<Introduction> introduction(const ClientCommand& first) {
    return std::visit(
        []<class T>(const T& frame) -> std::optional<Introduction> {
            if constexpr (FirstFrame<T>)
                return Introduction{frame.token, frame.admin};
            else
                return {};
        },
        first);
}

// Lets the host answer a question; without an answer in time the connection just ends.
Task<> ask_host(Stream& stream, ClientCommand question, Caller caller, const HostCommands& host) {
    Inbox<Result<Bytes>> answer(static_cast<Loop&>((co_await asio::this_coro::executor).context()), 1);
    const auto program = program_of(std::move(caller));
    if (!host({std::make_shared<ClientCommand>(std::move(question)), program->role, program, {}, {}, answer}))
        co_return;
    if (auto reply = co_await within(answer_limit, answer.pop())) co_await write_frame(stream, std::move(*reply));
}

}  // namespace

Task<> serve_program(Stream& stream, Caller caller, const GatePass& gate, const HostCommands& host) {
    Bytes body;
    auto read = co_await within(hello_limit, read_message<ClientCommand>(stream, body, first_frame_limit));
    if (!read || !*read) co_return;
    ClientCommand& first = **read;
    const auto who = introduction(first);
    if (!who) co_return;
    const bool welcome = CRYPTO_memcmp(who->pass.data(), gate.data(), gate.size()) == 0;
    const bool seen_admin = caller.role == Role::Admin;
    if (!caller.role) caller.role = who->admin ? Role::Admin : Role::Client;
    const bool admin = welcome && caller.role == Role::Admin;

    using namespace command;
    if (const auto* hello = std::get_if<Hello>(&first)) {
        if (welcome) co_return co_await serve_session(stream, std::move(caller), *hello, host);
        diag("окно отклонено: пропуск gate не совпал");
        co_await write_frame(stream, Bytes(*PackedEvent(event::Denied()).frame()));
    } else if (const auto* retry = std::get_if<HelloUpdateRetry>(&first)) {
        if (welcome)
            co_await ask_host(stream, std::move(first), std::move(caller), host);
        else
            co_await write_frame(stream, pack_frame(update_retry::Reply{0, retry->text, false}));
    } else if (std::holds_alternative<HelloBookMetadata>(first)) {
        if (admin)
            co_await ask_host(stream, std::move(first), std::move(caller), host);
        else
            co_await write_frame(stream, pack_frame(book_metadata::Reply(book_metadata::Failed())));
    } else if (std::holds_alternative<HelloPresence>(first)) {
        if (admin)
            co_await ask_host(stream, std::move(first), std::move(caller), host);
        else
            co_await write_frame(stream, pack_frame(book_metadata::PresenceReply(book_metadata::Failed())));
    } else if (std::holds_alternative<GateProbe>(first)) {
        co_await write_frame(stream, pack_frame(welcome));
    } else if (std::holds_alternative<SeenAsAdmin>(first)) {
        co_await write_frame(stream, pack_frame(admin && seen_admin));
    } else {
        co_await write_frame(stream, pack_frame(admin));
    }
}

}  // namespace qz
