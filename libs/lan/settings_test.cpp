#include "lan/settings.h"

#include <gmock/gmock.h>

#include "lan/trust.h"
#include "lan/wake.h"
#include "support/hex.h"
#include "support/scratch.h"

using namespace qz;
using namespace qz::lan;
using test::read_text;
using test::write_text;

namespace {

struct LanState : testing::Test {
    test::ScratchDir folder;
    const Path state = folder / "state";
    test::ScratchVariable port{"QZ_LAN_PORT", std::nullopt};

    LanState() { std::filesystem::create_directory(state); }
};

TEST_F(LanState, SwitchesHaveTheirDefaultsAndFiles) {
    EXPECT_FALSE(lan_only_enabled(state));
    EXPECT_TRUE(lan_direct_enabled(state));
    EXPECT_TRUE(lan_discovery_enabled(state));
    write_text(state / "lan-only", "on");
    write_text(state / "lan-direct", "off");
    write_text(state / "lan-discovery", "off\n");
    EXPECT_TRUE(lan_only_enabled(state));
    EXPECT_FALSE(lan_direct_enabled(state));
    EXPECT_FALSE(lan_discovery_enabled(state));

    // A file of ours that others may have changed counts as the stricter setting.
    for (const auto name : {"lan-only", "lan-direct", "lan-discovery"}) {
        write_text(state / name, "");
        std::filesystem::permissions(state / name, std::filesystem::perms(0666));
    }
    EXPECT_TRUE(lan_only_enabled(state));
    EXPECT_FALSE(lan_direct_enabled(state));
    EXPECT_FALSE(lan_discovery_enabled(state));
}

TEST_F(LanState, PortComesFromEnvironmentThenFile) {
    EXPECT_EQ(configured_lan_port(state), 47230);
    write_text(state / "lan-port", "5000");
    EXPECT_EQ(configured_lan_port(state), 5000);
    EXPECT_EQ(lan_port(), 47230);
    for (const auto& [text, expected] :
         {std::pair("6000", 6000), {"+6000", 6000}, {"0", 5000}, {"6000 ", 5000}, {"x", 5000}}) {
        const test::ScratchVariable variable("QZ_LAN_PORT", text);
        EXPECT_EQ(configured_lan_port(state), expected) << text;
    }
}

TEST_F(LanState, RemembersWhichDeviceCameFromWhere) {
    const auto key = [](std::uint8_t byte) { return PublicKey{byte}; };
    EXPECT_EQ(device_fingerprint({}), "66687AADF862BD77");
    EXPECT_EQ(lan_trust_note(state, "10.0.0.1", key(1)), "Новое устройство: сверьте код, прежде чем вводить пароль");
    EXPECT_TRUE(remember_device(state, "10.0.0.1", key(1)));
    EXPECT_TRUE(remember_device(state, "10.0.0.2", key(9)));
    EXPECT_EQ(lan_trust_note(state, "10.0.0.1", key(1)), "Знакомое устройство");
    EXPECT_TRUE(remember_device(state, "10.0.0.1", key(2)));
    EXPECT_EQ(lan_trust_note(state, "10.0.0.1", key(1)), "Ключ устройства изменился! Убедитесь, что это тот же ПК");
    EXPECT_TRUE(remember_device(state, "10.0.0.1", key(1)));
    EXPECT_EQ(read_text(state / "trusted.txt"), "10.0.0.2|" + device_fingerprint(key(9)) + "\n10.0.0.1|" +
                                                    device_fingerprint(key(2)) + "\n10.0.0.1|" +
                                                    device_fingerprint(key(1)));
    for (std::uint8_t i = 10; i < 20; ++i) EXPECT_TRUE(remember_device(state, "10.0.0.1", key(i)));
    const auto text = read_text(state / "trusted.txt");
    EXPECT_EQ(std::ranges::count(text, '\n'), 8);
    EXPECT_FALSE(text.contains(device_fingerprint(key(11))));
    EXPECT_TRUE(text.contains(device_fingerprint(key(12))));
}

TEST_F(LanState, KeepsWakeAddressesByNumberOnly) {
    EXPECT_TRUE(wake::remember(state, "123456789", {1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(as_bytes(read_text(state / "wake" / "123456789")).size(), 6u);
    EXPECT_FALSE(wake::remember(state, "../123456789", {1, 2, 3, 4, 5, 6}));
    EXPECT_FALSE(wake::remember(state, "12345678", {1, 2, 3, 4, 5, 6}));
    EXPECT_FALSE(std::filesystem::exists(state / "123456789"));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(state / "wake"), {}), 1);
    std::filesystem::remove_all(state / "wake");
    test::write_text(state / "wake", "no folder");
    EXPECT_FALSE(wake::remember(state, "123456789", {1, 2, 3, 4, 5, 6}));

    const auto packet = wake::magic_packet({0, 0x11, 0x22, 0x33, 0x44, 0x55});
    EXPECT_EQ(packet.size(), 102u);
    EXPECT_EQ(Bytes(packet.begin(), packet.begin() + 14), test::from_hex("FFFFFFFFFFFF 001122334455 0011"));
}

}  // namespace
