#include "screen/sound.h"

#include <gmock/gmock.h>

#include <mutex>

#include "base/clock.h"
#include "display/sound.h"
#include "support/sound_server.h"

namespace qz::sound {
namespace {

struct Sound : testing::Test {
    void SetUp() override {
        if (!test::has_sound_server()) GTEST_SKIP() << "no pulseaudio here";
    }
};

struct Listener {
    std::mutex lock;
    std::vector<Bytes> packets;
    std::vector<std::string> errors;
    Ear ear{[this](Bytes packet) { put(packets, std::move(packet)); },
            [this](std::string error) { put(errors, std::move(error)); }};

    template <class T>
    void put(std::vector<T>& to, T news) {
        std::lock_guard guard(lock);
        to.push_back(std::move(news));
    }
    // Since it was asked last.
    template <class T>
    std::optional<T> last(std::vector<T>& from) {
        std::lock_guard guard(lock);
        auto all = std::exchange(from, {});
        return all.empty() ? std::nullopt : std::optional(std::move(all.back()));
    }
    bool hears() {
        return test::soon([this] { return last(packets).has_value(); });
    }
};

TEST_F(Sound, OpensEachOutputByItsName) {
    test::SoundServer server;
    const auto outputs = platform::SoundTap::outputs();
    EXPECT_EQ(outputs.size(), 2u);
    for (const auto& output : outputs) EXPECT_TRUE(platform::SoundTap::open(output.name)) << output.title;
}

TEST_F(Sound, HearsWhatTheChosenDevicePlays) {
    test::SoundServer server;
    Listener listener;
    listener.ear.listen("");
    server.play("second");
    usleep(300'000);
    EXPECT_FALSE(listener.last(listener.packets)) << "the default output is silent";
    listener.ear.listen("second");
    ASSERT_TRUE(listener.hears());
    // The tone crosses zero 880 times a second, 26 times in a packet.
    std::optional<Bytes> packet;
    ASSERT_TRUE(test::soon([&] { return (packet = listener.last(listener.packets)).has_value(); }));
    ASSERT_EQ(packet->size(), packet_size);
    int crossings = 0;
    for (std::size_t i = 2; i < packet->size(); i += 2)
        crossings += (load_le<std::uint16_t>(&(*packet)[i]) ^ load_le<std::uint16_t>(&(*packet)[i - 2])) >> 15;
    EXPECT_NEAR(crossings, 26, 2);

    listener.ear.listen({});
    usleep(100'000);
    listener.last(listener.packets);
    usleep(100'000);
    EXPECT_FALSE(listener.last(listener.packets));
    EXPECT_FALSE(listener.last(listener.errors));
    listener.ear.listen("third");
    std::optional<std::string> error;
    EXPECT_TRUE(test::soon([&] { return (error = listener.last(listener.errors)).has_value(); }));
    EXPECT_EQ(error, "Звук временно недоступен, повторяем открытие устройства: выбранное устройство звука недоступно");
}

TEST_F(Sound, NeverListensIntoTheRoom) {
    test::SoundServer server;
    auto tap = platform::SoundTap::open("");
    ASSERT_TRUE(tap);
    server.plug_in_microphone();
    for (int i = 0; i < 25; ++i) EXPECT_THAT((*tap)->read(1000ms).value(), testing::IsEmpty());
}

TEST_F(Sound, FailsWithoutAServer) {
    test::SoundServer server;
    auto tap = platform::SoundTap::open("");
    ASSERT_TRUE(tap);
    server.stop();
    EXPECT_TRUE(test::soon([&] { return !(*tap)->read(1000ms); })) << "what it had still played may come first";
    EXPECT_EQ(platform::SoundTap::open("").error().text, "нет устройства вывода");
}

TEST_F(Sound, FollowsThePersonToAnotherOutput) {
    test::SoundServer server;
    Listener listener;
    listener.ear.listen("");
    server.play("first");
    ASSERT_TRUE(listener.hears());
    server.stop_playing();
    do usleep(100'000);
    while (listener.last(listener.packets));
    server.play("second");
    ASSERT_EQ(system("pactl set-default-sink second"), 0);
    EXPECT_FALSE(listener.last(listener.packets));
    advance_clock(5s);
    EXPECT_TRUE(listener.hears());
}

TEST(Ear, TakesOnlyNamesOfDevices) {
    EXPECT_TRUE(is_device_name("колонки 1"));
    for (const std::string& bad : {std::string(), std::string(513, 'x'), std::string("a\tb"), std::string("a\u0085b")})
        EXPECT_FALSE(is_device_name(bad));
}

}  // namespace
}  // namespace qz::sound
