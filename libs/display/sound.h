// Hears what an output device plays, through the sound server of whoever runs this process: a service has none. It
// never starts one.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

namespace qz::platform {

// Used by one thread. After an error it is of no further use: open another.
class SoundTap {
public:
    static constexpr unsigned rate = 16000;  // samples a second, one channel

    struct Output {
        std::string name, title;  // the title is for people
    };
    static std::vector<Output> outputs();  // waits for the sound server, some seconds when that hangs

    // A device by its name; empty: the default output. A chosen one is never replaced by the default one.
    static Result<std::unique_ptr<SoundTap>> open(const std::string& device);
    ~SoundTap();

    // What was played since the last call, waiting for it at most `limit`. Silence gives nothing.
    Result<std::vector<std::int16_t>> read(std::chrono::milliseconds limit);

private:
    struct State;
    explicit SoundTap(std::unique_ptr<State>);
    std::unique_ptr<State> state_;
};

}  // namespace qz::platform
