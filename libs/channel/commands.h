// What a program of this PC asks of the service over the local control channel. The same set serves the window of the
// person here (Client) and the specialist's program (Admin).
#pragma once
#include <string>
#include <variant>
#include <vector>

#include "base/secret.h"
#include "proto/input.h"
#include "proto/one_of.h"
#include "proto/pack.h"
#include "proto/terminal.h"

namespace qz {

namespace command {

using Token = ByteArray<32>;  // shows that the program may read the service's state folder

// First frames. Hello opens a window session; each other one is a question with one answer, after which the
// connection ends. `admin`: that is what the caller says it is; only heeded where the service can't see that for
// itself.
struct Hello {
    Token token;
    bool admin;
};
struct HelloBookMetadata {
    Token token;
    bool admin;
};
struct HelloUpdateRetry {
    Token token;
    bool admin;
    std::string text;
};
struct HelloPresence {
    Token token;
    bool admin;
};
struct GateProbe {
    Token token;
    bool admin;
};
// Answered with yes or no. Four of them ask the same.
struct TakenForAdmin {
    Token token;
    bool admin;
};
struct SeenAsAdmin {  // by its file
    Token token;
    bool admin;
};
struct TakenForAdmin2 {
    Token token;
    bool admin;
};
struct TakenForAdmin3 {
    Token token;
    bool admin;
};
struct TakenForAdmin4 {
    Token token;
    bool admin;
};

// What this connection wants to receive
struct Ping {};
struct SetPicturesAlt {
    bool on;
};
struct SetPicturesOff {
    bool on;
};
struct SetPicturesRegions {
    bool on;
};
struct FrameRingOpen {
    bool on;
};
struct FrameRingAttached {
    bool ok;
};
struct WatchConsents {};
struct WatchSessions {};
struct SelectScope {
    std::string scope;  // the session that this window follows; empty: none
};

// Access to this PC
struct SetAccessPassword {
    SecretText password;
};
struct SetAccessFactor {
    SecretText code;
};
struct AccessReset {};
struct SetPasswordRights {
    std::uint32_t mask;
};
struct SetAccessMode {
    std::uint8_t mode;  // proto::policy::choice::AccessMode
};
struct SetAllowedDevices {
    std::vector<std::string> entries;
};
struct SetIdleLimit {
    std::uint8_t minutes;
};
struct SetLockOnEnd {
    bool on;
};

// Requests that wait for the person here
struct ConsentReply {
    std::string request;
    bool allow;
};
struct ConsentAnswer {
    std::string request;
    bool allow;
    std::uint8_t level;
};
struct ConsentMask {
    std::string request;
    bool allow;
    std::uint32_t mask;
};
struct TerminalConsent {
    std::string session;
    proto::terminal::Id request;
    bool allow;
};

// Other settings of this PC
struct SetFilesReceive {
    bool on;
};
struct SetFilePolicy {
    std::uint8_t direction;  // proto::policy::choice::FileDirection
    std::uint8_t clipboard;  // proto::policy::choice::ClipboardPolicy
};
struct FileLimitGet {};
struct SetFileLimit {
    std::uint16_t megabytes;
};
struct SetTunnelPolicy {
    std::uint8_t policy;  // proto::policy::choice::TunnelPolicy
};
struct SetSoundCapture {
    std::string device;  // empty: the default one
};
struct SetLanOnly {
    bool on;
};
struct SetLanAllow {
    std::vector<std::string> subnets;
};
struct SetLanDiscovery {
    bool on;
};
struct SetLanDirect {
    bool on;
};
struct SetLanPort {
    std::uint16_t port;
};
struct PickNode {
    std::string node;
};
struct UpdateCheck {};
struct UpdateApply {};
struct AutoUpdateGet {};
struct SetAutoUpdate {
    bool on;
};

// Organisation, address book, other PCs
struct OrgLogin {
    std::string login;
    SecretText password;
};
struct OrgLogout {};
struct ProfilePut {
    std::string name;
    Bytes data;
};
struct ClaimName {
    std::string name;
};
struct AddressBook {};
struct AddressSave {
    std::string number;
    std::string label;
};
struct AddressSaveGrouped {
    std::string number;
    std::string label;
    std::string note;
};
struct AddressSaveFull {
    std::string number;
    std::string label;
    std::string note;
    std::string group_id;
};
struct AddressRemove {
    std::string id;
};
struct GroupPut {
    std::string group_id;
    std::string name;
};
struct GroupRemove {
    std::string group_id;
};
struct Journal {};
struct HostInfo {
    std::string target;
};
struct Wake {
    std::string target;
};
struct DiscoverLan {};
struct WakeLan {
    std::string target;
};
struct LanInfo {
    std::string target;
};

// Starting and ending sessions
struct Connect {
    std::string target;
};
struct ConnectWithMode {
    std::string target;
    std::uint8_t screen;  // to begin with; other dials and sessions go on
};
struct ConnectAttempt {
    std::uint64_t attempt;
    std::string target;
};
struct CancelAttempt {
    std::uint64_t attempt;
};
struct JoinByInvite {
    SecretText code;
};
struct InviteCreate {};
struct Access {
    std::string session;
    SecretText password;
};
struct Factor {
    SecretText code;
};
struct Hangup {
    std::string session;
};

// In a session: screen, input, sound
struct Input {
    proto::InputEvent event;
};
struct PickMonitor {
    std::uint8_t index;
};
struct PinMonitor {
    std::uint8_t index;
};
struct SetQualityMode {
    std::uint8_t mode;
};
struct SetSound {
    bool on;
};
struct SetBlank {
    bool on;
};
struct SetInputLock {
    bool on;
};
struct SetRecordingNotice {
    bool on;
};
struct PeerPing {
    std::uint64_t stamp;
};

// In a session: the peer's PC
struct Reboot {};
struct Lock {};
struct SignOut {};
struct PowerOff {};
struct SafeModeReboot {};
struct KillProcess {
    std::uint32_t pid;
};
struct AskDiagnostics {};
struct Terminal {
    std::string session;
    proto::terminal::Message message;
};
struct TunnelOpen {
    std::uint16_t local_port;
    std::string host;
    std::uint16_t remote_port;
};
struct TunnelClose {
    std::uint16_t port;
};

// In a session: chat, clipboard, files
struct ChatSend {
    std::string text;
};
struct ChatSendTo {
    std::string target;
    std::string text;
};
struct SetClipboardSend {
    bool on;
};
struct FileToSpecialist {
    std::string name;
    Bytes data;  // 1 to 700 000 bytes
};
struct SendFile {
    std::string path;
};
struct CancelSend {
    std::string name;
};
struct DropOpen {  // hands a file out to up to 40 PCs
    std::vector<std::string> targets;
    std::string path;
    SecretText password;  // of the targets
};
struct DiskList {
    std::string path;
};
struct Pull {
    std::string remote;
};
struct Put {
    std::string local;
    std::string remote;
};
struct DiskRemove {
    std::string path;
};
struct DiskRename {
    std::string from;
    std::string to;
};

}  // namespace command

// In index order.
struct CommandSet {
    using Variant = std::variant<                                                                                //
        command::Hello, command::SetAccessPassword, command::SetAccessFactor, command::ConsentReply,             // 0
        command::OrgLogin, command::Connect, command::Hangup, command::Input,                                    // 4
        command::Access, command::PickMonitor, command::PinMonitor, command::ConnectWithMode,                    // 8
        command::ChatSend, command::AddressBook, command::AddressSave, command::AddressRemove,                   // 12
        command::FileToSpecialist, command::DropOpen, command::SetFilesReceive, command::SetClipboardSend,       // 16
        command::SetBlank, command::Reboot, command::SetSound, command::Lock,                                    // 20
        command::SignOut, command::PowerOff, command::Factor, command::Wake,                                     // 24
        command::Journal, command::DiskList, command::Pull, command::Put,                                        // 28
        command::DiskRemove, command::DiskRename, command::SafeModeReboot, command::AskDiagnostics,              // 32
        command::DiscoverLan, command::SetLanOnly, command::PickNode, command::AccessReset,                      // 36
        command::SendFile, command::CancelSend, command::ConsentAnswer, command::SetPasswordRights,              // 40
        command::SetAccessMode, command::SetAllowedDevices, command::SetInputLock, command::SetIdleLimit,        // 44
        command::WakeLan, command::SetRecordingNotice, command::LanInfo, command::OrgLogout,                     // 48
        command::KillProcess, command::SetFilePolicy, command::SetLockOnEnd, command::SetLanAllow,               // 52
        command::SetQualityMode, command::TunnelOpen, command::TunnelClose, command::SetTunnelPolicy,            // 56
        command::HostInfo, command::UpdateCheck, command::UpdateApply, command::InviteCreate,                    // 60
        command::JoinByInvite, command::AddressSaveGrouped, command::AutoUpdateGet, command::SetAutoUpdate,      // 64
        command::ProfilePut, command::ClaimName, command::FileLimitGet, command::SetFileLimit,                   // 68
        command::TerminalConsent, command::Terminal, command::Ping, command::ConnectAttempt,                     // 72
        command::CancelAttempt, command::HelloBookMetadata, command::HelloUpdateRetry, command::SetPicturesAlt,  // 76
        command::TakenForAdmin, command::SetPicturesOff, command::GateProbe, command::PeerPing,                  // 80
        command::SeenAsAdmin, command::FrameRingOpen, command::FrameRingAttached, command::TakenForAdmin2,       // 84
        command::WatchConsents, command::ConsentMask, command::TakenForAdmin3, command::SetPicturesRegions,      // 88
        command::SelectScope, command::SetLanDiscovery, command::SetLanDirect, command::SetLanPort,              // 92
        command::SetSoundCapture, command::HelloPresence, command::TakenForAdmin4, command::WatchSessions,       // 96
        command::ChatSendTo, command::AddressSaveFull, command::GroupPut, command::GroupRemove>;                 // 100
};
using ClientCommand = proto::OneOf<CommandSet>;

}  // namespace qz

namespace qz::proto {
extern template class OneOf<CommandSet>;
extern template void pack_to(Bytes&, const ClientCommand&);
extern template std::optional<ClientCommand> unpack(ByteView, const char**);
}  // namespace qz::proto
