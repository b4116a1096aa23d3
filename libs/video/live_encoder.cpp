#include "video/live_encoder.h"

#include "diag/log.h"
#include "diag/perf.h"
#include "pixels/downscale.h"
#include "video/aux_encoder.h"
#include "video/encoder_inner.h"
#include "video/h264.h"
#include "video/output_budget.h"
#include "video/picture.h"

namespace qz::picture {
namespace {

constexpr int warm_up_pictures = 6;  // for hardware, before its first picture counts
constexpr auto held_pace = std::chrono::milliseconds(200);

bool complete(ByteView bgra, Size size) { return codable(size) && bgra.size() == size.bgra_bytes(); }

}  // namespace

LiveEncoder::LiveEncoder() : LiveEncoder(hardware_encoders()) {}
LiveEncoder::LiveEncoder(HardwareEncoders& hardware) : hardware_(&hardware) {}
LiveEncoder::LiveEncoder(LiveEncoder&&) noexcept = default;
LiveEncoder& LiveEncoder::operator=(LiveEncoder&&) noexcept = default;
LiveEncoder::~LiveEncoder() = default;

void LiveEncoder::configure(const Settings& settings) {
    auto next = settings;
    if (next.mode != 0) next.limits.reset();
    if (next.limits) next.limits = clamped(*next.limits);
    if (next.mode != settings_.mode || (next.mode == 3 && next.rich_picture != settings_.rich_picture)) drop_backend();
    if (next.mode != 0) budget_.reset();
    settings_ = next;
}

void LiveEncoder::drop_backend() { inner_.reset(); }

bool LiveEncoder::key_due() const { return !inner_ || frames_since_key_ >= key_interval(settings_); }

Backend LiveEncoder::backend() const {
    if (!inner_) return Backend::none;
    if (!inner_->software()) return Backend::hardware;
    return inner_->software()->control() == RateControl::frame_sizes ? Backend::openh264 : Backend::software;
}

std::optional<int> LiveEncoder::quantiser() const {
    return backend() == Backend::openh264 ? std::optional(inner_->software()->quantiser()) : std::nullopt;
}

bool LiveEncoder::coarse() const { return inner_ && inner_->software() && inner_->software()->coarse(); }

bool LiveEncoder::holding_back() const { return budget_ && budget_->holding(); }

std::chrono::milliseconds LiveEncoder::pace() const {
    const auto interval = frame_interval(settings_);
    return holding_back() ? std::max(interval, held_pace) : interval;
}

Size LiveEncoder::largest_picture() const {
    auto largest = picture::largest_picture(settings_);
    if (const auto raster = budget_ ? budget_->raster() : std::nullopt)
        largest = {std::min(largest.width, raster->width), std::min(largest.height, raster->height)};
    return largest;
}

bool LiveEncoder::wants_hardware() const {
    if (hardware_failed_) return false;
    if (settings_.mode == 3) return true;
    // One that runs is kept at rates that would not start one.
    const std::uint32_t least_bitrate = backend() == Backend::hardware ? 1'800'000 : 3'000'000;
    return settings_.mode == 0 && settings_.limits && settings_.limits->width >= 1280 &&
           settings_.limits->bitrate >= least_bitrate;
}

bool LiveEncoder::fits(const EncoderConfig& config) const {
    if (!inner_ || inner_->config().size != config.size) return false;
    const bool hardware = backend() == Backend::hardware;
    if (wants_hardware() != hardware) return false;
    if (hardware) return inner_->config().frame_ms == config.frame_ms;
    if (!settings_.limits) return true;
    return backend() == Backend::openh264 ? config.bitrate < 2'500'000 : config.bitrate >= 1'800'000;
}

Result<> LiveEncoder::build(const EncoderConfig& config) {
    perf::Span span("tx.encode.open");
    const auto time = inner_ ? inner_->next_time() : 0;
    const bool try_hardware = wants_hardware();
    const bool automatic = settings_.limits.has_value();
    inner_.reset();
    std::optional<EncoderInner::Encoder> encoder;
    if (try_hardware) {
        const HardwareConfig wanted{
            .size = config.size, .bitrate = config.bitrate, .rate_denominator = config.frame_ms};
        const auto valid = wanted.validate();
        auto opened = valid ? hardware_->open_active(wanted) : std::unexpected(valid.error());
        if (opened) {
            diag("кодер: аппаратный {} ({}×{}, {} бит/с, {} мс)", opened->name(), config.size.width, config.size.height,
                 config.bitrate, config.frame_ms);
            encoder = std::move(*opened);
        } else {
            diag("кодер: GPU недоступен, software до конца сеанса: {}", opened.error().text);
            hardware_failed_ = true;
        }
    }
    if (!encoder) {
        auto opened = Oh264Encoder::open(config, software_control(config.bitrate, settings_.mode, automatic));
        if (!opened) return std::unexpected(opened.error());
        encoder = std::move(*opened);
    }
    inner_ = std::make_unique<EncoderInner>(config, settings_.mode, automatic, std::move(*encoder), time);
    frames_since_key_ = key_interval(settings_);
    return {};
}

Result<bool> LiveEncoder::push_frame_into(ByteView bgra, Size size, bool force_key, bool changed, Instant captured,
                                          Bytes& output) {
    if (!complete(bgra, size)) return fail("размер кадра не чётный");
    const EncoderConfig config{size, bit_rate(settings_, size), std::uint32_t(frame_interval(settings_).count())};
    const bool fresh = !fits(config);
    if (fresh)
        if (auto built = build(config); !built) return std::unexpected(built.error());
    const bool hardware = backend() == Backend::hardware;
    inner_->set_chroma(settings_.chroma444 ? pixels::Chroma::corner : pixels::Chroma::mean);
    if (auto set = inner_->set_rate(config.bitrate, config.frame_ms); !set) return std::unexpected(set.error());
    if (!first_capture_) first_capture_ = captured;
    inner_->reach(elapsed(*first_capture_, captured) / 100ns);

    for (int i = 0; fresh && i < warm_up_pictures && backend() == Backend::hardware; ++i)
        if (auto warm = inner_->encode_once_into(bgra, false, output); !warm) return std::unexpected(warm.error());
    inner_->set_most(std::min(room_.value_or(largest_unit), largest_unit));
    if (force_key || key_due()) inner_->want_key();
    if (auto done = inner_->encode_once_into(bgra, changed, output); !done) return std::unexpected(done.error());
    hardware_failed_ = hardware_failed_ || (hardware && backend() != Backend::hardware);

    const bool key = h264_keyframe(output);
    frames_since_key_ = key ? 0 : frames_since_key_ + 1;
    last_output_ = Clock::now();
    return key;
}

Result<std::optional<EncodedFrame>> LiveEncoder::push_as_it_is(ByteView bgra, Size size, bool force_key, bool changed,
                                                               Instant captured, Bytes& output) {
    const auto key = push_frame_into(bgra, size, force_key, changed, captured, output);
    if (!key) return std::unexpected(key.error());
    return EncodedFrame{size, *key};
}

Result<std::optional<EncodedFrame>> LiveEncoder::push_within_budget(ByteView bgra, Size size, bool force_key,
                                                                    bool changed, Instant captured, Bytes& output) {
    if (!complete(bgra, size)) return fail("неверный растр Auto");
    const auto bitrate = settings_.limits->bitrate;
    if (!budget_) budget_ = std::make_unique<OutputBudget>(captured, bitrate);
    const auto admitted = budget_->admit_picture(size, captured, bitrate, frame_interval(settings_));
    if (!admitted) {
        // It may be given again, then as unchanged.
        if (changed && inner_) inner_->forget_picture();
        return std::nullopt;
    }
    room_ = budget_->available(captured, bitrate);
    for (auto at = *admitted;; at = *budget_->raster()) {
        auto picture = bgra;
        if (at != size) {
            scaled_.resize(at.bgra_bytes());
            pixels::bgra_downscale_into(bgra, size, at, scaled_);
            picture = scaled_;
        }
        const auto key = push_frame_into(picture, at, force_key, changed || at != size, captured, output);
        if (!key) return std::unexpected(key.error());
        const auto verdict = budget_->admit_unit(size, at, output.size(), *key);
        if (verdict == OutputBudget::Verdict::sent) return EncodedFrame{at, *key};
        // Nobody will see this frame, so that no later one may refer to it.
        drop_backend();
        if (verdict == OutputBudget::Verdict::held) return std::nullopt;
        if (verdict == OutputBudget::Verdict::hopeless)
            return fail("Auto: минимальный IDR превышает полный byte budget");
    }
}

Result<std::optional<EncodedFrame>> LiveEncoder::admitted_frame_into(ByteView bgra, Size size, bool force_key,
                                                                     bool changed, Instant captured, Bytes& output) {
    const auto push = settings_.limits ? &LiveEncoder::push_within_budget : &LiveEncoder::push_as_it_is;
    room_.reset();
    const auto frame = (this->*push)(bgra, size, force_key, changed, captured, output);
    if (!frame) drop_backend();
    if (!frame || !*frame) return frame;
    if (settings_.chroma444 && (*frame)->size == size) {
        if (!auxiliary_) auxiliary_ = std::make_unique<AuxEncoder>();
        auxiliary_->append(bgra, inner_->config(), captured, output);
    } else if (auxiliary_) {
        auxiliary_->restart();
    }
    return frame;
}

}  // namespace qz::picture
