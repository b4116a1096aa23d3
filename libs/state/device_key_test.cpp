#include "state/device_key.h"

#include <gmock/gmock.h>

#include <map>

#include "platform/identity.h"
#include "platform/machine.h"
#include "platform/sealing.h"
#include "records/state_files.h"
#include "support/scratch.h"
#include "trust/built_in.h"

namespace qz {
namespace {

using platform::KeyStore;
using platform::SealedFor;
using testing::HasSubstr;

// A store that takes Ed25519 keys.
class MemoryStore : public KeyStore {
public:
    std::map<std::string, DeviceKey> keys;

    Result<ByteArray<32>> find(const std::string& name) override {
        if (!keys.contains(name)) return fail("none", no_such_key);
        return keys.at(name).public_key();
    }
    Result<ByteArray<32>> create(const std::string& name) override { return put(name, DeviceKey(Key32({1}))); }
    Result<ByteArray<32>> import(const std::string& name, const Key32& seed) override {
        return put(name, DeviceKey(seed));
    }
    Result<ByteArray<64>> sign(const std::string& name, ByteView message) override {
        return keys.at(name).sign_raw(message);
    }

private:
    ByteArray<32> put(const std::string& name, DeviceKey key) {
        return keys.insert_or_assign(name, key).first->second.public_key();
    }
};

Key32 seed_of(std::uint8_t byte) {
    Key32 seed;
    seed.reveal().fill(byte);
    return seed;
}

class DeviceKeys : public testing::Test {
protected:
    test::ScratchDir scratch;
    test::ScratchVariable machine{"QZ_PLATFORM_ROOT", scratch / "machine"}, user{"LOCALAPPDATA", scratch / "user"};
    test::ScratchVariable client{"QZ_CLIENT_DIR", scratch / "state"};
    platform::Path state = scratch / "state", record = state / "device.key";

    DeviceKeys() { std::filesystem::create_directory(state); }
    ~DeviceKeys() { platform::pretend_local_system(false); }

