// What this PC would play, for tests.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <memory>
#include <vector>

#include "support/program.h"
#include "support/scratch.h"
#include "support/soon.h"

namespace qz::test {

// A sound server of the test's own with two outputs, "first" (the default) and "second".
class SoundServer {
public:
    SoundServer() {
        auto socket = (folder_ / "socket").string();
        programs_.push_back(
            start_program("pulseaudio -n --daemonize=no --use-pid-file=no --exit-idle-time=-1 --disable-shm=yes"
                          " -L 'module-native-protocol-unix socket=" +
                          socket +
                          " auth-anonymous=1'"
                          " -L 'module-null-sink sink_name=first rate=48000 norewinds=1'"
                          " -L 'module-null-sink sink_name=second rate=44100 norewinds=1'"));
        soon([&] { return std::filesystem::exists(socket); });
    }
    ~SoundServer() { stop(); }
    void stop() {
        for (auto& program : programs_) end_program(program);
    }
    // It hears a tone, and the server prefers it to everything recorded so far.
    void plug_in_microphone() { ASSERT_EQ(system("pactl load-module module-sine-source >/dev/null"), 0); }
    void stop_playing() {
        end_program(programs_.back());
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
        programs_.push_back(start_program("pacat --raw --format=s16le --rate=48000 --channels=1 --device=" + device +
                                          " " + sound.string()));
    }

private:
    ScratchDir folder_;
    std::vector<std::unique_ptr<ScratchVariable>> places_ = [&] {
        std::vector<std::unique_ptr<ScratchVariable>> all;
        for (const char* name :
             {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "PULSE_RUNTIME_PATH", "PULSE_STATE_PATH"})
            all.push_back(std::make_unique<ScratchVariable>(name, folder_.path()));
        all.push_back(std::make_unique<ScratchVariable>("PULSE_SERVER", "unix:" + (folder_ / "socket").string()));
        return all;
    }();
    std::vector<platform::Child> programs_;
};

}  // namespace qz::test
