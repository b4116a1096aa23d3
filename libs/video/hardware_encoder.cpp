#include "video/hardware_encoder.h"

#include <algorithm>
#include <thread>

#include "diag/log.h"
#include "video/h264.h"

namespace qz::picture {
namespace {

constexpr auto search_again = 600s;
constexpr int most_events = 512;  // for one picture
constexpr int most_credits = 3;
constexpr int most_format_changes = 2;
constexpr int first_picture_quantiser = 44;  // keeps the first key frame small

}  // namespace

Result<> HardwareConfig::validate() const {
    if (size.width < 1 || size.width > 4096 || size.height < 1 || size.height > 2160 || !size.even())
        return fail("аппаратный H264: размер NV12 вне чётных границ 4096×2160");
    if (bitrate < 64'000 || bitrate > 100'000'000) return fail("аппаратный H264: битрейт вне 64 Кбит/с…100 Мбит/с");
    if (rate_numerator < 1 || rate_numerator > 120'000 || rate_denominator < 1 || rate_denominator > 100'000 ||
        rate_numerator < rate_denominator || rate_numerator > 120ull * rate_denominator)
        return fail("аппаратный H264: частота вне 1…120 к/с");
    if (wait < 5ms || wait > 2s) return fail("аппаратный H264: бюджет ожидания вне 5…2000 мс");
    return {};
}

Result<HardwareEncoder> HardwareEncoders::open_active(const HardwareConfig& config) {
    const std::string none = "аппаратный H264: подходящих MFT нет";
    if (const auto since = none_since_.load(); since != Instant() && elapsed(since) < search_again) return fail(none);
    const auto devices = list_();
    if (devices.empty()) {
        none_since_ = Clock::now();
        return fail(none);
    }
    std::string refusals;
    for (const auto& device : devices) {
        auto opened = device.open(config);
        if (opened) {
            diag("аппаратный H264 {} {}x{}@{}/{}: {}", device.name, config.size.width, config.size.height,
                 config.rate_numerator, config.rate_denominator, opened->notes);
            return HardwareEncoder(device.name, config, std::move(opened->transform));
        }
        refusals += (refusals.empty() ? "" : "; ") + device.name + ": " + opened.error().text;
    }
    return fail("аппаратный H264 недоступен: " + refusals);
}

HardwareEncoders& hardware_encoders() {
    static HardwareEncoders none([] { return std::vector<HardwareDevice>(); });
    return none;
}

Result<> HardwareEncoder::set_bitrate(std::uint32_t bitrate) {
    auto changed = config_;
    changed.bitrate = bitrate;
    if (auto valid = changed.validate(); !valid) return valid;
    if (auto set = transform_->set_bitrate(bitrate); !set) return set;
    config_ = changed;
    return {};
}

Result<Bytes> HardwareEncoder::encode(ByteView nv12, std::int64_t time, std::int64_t duration, bool key) {
    if (nv12.size() != config_.size.yuv_bytes()) return fail("аппаратный H264: длина NV12 не соответствует размеру");
    if (time < 0 || duration < 1 || (accepted_ && time < *accepted_))
        return fail("аппаратный H264: непоследовательные timestamp/duration");
    const auto deadline = Clock::now() + config_.wait;
    const bool first = !accepted_;
    const bool forced = first || key;
    if (forced)
        if (auto asked = transform_->force_key_frame(); !asked) return std::unexpected(asked.error());
    if (first) transform_->set_least_quantiser(first_picture_quantiser);

    auto output = transform(nv12, time, duration, deadline);
    if (!output) return std::unexpected(output.error());
    if (output->time != time)
        return fail(fmt::format("аппаратный H264: timestamp {} вместо {}; выход отброшен", output->time, time));
    if (output->duration != duration) return fail("аппаратный H264: длительность выхода не совпала со входом");
    const auto found = inspect_annex_b(output->access_unit);
    if (!found) return std::unexpected(found.error());
    if ((forced || found->idr) && !(found->idr && found->sps && found->pps))
        return fail("аппаратный H264: нет требуемого IDR с SPS/PPS; нужен software IDR");
    if (Clock::now() >= deadline) return fail("аппаратный H264: драйвер вернул просроченный кадр; нужен software IDR");

    if (first) transform_->set_least_quantiser(0);
    accepted_ = time + duration;
    return std::move(output->access_unit);
}

Result<HardwareTransform::Output> HardwareEncoder::transform(ByteView nv12, std::int64_t time, std::int64_t duration,
                                                             Instant deadline) {
    bool submitted = false, refused = false;
    int format_changes = 0;
    for (int events = 0; events < most_events;) {
        const auto now = Clock::now();
        if (now >= deadline) return fail("аппаратный H264: истёк бюджет кадра; нужен software IDR");
        if (!submitted && credits_ > 0) {
            --credits_;
            const auto taken = transform_->submit(nv12, time, duration);
            if (!taken) return std::unexpected(taken.error());
            submitted = *taken;
            if (!submitted) {
                if (std::exchange(refused, true)) return fail("аппаратный H264: ProcessInput: повторный отказ");
                credits_ = 0;
            }
        }
        const auto event = transform_->next_event();
        if (!event) return std::unexpected(event.error());
        if (*event == HardwareTransform::Event::none) {
            std::this_thread::sleep_for(std::min<Clock::duration>(deadline - now, 1ms));
            continue;
        }
        ++events;
        if (*event == HardwareTransform::Event::wants_input) {
            if (++credits_ > most_credits) return fail("аппаратный H264: неверный поток или избыток NeedInput");
            continue;
        }
        if (!submitted) return fail("аппаратный H264: выход без текущего входа");
        auto output = transform_->take_output();
        if (!output) return std::unexpected(output.error());
        if (*output) return std::move(**output);
        if (++format_changes > most_format_changes) return fail("аппаратный H264: повторная смена формата");
    }
    return fail("аппаратный H264: превышен лимит событий кадра");
}

}  // namespace qz::picture