    ByteArray<32> loaded() {
        const auto key = load_device_key(state, "Q-Zandrel Device");
        EXPECT_TRUE(key) << key.error().text;
        return key ? key->public_key() : ByteArray<32>();
    }
};

TEST(DeviceKey, SignsAsTheStandardSays) {
    const Key32 seed({0x9d, 0x61, 0xb1, 0x9d, 0xef, 0xfd, 0x5a, 0x60, 0xba, 0x84, 0x4a, 0xf4, 0x92, 0xec, 0x2c, 0xc4,
                      0x44, 0x49, 0xc5, 0x69, 0x7b, 0x32, 0x69, 0x19, 0x70, 0x3b, 0xac, 0x03, 0x1c, 0xae, 0x7f, 0x60});
    const DeviceKey key(seed);
    EXPECT_EQ(to_hex(key.public_key()), "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    EXPECT_EQ(to_hex(*key.sign_raw({})),
              "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0"
              "595bbe246"
              "55141438e7a100b");
}

TEST_F(DeviceKeys, StayTheSameFromTheFirstStartOn) {
    const auto first = loaded();
    EXPECT_EQ(loaded(), first);
    EXPECT_THAT(test::read_text(record), testing::StartsWith("QZ02U"));

    platform::pretend_local_system(true);
    EXPECT_EQ(loaded(), first);
    EXPECT_THAT(test::read_text(record), testing::StartsWith("QZ02M"));
}

TEST_F(DeviceKeys, AreNewOnAPcThatWasCopied) {
    if (platform::machine_id().empty()) GTEST_SKIP() << "no PC: an image of one";
    EXPECT_FALSE(forget_copied_key(state));
    const auto first = loaded();
    test::write_text(state / "public_id.txt", "123456789");
    EXPECT_FALSE(forget_copied_key(state));
    EXPECT_EQ(loaded(), first);
    test::write_text(state / "device.machine", "another machine");
    test::write_text(state / "device.key.rotated-1", "an installer's copy");
    EXPECT_TRUE(forget_copied_key(state));
    EXPECT_FALSE(std::filesystem::exists(state / "device.key.rotated-1"));
    EXPECT_NE(loaded(), first);
    EXPECT_FALSE(std::filesystem::exists(state / "public_id.txt"));
    EXPECT_FALSE(forget_copied_key(state));
}

TEST_F(DeviceKeys, OfOlderRecordsAreSealedAnew) {
    const auto seed = seed_of(7);
    const std::string bare(32, 7);
    const auto sealed = platform::seal(seed.reveal(), SealedFor::user);
    for (const auto& old : {bare, "QZ01" + std::string(as_text(*sealed))}) {
        test::write_text(record, old);
        EXPECT_EQ(loaded(), DeviceKey(seed).public_key());
        EXPECT_THAT(test::read_text(record), testing::StartsWith("QZ02U"));
    }
}

TEST_F(DeviceKeys, InDamagedRecordsAreNeverReplaced) {
    const auto short_seed = platform::seal(as_bytes(std::string(31, 'x')), SealedFor::user);
    const std::pair<std::string, const char*> cases[] = {
        {"QZ01", "ключ устройства не открылся"},
        {"QZ02U" + std::string(60, 'x'), "ключ устройства не открылся"},
        {"QZ02U" + std::string(as_text(*short_seed)), "ключ устройства повреждён"},
        {std::string(31, 'x'), "неизвестный или повреждённый формат ключа устройства"},
        {"", "неизвестный или повреждённый формат ключа устройства"},
        {std::string(65537, 'x'), "ArtifactRead (None): превышен лимит образа"}};
    for (const auto& [content, text] : cases) {
        test::write_text(record, content);
        EXPECT_EQ(load_device_key(state, std::nullopt).error().text, text);
        EXPECT_EQ(test::read_text(record), content);
    }
}

TEST_F(DeviceKeys, MoveIntoAStoreThatTakesThem) {
    const auto before = loaded();
    MemoryStore store;
    const auto moved = load_device_key(state, "name", store);
    EXPECT_EQ(moved->public_key(), before);
    EXPECT_FALSE(std::filesystem::exists(record));
    EXPECT_EQ(*moved->sign_raw(as_bytes("x")), *store.sign("name", as_bytes("x")));

    // A record of another key is not allowed to win over the store, nor the other way round.
    secure_state::write(record, std::string(32, 7));
    platform::pretend_local_system(true);
    EXPECT_EQ(load_device_key(state, "name", store).error().text,
              "ключ в хранилище Windows не совпал с файлом на этом ПК");
    platform::pretend_local_system(false);
    EXPECT_EQ(load_device_key(state, "name", store)->public_key(), DeviceKey(seed_of(7)).public_key());
    EXPECT_EQ(*store.find("name"), before);
}

TEST_F(DeviceKeys, OfAUserLieInTheirOwnFolderOnlyOnceTheyExistThere) {
    const test::ScratchVariable unset("QZ_CLIENT_DIR", std::nullopt);
    EXPECT_EQ(*device_key_path(state), record);
    test::write_text(scratch / "user/Q-Zandrel/device.key", "x");
    EXPECT_EQ(*device_key_path(state), scratch / "user/Q-Zandrel/device.key");
    test::write_text(record, "x");
    EXPECT_EQ(*device_key_path(state), record);
}

TEST_F(DeviceKeys, AreKeptForAUserWhoseHomeLiesBehindALink) {
    std::filesystem::create_directory(scratch / "real");
    std::filesystem::create_directory_symlink(scratch / "real", scratch / "home");
    const test::ScratchVariable unset("LOCALAPPDATA", std::nullopt), home("HOME", scratch / "home");
    EXPECT_EQ(loaded(), loaded());
}

TEST(ServerMaterial, MustBeWhatTheProgramWasBuiltWith) {
    test::ScratchDir scratch;
    const auto certificate = scratch / "control.cert.der", key = scratch / "server.ed25519.pub";
    const auto refusal = [&] { return server_material(certificate, key).error().text; };
    EXPECT_THAT(refusal(), HasSubstr("нет сертификата сервера: "));
    std::string der(as_text(trust::control_certificate));
    test::write_text(certificate, der);
    EXPECT_THAT(refusal(), HasSubstr("нет ключа подписи сервера: "));
    test::write_text(key, as_text(trust::server_signing_key));
    EXPECT_EQ(server_material(certificate, key)->signing_key, trust::server_signing_key);

    test::write_text(key, std::string(as_text(trust::server_signing_key)) + "x");
    EXPECT_THAT(refusal(), HasSubstr("ключ подписи сервера: не совпадает со встроенным корнем доверия"));
    der.back() ^= 1;
    test::write_text(certificate, der);
    EXPECT_THAT(refusal(), HasSubstr("сертификат сервера: не совпадает со встроенным корнем доверия"));
}

}  // namespace
}  // namespace qz
