// What the service tells a connected program of this PC. An "echo" carries the present value of a setting: sent when a
// program connects and after each change.
#pragma once
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/shared_bytes.h"
#include "proto/address_book.h"
#include "proto/disk.h"
#include "proto/host_facts.h"
#include "proto/one_of.h"
#include "proto/pack.h"
#include "proto/terminal.h"

namespace qz {

namespace event {

// The connection itself
struct Ready {  // the first event of every window
    std::string number;
    bool password_set;
    std::string summary;
};
struct Denied {};
struct Pong {};
struct Notice {
    std::string text;  // a title line, then lines of text
};
struct StatusLine {  // what has happened, or why something can't
    std::string text;
};
struct Scoped;  // another event, about one session

// Requests and sessions on this PC
struct ConsentRequest {
    std::string session;
    std::string text;
};
struct WaitingRequests {
    std::vector<proto::AddressRow> rows;  // session, text of the request
};
struct LiveSessions {
    std::vector<std::string> sessions;
};
struct IncomingSessionInfo {
    std::string session;
    std::string name;
    std::string peer;
    bool connected;
    std::uint32_t rights;
    bool lan;

    bool operator==(const IncomingSessionInfo&) const = default;
};
struct IncomingSessions {
    std::vector<IncomingSessionInfo> sessions;
};
struct SpecialistName {
    std::string session;
    std::string name;
};
struct TerminalAsk {
    std::string session;
    proto::terminal::Id request;
};

// Sessions to other PCs
struct AttemptState {
    std::uint64_t attempt;
    std::optional<std::string> error;
};
struct SeatStatus {
    std::string session;
    bool needs_consent;
    bool needs_password;
    std::string text;
};
struct SessionClosed {
    std::string session;
};
struct CheckCode {
    std::string code;
    bool verified;  // the peer had committed to its key beforehand
    std::string label;
};
struct Invitation {
    std::string code;
    std::uint32_t ttl_secs;
};

// Pictures. `pixels` is shared, so that any number of programs may wait for the same picture.
struct Picture {
    std::uint32_t width;
    std::uint32_t height;
    SharedBytes pixels;
};
struct Frame {
    Picture picture;  // BGRA
};
struct FrameAlt {
    Picture picture;  // NV12
};
struct DeltaRegion {
    std::uint16_t x;
    std::uint16_t y;
    std::uint16_t width;
    std::uint16_t height;
    Bytes pixels;  // BGRA
};
struct FrameDelta {
    std::uint32_t width;
    std::uint32_t height;
    std::vector<DeltaRegion> regions;
};
struct FrameRing {  // shared memory in which large pictures will lie
    std::string name;
    std::uint32_t slot_size;
    std::uint32_t slot_count;
};
struct FrameInRing {
    std::uint16_t slot;
    std::uint64_t sequence;
};

// The peer's PC
struct CursorShape {
    std::uint16_t x;
    std::uint16_t y;
    std::int16_t hot_x;
    std::int16_t hot_y;
    std::uint16_t width;
    std::uint16_t height;
    Bytes pixels;
};
struct Monitors {
    std::vector<proto::MonitorCard> monitors;
};
struct WindowFrame {  // of the window that the person at the other PC works in
    std::uint16_t x;
    std::uint16_t y;
    std::uint16_t width;
    std::uint16_t height;
    bool dragging;
};
struct Sound {
    Bytes data;
};
struct Diagnostics {
    proto::DiagnosticsCard card;
};
struct PeerPong {
    std::uint64_t stamp;
};
struct TerminalOutput {
    std::string session;
    proto::terminal::Message message;
};
struct SafeModeConfirmed {};  // not sent
struct TunnelForward {
    std::uint16_t local_port;
    std::string host;
    std::uint16_t remote_port;
};
struct Tunnels {
    std::vector<TunnelForward> forwards;
};

// Chat and files
struct Chat {
    std::string session;
    std::string name;  // empty for an own line
    bool own;
    std::string text;
};
struct ChatLine {
    bool own;
    std::string text;
};
struct ChatHistory {
    std::string session;
    std::string peer;
    std::vector<ChatLine> lines;
};
struct DiskList {
    std::string path;
    std::vector<proto::DiskRow> rows;
};
struct FileProgress {
    std::string name;
    std::uint64_t done;
    std::uint64_t total;
    bool finished;
    bool ok;
    std::uint64_t rate;          // bytes a second
    std::uint32_t seconds_left;  // the largest value: unknown
};

// Organisation, address book, other PCs
struct OrgInfo {
    std::string organization;
    std::vector<std::string> features;
    std::string text;
};
struct OrgSignedOut {};
struct AccountProfile {
    std::string name;
    Bytes data;
};
struct AddressRows {  // not sent
    std::vector<proto::AddressRow> rows;
};
struct AddressBook {
    std::vector<proto::AddressRow2> rows;
};
struct AddressBookGrouped {
    std::vector<proto::AddressRow4> rows;
    std::vector<proto::BookGroup> groups;
};
struct BookError {
    std::string text;
};
struct Journal {
    std::vector<std::string> entries;
};
struct HostInfo {
    std::string target;
    std::optional<proto::HostInfo> info;
    std::uint32_t age_secs;
    std::optional<std::string> error;
};
struct LanHostInfo {
    std::string name;
    std::string address;
    std::string mac;
    std::optional<std::string> number;
};
struct LanHosts {
    std::vector<LanHostInfo> hosts;
};
struct LanCard {
    proto::DiagnosticsCard card;
};

// State of the service
struct LinkState {
    std::vector<std::string> addresses;
    std::uint16_t port;
    bool listening;
    bool server_up;
};
struct NodeOffer {
    std::string text;
};
struct UpdateNotice {
    enum State : std::uint8_t {
        no_offer,
        offer,  // with 100 percent it is here already
        downloading,
        checking,
        installing,
        failed,
    };
    std::uint8_t component;  // 1 the Client program, 2 the Admin program
    std::string installed;
    std::optional<std::string> offered;
    std::uint64_t size;
    std::uint8_t state;
    std::uint8_t progress;  // percent
    std::optional<std::string> note;
};
struct TextList {  // not sent
    std::vector<std::string> items;
};
struct Retired41 {  // not sent
    std::optional<std::uint32_t> a;
    std::optional<std::uint32_t> b;
    std::uint32_t c;
};

// Echoes
struct LanOnly {
    bool on;
};
struct PasswordRights {
    std::uint32_t mask;
};
struct AccessMode {
    std::uint8_t mode;
};
struct AllowedDevices {
    std::vector<std::string> entries;
};
struct IdleLimit {
    std::uint8_t minutes;
};
struct FilesReceive {
    bool on;
};
struct FilePolicy {
    std::uint8_t direction;
    std::uint8_t clipboard;
};
struct FileLimit {
    std::uint64_t limit;  // bytes
    std::optional<std::string> error;
};
struct LockOnEnd {
    bool on;
};
struct LanAllow {
    std::vector<std::string> subnets;
};
struct TunnelPolicy {
    std::uint8_t policy;
};
struct AutoUpdate {
    bool on;
    std::optional<std::string> error;
};
struct LanDiscovery {
    bool on;
};
struct LanDirect {
    bool on;
};
struct LanPort {
    std::uint16_t port;
};
struct SoundCapture {
    std::string device;
};

// What became of something that the window has asked for: of each setting and chat line, and of whatever is refused.
struct Outcome {
    std::uint32_t command;             // its place in the set
    std::optional<std::string> error;  // why it wasn't done
};

}  // namespace event

// In index order. A program stops at one that it does not know: new ones go to those that have asked for them.
struct EventSet {
    using Variant = std::variant<                                                                               //
        event::Ready, event::ConsentRequest, event::SeatStatus, event::OrgInfo, event::Notice,                  // 0
        event::Denied, event::Frame, event::CursorShape, event::Monitors, event::StatusLine,                    // 5
        event::AddressRows, event::BookError, event::Journal, event::Sound, event::DiskList,                    // 10
        event::LiveSessions, event::Diagnostics, event::SafeModeConfirmed, event::LinkState, event::TextList,   // 15
        event::LanOnly, event::FileProgress, event::NodeOffer, event::PasswordRights, event::AccessMode,        // 20
        event::AllowedDevices, event::IdleLimit, event::LanHosts, event::LanCard, event::OrgSignedOut,          // 25
        event::FilesReceive, event::FilePolicy, event::LockOnEnd, event::LanAllow, event::Tunnels,              // 30
        event::TunnelPolicy, event::CheckCode, event::HostInfo, event::UpdateNotice, event::Invitation,         // 35
        event::AddressBook, event::Retired41, event::SpecialistName, event::Chat, event::ChatHistory,           // 40
        event::AutoUpdate, event::AccountProfile, event::FileLimit, event::TerminalAsk, event::TerminalOutput,  // 45
        event::Pong, event::AttemptState, event::FrameAlt, event::PeerPong, event::FrameRing,                   // 50
        event::FrameInRing, event::WaitingRequests, event::FrameDelta, event::SessionClosed, event::Scoped,     // 55
        event::LanDiscovery, event::LanDirect, event::LanPort, event::SoundCapture, event::WindowFrame,         // 60
        event::IncomingSessions, event::AddressBookGrouped, event::Outcome>;                                    // 65
};
using ServiceEvent = proto::OneOf<EventSet>;

struct event::Scoped {
    std::string scope;  // the session
    std::shared_ptr<const ServiceEvent> event;
};

}  // namespace qz

namespace qz::proto {
extern template class OneOf<EventSet>;
extern template void pack_to(Bytes&, const ServiceEvent&);
extern template std::optional<ServiceEvent> unpack(ByteView, const char**);
}  // namespace qz::proto
