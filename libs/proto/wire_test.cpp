#include "proto/wire.h"

#include <gmock/gmock.h>

#include "proto/errors.h"
#include "support/hex.h"

using namespace qz;
using namespace qz::proto;

namespace {

struct Case {
    Wire message;
    std::string_view bytes;
    std::string_view text;
};

TEST(Wire, MessagesHaveTheirBytesAndTexts) {
    const Case cases[] = {
        {wire::HelloAccepted{}, "03", "HelloAccepted"},
        {wire::HeartbeatAck{}, "06", "HeartbeatAck"},
        {wire::AddressList{}, "24", "AddressList"},
        {wire::Heartbeat2{true, 300}, "4E 01 AC 02", "Heartbeat2 { password_set: true, password_epoch: 300 }"},
        {wire::RelayTicket{"s1", "r", 443, SecretBytes({0xaa})}, "14 02 73 31 01 72 BB 03 01 AA",
         R"(RelayTicket { session_id: "s1", relay_name: "r", relay_port: 443, ticket: … })"},
        {wire::Login{"a\"b\n", SecretText("geheim")}, "07 04 61 22 62 0A 06 67 65 68 65 69 6D",
         R"(Login { login: "a\"b\n", password: … })"},
        {wire::AddressBook3{{{"42", "a", "", 1'700'000'000}, {"7", "", "", {}}}},
         "4D 02 02 34 32 01 61 00 01 80 C4 9F D5 0C 01 37 00 00 00",
         R"(AddressBook3 { rows: [AddressRow3 { public_id: "42", label: "a", note: "", )"
         R"(added_at_unix_secs: Some(1700000000) }, AddressRow3 { public_id: "7", label: "", note: "", )"
         R"(added_at_unix_secs: None }] })"},
        {wire::AddressBook4{}, "52 00 00", "AddressBook4 { rows: [], groups: [] }"},
        {wire::NodePoke{{1, 2, 3, 4, 5, 6, 7, 255}}, "2F 01 02 03 04 05 06 07 FF",
         "NodePoke { nonce: [1, 2, 3, 4, 5, 6, 7, 255] }"},
        {wire::GroupRemove{"g"}, "55 01 67", R"(GroupRemove { group_id: "g" })"},
    };
    for (const auto& [message, bytes, text] : cases) {
        EXPECT_EQ(to_hex(pack(message)), to_hex(test::from_hex(bytes)));
        EXPECT_EQ(describe(message), text);
        const auto back = unpack_wire(test::from_hex(std::string(bytes) + " 99"));
        ASSERT_TRUE(back) << text;
        EXPECT_EQ(describe(*back), text);
    }
}

TEST(Wire, RefusesWhatIsNoMessage) {
    for (auto bytes : {"", "11", "43", "4B", "56", "05 02", "05", "14 02 73 31 01 72 80 80 04 01 AA", "2F 01 02"}) {
        const auto message = unpack_wire(test::from_hex(bytes));
        ASSERT_FALSE(message) << bytes;
        EXPECT_EQ(message.error(), (Error{"сообщение не разобрано", undecodable}));
    }
}

TEST(Wire, RelayDataNeedsNoCopies) {
    const Bytes body = {0xff};
    Bytes packed = {1, 2, 3};
    pack_relay_data(packed, {"s1", body});
    EXPECT_EQ(packed, test::from_hex("17 02 73 31 01 FF"));
    const auto data = unpack_relay_data(packed);
    ASSERT_TRUE(data);
    EXPECT_EQ(data->session_id, "s1");
    EXPECT_EQ(data->body.data(), packed.data() + 5);
    EXPECT_EQ(data->body.size(), 1u);
    EXPECT_FALSE(unpack_relay_data(pack<Wire>(wire::Failure{"s1"})));
}

}  // namespace
