// What the programs of this PC ask of the host: one function for each command.
//
// The form of a function says when it runs. One that returns no Task runs at once, also while the host waits for a
// server, and must not wait. One that returns a Task is a control item: it follows all that came before it, and may
// wait. `store` keeps a setting: a control item, too, that waits for this PC's disk alone; where `run` is there as
// well, it goes first. The window hears of each Result. `wish` is the command's own part of `from`; both last until the
// function has ended.
#pragma once
#include "host/host.h"

namespace qz::host {

// Runs the command, or queues it.
void obey(Host& host, HostCmd cmd);

// Queues a control item for a user. He has one at a time among all the others, and his next ones wait for it: however
// many there are, calls and other users don't.
void control_for(Host& host, std::uint32_t user, ControlItem item);

// The session that a command is about: the one that its program follows, which may have ended, else the one that its
// user looks at.
inline Seat* seat_of(Host& host, const HostCmd& from) {
    const auto& outgoing = host.seats.outgoing;
    return from.scope ? outgoing.by_id(*from.scope) : outgoing.first(from.user());
}

// With whose rights the files are opened that its program names.
inline transfer::FileRights rights_of(const HostCmd& from) { return {.of_user = from.user()}; }

// A new program, and questions without a window
void run(Host&, const HostCmd& from, command::Hello& wish);
Task<> run(Host&, const HostCmd& from, command::HelloBookMetadata& wish);
Task<> run(Host&, const HostCmd& from, command::HelloPresence& wish);
void run(Host&, const HostCmd& from, command::SelectScope& wish);

// Access to this PC
Task<Result<>> store(Host&, const HostCmd& from, command::SetAccessPassword& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetAccessFactor& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::AccessReset& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetPasswordRights& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetAccessMode& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetAllowedDevices& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetIdleLimit& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetLockOnEnd& wish);

// Requests that wait for the person here
void run(Host&, const HostCmd& from, command::ConsentReply& wish);
void run(Host&, const HostCmd& from, command::ConsentAnswer& wish);
void run(Host&, const HostCmd& from, command::ConsentMask& wish);
void run(Host&, const HostCmd& from, command::TerminalConsent& wish);

// Other settings of this PC
void run(Host&, const HostCmd& from, command::SetFilesReceive& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetFilesReceive& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetFilePolicy& wish);
void run(Host&, const HostCmd& from, command::FileLimitGet& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetFileLimit& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetTunnelPolicy& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetSoundCapture& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetLanOnly& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetLanAllow& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetLanDiscovery& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetLanDirect& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetLanPort& wish);
void run(Host&, const HostCmd& from, command::PickNode& wish);
void run(Host&, const HostCmd& from, command::UpdateCheck& wish);
void run(Host&, const HostCmd& from, command::UpdateApply& wish);
void run(Host&, const HostCmd& from, command::HelloUpdateRetry& wish);
void run(Host&, const HostCmd& from, command::AutoUpdateGet& wish);
Task<Result<>> store(Host&, const HostCmd& from, command::SetAutoUpdate& wish);

// Organisation, address book, other PCs
Task<> run(Host&, const HostCmd& from, command::OrgLogin& wish);
Task<> run(Host&, const HostCmd& from, command::OrgLogout& wish);
Task<> run(Host&, const HostCmd& from, command::ProfilePut& wish);
void run(Host&, const HostCmd& from, command::ClaimName& wish);
Task<> run(Host&, const HostCmd& from, command::AddressBook& wish);
Task<> run(Host&, const HostCmd& from, command::AddressSave& wish);
Task<> run(Host&, const HostCmd& from, command::AddressSaveGrouped& wish);
Task<> run(Host&, const HostCmd& from, command::AddressSaveFull& wish);
Task<> run(Host&, const HostCmd& from, command::AddressRemove& wish);
Task<> run(Host&, const HostCmd& from, command::GroupPut& wish);
Task<> run(Host&, const HostCmd& from, command::GroupRemove& wish);
Task<> run(Host&, const HostCmd& from, command::Journal& wish);
void run(Host&, const HostCmd& from, command::HostInfo& wish);
void run(Host&, const HostCmd& from, command::Wake& wish);
void run(Host&, const HostCmd& from, command::DiscoverLan& wish);
void run(Host&, const HostCmd& from, command::WakeLan& wish);
void run(Host&, const HostCmd& from, command::LanInfo& wish);

// Starting and ending sessions
void run(Host&, const HostCmd& from, command::Connect& wish);
void run(Host&, const HostCmd& from, command::ConnectWithMode& wish);
void run(Host&, const HostCmd& from, command::ConnectAttempt& wish);
void run(Host&, const HostCmd& from, command::CancelAttempt& wish);
Task<> run(Host&, const HostCmd& from, command::JoinByInvite& wish);
Task<> run(Host&, const HostCmd& from, command::InviteCreate& wish);
void run(Host&, const HostCmd& from, command::Access& wish);
void run(Host&, const HostCmd& from, command::Factor& wish);
void run(Host&, const HostCmd& from, command::Hangup& wish);

// In a session: screen, input, sound
void run(Host&, const HostCmd& from, command::Input& wish);
void run(Host&, const HostCmd& from, command::PickMonitor& wish);
void run(Host&, const HostCmd& from, command::PinMonitor& wish);
void run(Host&, const HostCmd& from, command::SetQualityMode& wish);
void run(Host&, const HostCmd& from, command::SetSound& wish);
void run(Host&, const HostCmd& from, command::SetBlank& wish);
void run(Host&, const HostCmd& from, command::SetInputLock& wish);
void run(Host&, const HostCmd& from, command::SetRecordingNotice& wish);
void run(Host&, const HostCmd& from, command::PeerPing& wish);

// In a session: the peer's PC
void run(Host&, const HostCmd& from, command::Reboot& wish);
void run(Host&, const HostCmd& from, command::Lock& wish);
void run(Host&, const HostCmd& from, command::SignOut& wish);
void run(Host&, const HostCmd& from, command::PowerOff& wish);
void run(Host&, const HostCmd& from, command::SafeModeReboot& wish);
void run(Host&, const HostCmd& from, command::KillProcess& wish);
void run(Host&, const HostCmd& from, command::AskDiagnostics& wish);
void run(Host&, const HostCmd& from, command::Terminal& wish);
void run(Host&, const HostCmd& from, command::TunnelOpen& wish);
void run(Host&, const HostCmd& from, command::TunnelClose& wish);

// In a session: chat, clipboard and files
Result<> run(Host&, const HostCmd& from, command::ChatSend& wish);
void run(Host&, const HostCmd& from, command::ChatSendTo& wish);
void run(Host&, const HostCmd& from, command::SetClipboardSend& wish);
void run(Host&, const HostCmd& from, command::FileToSpecialist& wish);
void run(Host&, const HostCmd& from, command::SendFile& wish);
void run(Host&, const HostCmd& from, command::CancelSend& wish);
void run(Host&, const HostCmd& from, command::DropOpen& wish);
void run(Host&, const HostCmd& from, command::Put& wish);
void run(Host&, const HostCmd& from, command::Pull& wish);
void run(Host&, const HostCmd& from, command::DiskList& wish);
void run(Host&, const HostCmd& from, command::DiskRemove& wish);
void run(Host&, const HostCmd& from, command::DiskRename& wish);

template <class T>
concept SettingCommand = requires(Host& host, const HostCmd& from, T& wish) { store(host, from, wish); };

}  // namespace qz::host
