// What a device and the servers of the system tell each other: control, update and relay servers.
// Each message is the body of one frame on a QUIC stream.
#pragma once
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/result.h"
#include "base/secret.h"
#include "proto/address_book.h"
#include "proto/host_facts.h"
#include "proto/keys.h"
#include "proto/one_of.h"
#include "proto/pack.h"

namespace qz::proto {

namespace wire {

// Connection and identity
struct Register {
    PublicKey public_key;
    std::string computer_name;
};
struct Registered {
    std::string public_id;  // nine digits
};
struct Hello {
    std::string public_id;
    Bytes signature;
};
struct HelloAccepted {};
struct Failure {  // the refusal of any request
    std::string reason;
};
// Reasons that a PC acts on: there is no other field for them.
inline constexpr char unknown_request[] = "не то сообщение", wrong_login[] = "неверные данные",
                      no_facts[] = "нет сведений";
struct Heartbeat {
    bool password_set;
};
struct Heartbeat2 {
    bool password_set;
    std::uint64_t password_epoch;
};
struct HeartbeatAck {};  // the acceptance of many requests
struct Product {
    std::uint8_t component;  // 1 the desktop program, 2 the specialist's program
    std::string version;
};
struct ProductNoted {};
struct NodePoke {  // answered with a NodePing request
    ByteArray<8> nonce;
};
struct NodePing {};
struct Directory {};
struct NodeList {
    Bytes packed;  // proto/directory.h opens it
};
struct ConnectElsewhere {
    std::string control_host;
    std::uint16_t control_port;
};

// Organisation
struct Login {
    std::string login;
    SecretText password;
};
struct LoginCode {
    SecretText code;
};
struct NeedCode {};
struct LoggedIn {
    std::string organization;
    std::vector<std::string> features;
    std::uint32_t seats;
};
struct Logout {};
struct LoggedOut {};
struct ProfilePut {
    std::string display_name;
    Bytes avatar;
};
struct ProfileGet {};
struct Profile {
    std::string display_name;
    Bytes avatar;
};

// Starting and ending a session
struct NameClaim {
    std::string name;
};
struct Connect {
    std::string public_id;
};
struct SessionOpened {
    std::string session_id;
    bool needs_password;
    bool needs_allow;
    Bytes card;
};
struct ConnectRejected {
    std::string reason;
};
struct Incoming {
    std::string session_id;
    std::string specialist_name;
    std::string specialist_public_id;
    bool needs_allow;
    Bytes card;
};
struct Consent {
    std::string session_id;
    bool allow;
};
struct Access {
    std::string session_id;
    bool ok;
};
struct AccessFail {
    std::string session_id;
};
struct AccessReset {};
struct Hangup {
    std::string session_id;
};
struct Revoke {
    std::string session_id;
    std::string reason;
};
struct InviteCreate {
    std::string session_id;
};
struct InviteCreated {
    SecretText code;
    std::uint32_t ttl_secs;
};
struct InviteJoin {
    SecretText code;
};
struct InviteNote {
    std::string session_id;
    std::string inviter_session_id;
    std::string inviter_name;
};

// Keys and path of a session
struct AgreeKey {
    std::string session_id;
    PublicKey initiator_public;
    PublicKey target_public;
};
struct ShareCommit {
    std::string session_id;
    ByteArray<32> commitment;
};
struct KeyShare {
    std::string session_id;
    ByteArray<32> ephemeral;
    Bytes signature;
};
struct SeekPath {
    std::string session_id;
};
struct Punch {  // this side's addresses
    std::string session_id;
    std::vector<std::string> addrs;
};
struct Peer {  // the other side's addresses
    std::string session_id;
    std::vector<std::string> addrs;
};
struct PathLive {
    std::string session_id;
};
struct PathDown {
    std::string session_id;
};
struct UseRelay {
    std::string session_id;
};
struct WantRelay {
    std::string session_id;
};
struct RelayTicket {
    std::string session_id;
    std::string relay_name;
    std::uint16_t relay_port;
    SecretBytes ticket;
};
struct RelayJoin {
    SecretBytes ticket;
};
struct RelayReady {
    std::string session_id;
};
struct RelayLane {
    std::uint8_t lane;
};
struct RelayData {  // a sealed datagram of the session
    std::string session_id;
    Bytes body;
};

// Address book, journal, facts about PCs
struct AddressList {};
struct AddressBook {
    std::vector<AddressRow> rows;
};
struct AddressPut {
    std::string public_id;
    std::string label;
};
struct AddressRemove {
    std::string public_id;
};
struct AddressList2 {};
struct AddressBook2 {
    std::vector<AddressRow2> rows;
};
struct AddressPut2 {
    std::string public_id;
    std::string label;
    std::string note;
};
struct AddressList3 {};
struct AddressBook3 {
    std::vector<AddressRow3> rows;
};
struct AddressList4 {};
struct AddressBook4 {
    std::vector<AddressRow4> rows;
    std::vector<BookGroup> groups;
};
struct AddressPut3 {
    std::string public_id;
    std::string label;
    std::string note;
    std::string group_id;
};
struct GroupPut {
    std::string group_id;
    std::string name;
};
struct GroupRemove {
    std::string group_id;
};
struct PresenceList {};
struct Presence {
    std::vector<PresenceRow> rows;
};
struct JournalList {};
struct Journal {
    std::vector<std::string> lines;
};
struct HostInfoPublish {
    HostInfo info;
};
struct HostInfoReq {
    std::string public_id;
};
struct HostInfoResp {
    std::string public_id;
    HostInfo info;
    std::uint32_t age_secs;
};

// Updates
inline constexpr std::string_view no_release = "нет обновлений";  // Failure's reason then
struct UpdateLatest {
    std::uint8_t component;
};
struct UpdateOffer {
    Bytes packed;
};
struct UpdateChunkReq {
    std::uint8_t component;
    std::string version;
    std::uint64_t offset;
    std::uint32_t len;
};
struct UpdateChunk {
    std::uint64_t offset;
    Bytes body;
};
struct UpdateDirectory {};
struct UpdateDirectoryOffer {
    Bytes packed;
};

}  // namespace wire

// In index order.
struct WireSet {
    using Variant = std::variant<                                                                            //
        wire::Register, wire::Registered, wire::Hello, wire::HelloAccepted, wire::Failure,                   // 0
        wire::Heartbeat, wire::HeartbeatAck, wire::Login, wire::LoginCode, wire::NeedCode,                   // 5
        wire::LoggedIn, wire::Connect, wire::SessionOpened, wire::ConnectRejected, wire::Hangup,             // 10
        wire::Incoming, wire::Consent, Reserved<17>, wire::Revoke, wire::WantRelay,                          // 15
        wire::RelayTicket, wire::RelayJoin, wire::RelayReady, wire::RelayData, wire::Directory,              // 20
        wire::NodeList, wire::ConnectElsewhere, wire::SeekPath, wire::Punch, wire::Peer,                     // 25
        wire::PathLive, wire::UseRelay, wire::AgreeKey, wire::KeyShare, wire::Access,                        // 30
        wire::PathDown, wire::AddressList, wire::AddressPut, wire::AddressRemove, wire::AddressBook,         // 35
        wire::JournalList, wire::Journal, wire::Product, wire::ProductNoted, wire::AccessFail,               // 40
        wire::AccessReset, wire::NodePing, wire::NodePoke, wire::Logout, wire::LoggedOut,                    // 45
        wire::RelayLane, wire::ShareCommit, wire::HostInfoPublish, wire::HostInfoReq, wire::HostInfoResp,    // 50
        wire::UpdateLatest, wire::UpdateOffer, wire::UpdateChunkReq, wire::UpdateChunk, wire::InviteCreate,  // 55
        wire::InviteCreated, wire::InviteJoin, wire::InviteNote, wire::NameClaim, wire::AddressList2,        // 60
        wire::AddressPut2, wire::AddressBook2, Reserved<67>, Reserved<68>, wire::ProfilePut,                 // 65
        wire::ProfileGet, wire::Profile, wire::UpdateDirectory, wire::UpdateDirectoryOffer, Reserved<74>,    // 70
        Reserved<75>, wire::AddressList3, wire::AddressBook3, wire::Heartbeat2, wire::PresenceList,          // 75
        wire::Presence, wire::AddressList4, wire::AddressBook4, wire::AddressPut3, wire::GroupPut,           // 80
        wire::GroupRemove>;                                                                                  // 85
};
using Wire = OneOf<WireSet>;
extern template class OneOf<WireSet>;
extern template void pack_to(Bytes&, const Wire&);
extern template std::optional<Wire> unpack(ByteView, const char**);

// The longest message that a frame carries.
inline constexpr std::size_t max_wire = 1'048'576;

Result<Wire> unpack_wire(ByteView body);  // or `undecodable`

// For logs and error texts: "Consent { session_id: "s1", allow: true }". Secrets show as "…".
std::string describe(const Wire& message);

// RelayData without a Wire value, so that the body is copied once on its way out and not at all on its way in.
struct RelayDataView {
    std::string_view session_id;
    ByteView body;
};
void pack_relay_data(Bytes& out, const RelayDataView& data);       // replaces what `out` holds
std::optional<RelayDataView> unpack_relay_data(ByteView message);  // nothing for any other message

}  // namespace qz::proto
