// H.264 encoders in hardware: finding one that takes the whole configuration, and driving it picture by picture
// within a fixed time. Whatever goes wrong ends it; the caller goes on in software.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "pixels/size.h"

namespace qz::picture {

struct HardwareConfig {
    std::chrono::nanoseconds wait = 250ms;  // from giving a picture to getting its access unit
    Size size;
    std::uint32_t bitrate = 0;
    std::uint32_t rate_numerator = 1000, rate_denominator = 33;  // pictures in a second

    Result<> validate() const;
};

// What a driver does for us. It works at its own pace and tells what it is ready for. Its end shuts it down.
// Times count in 100 ns.
class HardwareTransform {
public:
    enum class Event { none, wants_input, has_output };
    struct Output {
        Bytes access_unit;
        std::int64_t time = 0, duration = 0;
    };

    virtual ~HardwareTransform() = default;
    virtual Result<Event> next_event() = 0;  // never waits
    // False when it takes no picture after all.
    virtual Result<bool> submit(ByteView nv12, std::int64_t time, std::int64_t duration) = 0;
    // Nothing when its output changed its format instead, which it fails to do for another size or profile.
    virtual Result<std::optional<Output>> take_output() = 0;
    virtual Result<> force_key_frame() = 0;
    virtual Result<> set_bitrate(std::uint32_t bitrate) = 0;
    virtual void set_least_quantiser(int quantiser) = 0;  // best effort
};

struct HardwareDevice {
    struct Opened {
        std::unique_ptr<HardwareTransform> transform;
        std::string notes;  // what the driver confirmed, for the log
    };
    std::string name;
    // For low delay, constant bit rate, High profile and NV12 from memory; fails when the driver refuses any of it.
    std::function<Result<Opened>(const HardwareConfig&)> open;
};

class HardwareEncoder {
public:
    HardwareEncoder(std::string name, const HardwareConfig& config, std::unique_ptr<HardwareTransform> transform)
        : name_(std::move(name)), config_(config), transform_(std::move(transform)) {}

    // One picture to one access unit, in Annex B form. Never used again after a failure.
    Result<Bytes> encode(ByteView nv12, std::int64_t time, std::int64_t duration, bool key);
    Result<> set_bitrate(std::uint32_t bitrate);
    const std::string& name() const { return name_; }

private:
    Result<HardwareTransform::Output> transform(ByteView nv12, std::int64_t time, std::int64_t duration,
                                                Instant deadline);

    std::string name_;
    HardwareConfig config_;
    std::unique_ptr<HardwareTransform> transform_;
    int credits_ = 0;                       // pictures that it asked for and did not get yet
    std::optional<std::int64_t> accepted_;  // end of the last picture it took
};

// The hardware encoders of this PC. Any thread may search.
class HardwareEncoders {
public:
    explicit HardwareEncoders(std::function<std::vector<HardwareDevice>()> list) : list_(std::move(list)) {}

    // The first device that takes the configuration. That there is none at all is remembered for 10 minutes.
    Result<HardwareEncoder> open_active(const HardwareConfig& config);

private:
    std::function<std::vector<HardwareDevice>()> list_;
    std::atomic<Instant> none_since_{Instant()};  // its start value: never
};

// Shared by the whole process. There is none yet: a PC with such an encoder needs an entry for it in the list, whose
// `open` gives a HardwareTransform over its driver.
HardwareEncoders& hardware_encoders();

}  // namespace qz::picture
