#include "screen/sound.h"

#include <gmock/gmock.h>

#include <sys/stat.h>

#include <cmath>
#include <fstream>

#include "base/clock.h"
#include "display/sound.h"
#include "platform/sessions.h"
#include "support/program.h"
#include "support/scratch.h"
#include "support/soon.h"

namespace qz::sound {
namespace {

// A sound server of the test's own with two outputs, "first" (the default) and "second".
class Server {
public:
    Server() {
        auto socket = (folder_ / "socket").string();
        programs_.push_back(
            test::start_program("pulseaudio -n --daemonize=no --use-pid-file=no --exit-idle-time=-1 --disable-shm=yes"
                                " -L 'module-native-protocol-unix socket=" +
                                socket +
                                " auth-anonymous=1'"
                                " -L 'module-null-sink sink_name=first rate=48000 norewinds=1'"
                                " -L 'module-null-sink sink_name=second rate=44100 norewinds=1'"));
        for (int i = 0; i < 300 && !std::filesystem::exists(socket); ++i) usleep(10'000);
    }
    ~Server() { stop(); }
    void stop() {
        for (auto& program : programs_) test::end_program(program);
    }
    // It hears a tone, and the server prefers it to everything recorded so far.
    void plug_in_microphone() { ASSERT_EQ(system("pactl load-module module-sine-source >/dev/null"), 0); }
    void let_everybody_in() { chmod(folder_.path().c_str(), 0755); }
    void stop_playing() {
        test::end_program(programs_.back());
        programs_.pop_back();
    }
    // Plays a tone of 440 Hz for a minute.
    void play(const std::string& device) {
        auto sound = folder_ / "tone";
        std::ofstream out(sound, std::ios::binary);
        for (int i = 0; i < 48000 * 60; ++i) {
            auto sample = std::int16_t(16000 * std::sin(2 * M_PI * 440 * i / 48000));
            out.write(reinterpret_cast<const char*>(&sample), sizeof sample);
        }
        out.close();
        programs_.push_back(test::start_program(
            "pacat --raw --format=s16le --rate=48000 --channels=1 --device=" + device + " " + sound.string()));
    }

private:
    test::ScratchDir folder_;
    std::vector<std::unique_ptr<test::ScratchVariable>> places_ = [&] {
        std::vector<std::unique_ptr<test::ScratchVariable>> all;
        for (const char* name :
             {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "PULSE_RUNTIME_PATH", "PULSE_STATE_PATH"})
            all.push_back(std::make_unique<test::ScratchVariable>(name, folder_.path()));
        all.push_back(std::make_unique<test::ScratchVariable>("DISPLAY", ":test"));  // makes it this user's session
        all.push_back(std::make_unique<test::ScratchVariable>("PULSE_SERVER", "unix:" + (folder_ / "socket").string()));
        return all;
    }();
    std::vector<platform::Child> programs_;
};

struct Sound : testing::Test {
    void SetUp() override {
        if (!test::has_sound_server()) GTEST_SKIP() << "no pulseaudio here";
    }
};

std::optional<Bytes> next_packet(Ear& ear) {
    for (int i = 0; i < 500; ++i, usleep(10'000))
        if (auto packet = ear.take_packet()) return packet;
    return {};
}

TEST_F(Sound, OpensEachOutputByItsName) {
    Server server;
    const auto outputs = platform::SoundTap::outputs();
    EXPECT_EQ(outputs.size(), 2u);
    for (const auto& output : outputs) EXPECT_TRUE(platform::SoundTap::open(output.name)) << output.title;
}

TEST_F(Sound, HearsWhatTheChosenDevicePlays) {
    Server server;
    Ear ear;
    ear.want(true);
    server.play("second");
    usleep(300'000);
    EXPECT_FALSE(ear.take_packet()) << "the default output is silent";
    ear.choose("second");
    next_packet(ear);
    // The tone crosses zero 880 times a second, 26 times in a packet.
    auto packet = next_packet(ear);
    ASSERT_TRUE(packet);
    ASSERT_EQ(packet->size(), 960u);
    int crossings = 0;
    for (std::size_t i = 2; i < packet->size(); i += 2)
        crossings += (load_le<std::uint16_t>(&(*packet)[i]) ^ load_le<std::uint16_t>(&(*packet)[i - 2])) >> 15;
    EXPECT_NEAR(crossings, 26, 2);

    ear.want(false);
    EXPECT_FALSE(ear.take_packet());
    EXPECT_FALSE(ear.take_error());
    ear.choose("third");
    ear.want(true);
    std::optional<std::string> error;
    for (int i = 0; i < 300 && !(error = ear.take_error()); ++i) usleep(10'000);
    EXPECT_EQ(error, "Звук временно недоступен, повторяем открытие устройства: выбранное устройство звука недоступно");
}

TEST_F(Sound, NeverListensIntoTheRoom) {
    Server server;
    auto tap = platform::SoundTap::open("");
    ASSERT_TRUE(tap);
    server.plug_in_microphone();
    for (int i = 0; i < 25; ++i) EXPECT_THAT((*tap)->read(1000ms).value(), testing::IsEmpty());
}

TEST_F(Sound, FailsWithoutAServer) {
    Server server;
    auto tap = platform::SoundTap::open("");
    ASSERT_TRUE(tap);
    server.stop();
    EXPECT_TRUE(test::soon([&] { return !(*tap)->read(1000ms); })) << "what it had still played may come first";
    EXPECT_EQ(platform::SoundTap::open("").error().text, "нет устройства вывода");
}

TEST_F(Sound, LeavesFilesAloneThatThePersonMayNotTouch) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can act as somebody else";
    Server server;
    test::ScratchDir dir;
    chmod(dir.path().c_str(), 0755);
    server.let_everybody_in();
    test::ScratchVariable root("QZ_PLATFORM_ROOT", dir.path());
    const auto secret = dir / "secret";
    test::write_text(secret, "of the system");
    chmod(secret.c_str(), 0600);
    const platform::Session session{
        .user = 1, .environment = {{"PULSE_SERVER", getenv("PULSE_SERVER")}, {"PULSE_COOKIE", secret}}};
    ASSERT_TRUE(platform::set_sessions({&session, 1}));
    EXPECT_TRUE(platform::SoundTap::open(""));
    EXPECT_EQ(test::read_text(secret), "of the system");
}

TEST_F(Sound, FollowsThePersonToAnotherOutput) {
    Server server;
    Ear ear;
    ear.want(true);
    server.play("first");
    ASSERT_TRUE(next_packet(ear));
    server.stop_playing();
    do usleep(100'000);
    while (ear.take_packet());
    server.play("second");
    ASSERT_EQ(system("pactl set-default-sink second"), 0);
    EXPECT_FALSE(ear.take_packet());
    advance_clock(5s);
    EXPECT_TRUE(next_packet(ear));
}

TEST_F(Sound, LeavesWhoeverLeavesTheScreen) {
    Server server;
    test::ScratchDir dir;
    test::ScratchVariable root("QZ_PLATFORM_ROOT", dir.path());
    platform::Session session{.id = 2, .environment = {{"PULSE_SERVER", getenv("PULSE_SERVER")}}};
    ASSERT_TRUE(platform::set_sessions({&session, 1}));
    Ear ear;
    ear.want(true);
    server.play("first");
    ASSERT_TRUE(next_packet(ear));
    session = {.id = 3, .environment = {{"PULSE_SERVER", "unix:/nowhere"}}};
    ASSERT_TRUE(platform::set_sessions({&session, 1}));
    std::optional<std::string> error;
    for (int i = 0; i < 300 && !(error = ear.take_error()); ++i) usleep(10'000);
    EXPECT_TRUE(error);
    while (ear.take_packet());
    usleep(100'000);
    EXPECT_FALSE(ear.take_packet());
}

TEST(Ear, TakesOnlyNamesOfDevices) {
    EXPECT_TRUE(is_device_name("колонки 1"));
    for (const std::string& bad : {std::string(), std::string(513, 'x'), std::string("a\tb"), std::string("a\u0085b")})
        EXPECT_FALSE(is_device_name(bad));
}

}  // namespace
}  // namespace qz::sound
