#include "video/hardware_encoder.h"

#include <gtest/gtest.h>

#include "support/decoder.h"
#include "support/picture.h"
#include "video/live_encoder.h"

namespace qz::picture {
using test::Bgr, test::distance, test::test_picture;
namespace {

using Event = HardwareTransform::Event;

const Bytes key_unit{0, 0, 0, 1, 0x67, 100, 0, 0, 1, 0x68, 1, 0, 0, 1, 0x65, 1};
const Bytes plain_unit{0, 0, 0, 1, 0x41, 1};
constexpr Size size{64, 32};
const Bytes nv12(size.yuv_bytes());

// Plays a driver: answers in the order of `events`, then with nothing while time goes by.
struct Script {
    std::vector<Event> events{Event::wants_input, Event::has_output};
    Bytes unit = key_unit;
    std::int64_t late = 0;   // added to the output's time stamp
    int format_changes = 0;  // before there is output
    int refusals = 0;        // of a picture
    Clock::duration slow{};  // time that each event takes
    std::uint32_t bitrate = 0;
    int ended = 0;
};

class Scripted : public HardwareTransform {
public:
    explicit Scripted(Script& script) : script_(script) {}
    ~Scripted() override { ++script_.ended; }

    Result<Event> next_event() override {
        advance_clock(script_.slow);
        if (next_ < script_.events.size()) return script_.events[next_++];
        advance_clock(10ms);
        return Event::none;
    }
    Result<bool> submit(ByteView, std::int64_t time, std::int64_t duration) override {
        if (script_.refusals-- > 0) return false;
        output_ = {script_.unit, time + script_.late, duration};
        return true;
    }
    Result<std::optional<Output>> take_output() override {
        if (script_.format_changes-- > 0) return std::nullopt;
        next_ = 0;
        return output_;
    }
    Result<> force_key_frame() override { return {}; }
    Result<> set_bitrate(std::uint32_t bitrate) override {
        script_.bitrate = bitrate;
        return {};
    }
    void set_least_quantiser(int) override {}

private:
    Script& script_;
    std::size_t next_ = 0;
    Output output_;
};

HardwareDevice device(std::string name, Script& script) {
    return {name, [&script](const HardwareConfig&) {
                return Result<HardwareDevice::Opened>({std::make_unique<Scripted>(script), "cbr=confirmed"});
            }};
}
HardwareDevice refusing(std::string name) {
    return {name, [](const HardwareConfig&) -> Result<HardwareDevice::Opened> { return fail("LowLatency"); }};
}

TEST(HardwareConfig, StaysWithinWhatDriversTake) {
    const HardwareConfig good{.size = {1920, 1080}, .bitrate = 3'000'000};
    const auto refusal = [&](auto change) {
        auto config = good;
        change(config);
        const auto valid = config.validate();
        return valid ? "" : valid.error().text;
    };
    const std::string bad_size = "аппаратный H264: размер NV12 вне чётных границ 4096×2160";
    const std::string bad_rate = "аппаратный H264: частота вне 1…120 к/с";
    EXPECT_EQ(refusal([](auto& c) { c.size = {4096, 2160}; }), "");
    EXPECT_EQ(refusal([](auto& c) { c.size = {4098, 2160}; }), bad_size);
    EXPECT_EQ(refusal([](auto& c) { c.size = {1919, 1080}; }), bad_size);
    EXPECT_EQ(refusal([](auto& c) { c.bitrate = 63'999; }), "аппаратный H264: битрейт вне 64 Кбит/с…100 Мбит/с");
    EXPECT_EQ(refusal([](auto& c) { c.rate_numerator = 120, c.rate_denominator = 1; }), "");
    EXPECT_EQ(refusal([](auto& c) { c.rate_numerator = 121, c.rate_denominator = 1; }), bad_rate);
    EXPECT_EQ(refusal([](auto& c) { c.rate_denominator = 1001; }), bad_rate);
    EXPECT_EQ(refusal([](auto& c) { c.wait = 2s; }), "");
    EXPECT_EQ(refusal([](auto& c) { c.wait = 2s + 1ns; }), "аппаратный H264: бюджет ожидания вне 5…2000 мс");
}

TEST(HardwareEncoders, TakeTheFirstThatWorksAndRememberThatThereIsNone) {
    int searches = 0;
    Script script;
    std::vector<HardwareDevice> devices;
    HardwareEncoders encoders([&] {
        ++searches;
        return devices;
    });
    const HardwareConfig config{.size = size, .bitrate = 3'000'000};
    const auto outcome = [&] {
        const auto opened = encoders.open_active(config);
        return opened ? opened->name() : opened.error().text;
    };
    for (int i = 0; i < 2; ++i) EXPECT_EQ(outcome(), "аппаратный H264: подходящих MFT нет");
    EXPECT_EQ(searches, 1);
    devices = {refusing("A"), refusing("B")};
    advance_clock(600s);
    EXPECT_EQ(outcome(), "аппаратный H264 недоступен: A: LowLatency; B: LowLatency");
    devices.push_back(device("C", script));
    EXPECT_EQ(outcome(), "C");
    EXPECT_EQ(searches, 3);
}

TEST(HardwareEncoder, AcceptsOnlyWhatAnswersThePictureInTime) {
    constexpr auto in = Event::wants_input, out = Event::has_output;
    struct Case {
        std::string failure;
        Script script;
    };
    for (auto& [failure, script] : std::vector<Case>{
             {"", {}},
             {"", {.events = {in, in, in, out}, .refusals = 1}},
             {"", {.events = {in, out, out, out}, .format_changes = 2}},
             {"аппаратный H264: повторная смена формата", {.events = {in, out, out, out}, .format_changes = 3}},
             {"аппаратный H264: ProcessInput: повторный отказ", {.events = {in, in}, .refusals = 2}},
             {"аппаратный H264: выход без текущего входа", {.events = {out}}},
             {"аппаратный H264: неверный поток или избыток NeedInput", {.events = {in, in, in, in, in}}},
             {"аппаратный H264: истёк бюджет кадра; нужен software IDR", {.events = {in}}},
             {"аппаратный H264: драйвер вернул просроченный кадр; нужен software IDR", {.slow = 130ms}},
             {"аппаратный H264: timestamp 1 вместо 0; выход отброшен", {.late = 1}},
             {"аппаратный H264: нет требуемого IDR с SPS/PPS; нужен software IDR", {.unit = plain_unit}},
             {"аппаратный H264: нет требуемого IDR с SPS/PPS; нужен software IDR", {.unit = {0, 0, 1, 0x65, 1}}},
             {"аппаратный H264: выход не Annex B", {.unit = {7, 0, 0, 1, 0x65, 1}}},
         }) {
        HardwareEncoder encoder("A", {.size = size, .bitrate = 3'000'000}, std::make_unique<Scripted>(script));
        const auto unit = encoder.encode(nv12, 0, 330'000, false);
        EXPECT_EQ(unit ? "" : unit.error().text, failure);
    }
}

TEST(HardwareEncoder, WantsPicturesInOrder) {
    Script script;
    HardwareEncoder encoder("A", {.size = size, .bitrate = 3'000'000}, std::make_unique<Scripted>(script));
    const auto encode = [&](std::int64_t time, ByteView picture = nv12) {
        return encoder.encode(picture, time, 10, false).has_value();
    };
    EXPECT_TRUE(encode(0));
    script.unit = plain_unit;
    EXPECT_TRUE(encode(10));
    EXPECT_FALSE(encode(19));
    EXPECT_FALSE(encode(30, ByteView(nv12).subspan(1)));
    EXPECT_FALSE(encoder.set_bitrate(1));
    EXPECT_TRUE(encoder.set_bitrate(5'000'000));
    EXPECT_EQ(script.bitrate, 5'000'000u);
}

TEST(LiveEncoder, GoesOnInSoftwareWhenTheHardwareFails) {
    Script script;
    HardwareEncoders encoders([&] { return std::vector{device("A", script)}; });
    LiveEncoder encoder(encoders);
    encoder.configure({.mode = 3});
    constexpr Bgr red{30, 40, 200};
    const auto picture = test_picture({320, 240}, red);
    Bytes unit;
    const auto encode = [&](int frame) {
        return encoder.encode_into(picture, {320, 240}, false, {}, Instant(16ms * frame), unit).value();
    };
    EXPECT_TRUE(encode(0).key);
    EXPECT_EQ(encoder.backend(), Backend::hardware);
    script.unit = plain_unit;
    EXPECT_FALSE(encode(1).key);

    script.events = {};  // it hangs
    EXPECT_TRUE(encode(2).key);
    EXPECT_EQ(encoder.backend(), Backend::software);
    EXPECT_EQ(script.ended, 1);
    test::Decoder decoder;
    const auto shown = decoder.decode(1, {320, 240}, true, unit, {.bgra = true});
    EXPECT_LE(distance(*shown.value().value().bgra, {320, 240}, red), 40);

    encoder.drop_backend();
    EXPECT_TRUE(encode(3).key);
    EXPECT_EQ(encoder.backend(), Backend::software);  // for good
}

}  // namespace
}  // namespace qz::picture
