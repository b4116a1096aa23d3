#include <gmock/gmock.h>

#include "channel/commands.h"
#include "channel/events.h"
#include "support/message_bytes.h"

using namespace qz;
using test::expect_bytes, test::from_hex;

namespace {

TEST(Channel, CommandsHaveTheirBytes) {
    const std::pair<ClientCommand, std::string_view> cases[] = {
        {command::SetAccessPassword{SecretText("ab")}, "01 02 61 62"},
        {command::Input{proto::input::Key{13, true}}, "07 03 0D 01"},
        {command::DropOpen{{"1", "2"}, "p", SecretText("s")}, "11 02 01 31 01 32 01 70 01 73"},
        {command::SetIdleLimit{255}, "2F FF"},
        {command::TunnelOpen{80, "h", 443}, "39 50 01 68 BB 03"},
        {command::Terminal{"s", proto::terminal::Output{1, 2, {3}}}, "49 01 73 04 01 02 01 03"},
        {command::Ping{}, "4A"},
        {command::ConsentMask{"r", true, 300}, "59 01 72 01 AC 02"},
        {command::SetLanPort{65535}, "5F FF FF 03"},
        {command::AddressSaveFull{"1", "l", "n", "g"}, "65 01 31 01 6C 01 6E 01 67"},
        {command::GroupRemove{"g"}, "67 01 67"},
    };
    for (const auto& [message, bytes] : cases) expect_bytes(message, bytes);
    const auto group = proto::unpack<ClientCommand>(from_hex("E6 00 01 61 01 62"));
    EXPECT_TRUE(group && std::holds_alternative<command::GroupPut>(*group));
}

TEST(Channel, EventsHaveTheirBytes) {
    const std::pair<ServiceEvent, std::string_view> cases[] = {
        {event::Denied{}, "05"},
        {event::Frame{{2, 1, std::make_shared<const Bytes>(Bytes{1, 2})}}, "06 02 01 02 01 02"},
        {event::CursorShape{1, 2, -1, 3, 4, 5, {6}}, "07 01 02 01 06 04 05 01 06"},
        {event::FileProgress{"f", 1, 2, false, true, 3, ~0u}, "15 01 66 01 02 00 01 03 FF FF FF FF 0F"},
        {event::HostInfo{"t", {}, 5, "e"}, "25 01 74 00 05 01 01 65"},
        {event::UpdateNotice{1, "i", "o", 300, 2, 50, {}}, "26 01 01 69 01 01 6F AC 02 02 32 00"},
        {event::ChatHistory{"s", "p", {{true, "a"}}}, "2C 01 73 01 70 01 01 01 61"},
        {event::Pong{}, "32"},
        {event::FrameRing{"r", 8'388'608, 3}, "36 01 72 80 80 80 04 03"},
        {event::Scoped{"abc", std::make_shared<const ServiceEvent>(event::Notice{"x"})}, "3B 03 61 62 63 04 01 78"},
        {event::AddressBookGrouped{{{"1", "l", "n", -1, "g"}}, {{"g", "G"}}},
         "42 01 01 31 01 6C 01 6E 01 01 01 67 01 01 67 01 47"},
        {event::Outcome{300, {}}, "43 AC 02 00"},
        {event::Outcome{47, "e"}, "43 2F 01 01 65"},
    };
    for (const auto& [message, bytes] : cases) expect_bytes(message, bytes);

    const auto nested = proto::unpack<ServiceEvent>(from_hex("3B 01 61 3B 01 62 04 01 78"));
    ASSERT_TRUE(nested);
    const auto& inner = std::get<event::Scoped>(*std::get<event::Scoped>(*nested).event);
    EXPECT_EQ(std::get<event::Notice>(*inner.event).text, "x");
}

TEST(Channel, DecodingFaultsAreNamed) {
    constexpr std::string_view end = "Hit the end of buffer, expected more data";
    constexpr std::string_view varint = "Found a varint that didn't terminate. Is the usize too big for this platform?";
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", end},
        {"1F 01", end},
        {"04 02 61", end},
        {"FF FF FF FF 10", varint},
        {"3E FF FF 04", varint},
        {"44", "Serde Deserialization Error"},
        {"14 02", "Found a bool that wasn't 0 or 1"},
        {"04 02 C3 28", "Tried to parse invalid utf-8"},
        {"26 01 01 69 02", "Found an Option discriminant that wasn't 0 or 1"},
    };
    for (const auto& [bytes, text] : cases) {
        const char* fault = "";
        EXPECT_FALSE(proto::unpack<ServiceEvent>(from_hex(bytes), &fault));
        EXPECT_EQ(fault, text) << bytes;
    }
    for (auto bytes : {"68", "25 02", "5F FF FF 04", "00 01 02 03"})
        EXPECT_FALSE(proto::unpack<ClientCommand>(from_hex(bytes))) << bytes;
}

}  // namespace
