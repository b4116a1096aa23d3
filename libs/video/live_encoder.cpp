#include "video/live_encoder.h"

#include "diag/log.h"
#include "diag/perf.h"
#include "pixels/downscale.h"
#include "video/aux_encoder.h"
#include "video/encoder_inner.h"
#include "video/h264.h"
#include "video/picture.h"

namespace qz::picture {
namespace {

constexpr int warm_up_pictures = 6;   // for hardware, before its first picture counts
constexpr int hurried_pictures = 20;  // one after another, until they get smaller
constexpr int blurred_quantiser = 42;
constexpr auto slow = 66ms;       // from then on a smaller picture is better than so few
constexpr auto moves_on = 300ms;  // a smaller picture is still moving when the next one comes within that time

}  // namespace

LiveEncoder::LiveEncoder() : LiveEncoder(hardware_encoders()) {}
LiveEncoder::LiveEncoder(HardwareEncoders& hardware) : hardware_(&hardware) {}
LiveEncoder::LiveEncoder(LiveEncoder&&) noexcept = default;
LiveEncoder& LiveEncoder::operator=(LiveEncoder&&) noexcept = default;
LiveEncoder::~LiveEncoder() = default;

void LiveEncoder::configure(const Settings& settings) {
    auto next = settings;
    if (next.mode != Settings::automatic) next.limits.reset();
    if (next.limits) next.limits = clamped(*next.limits);
    if (next.mode != settings_.mode) drop_backend();
    settings_ = next;
}

void LiveEncoder::drop_backend() { inner_.reset(); }

Backend LiveEncoder::backend() const {
    if (!inner_) return Backend::none;
    return inner_->software() ? Backend::software : Backend::hardware;
}

std::optional<int> LiveEncoder::quantiser() const {
    return backend() == Backend::software ? std::optional(inner_->software()->quantiser()) : std::nullopt;
}

std::optional<Instant> LiveEncoder::refine_at() const {
    if (hurried_ >= hurried_pictures) return *last_output_ + moves_on;
    auto wait = backend() == Backend::software ? inner_->software()->refine_in() : std::nullopt;
    if (auxiliary_) wait = std::max(wait, auxiliary_->refine_in());
    if (!wait) return std::nullopt;
    const bool moving = backend() == Backend::software && inner_->software()->in_motion();
    return std::max<Instant>(*last_output_ + (moving ? 60ms : 20ms),
                             last_capture_ + std::chrono::microseconds(std::int64_t(*wait * 1000)));
}

// Neither a coarser nor a later picture helps what moves on a narrow road or a slow PC, but a smaller one does.
void LiveEncoder::note_hurry(Clock::duration took) {
    const auto* encoder = inner_->software();
    if (!encoder || !encoder->in_motion())
        hurried_ = 0;
    else if (hurried_ < hurried_pictures)
        hurried_ = took > std::max<Clock::duration>(frame_interval(settings_), slow) ||
                           encoder->quantiser() >= blurred_quantiser
                       ? hurried_ + 1
                       : 0;
}

bool LiveEncoder::wants_hardware() const {
    if (hardware_failed_) return false;
    if (settings_.mode == Settings::fastest) return true;
    // One that runs is kept at rates that would not start one.
    const std::uint32_t least_bitrate = backend() == Backend::hardware ? 1'800'000 : 3'000'000;
    return settings_.mode == Settings::automatic && settings_.limits && settings_.limits->width >= 1280 &&
           settings_.limits->bitrate >= least_bitrate;
}

bool LiveEncoder::fits(const EncoderConfig& config) const {
    if (!inner_ || inner_->config().size != config.size) return false;
    const bool hardware = backend() == Backend::hardware;
    if (wants_hardware() != hardware) return false;
    return !hardware || inner_->config().frame_ms == config.frame_ms;
}

Result<> LiveEncoder::build(const EncoderConfig& config) {
    perf::Span span("tx.encode.open");
    const auto time = inner_ ? inner_->next_time() : 0;
    const bool try_hardware = wants_hardware();
    if (backend() == Backend::hardware) inner_.reset();  // a device may serve only one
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
    if (!encoder && fits(config)) return {};  // the software goes on
    inner_.reset();
    if (!encoder) {
        auto opened = Oh264Encoder::open(config);
        if (!opened) return std::unexpected(opened.error());
        encoder = std::move(*opened);
    }
    inner_ = std::make_unique<EncoderInner>(config, std::move(*encoder), time);
    return {};
}

Result<bool> LiveEncoder::encode_picture(ByteView bgra, const EncoderConfig& config, bool force_key, Rows changed,
                                         Instant captured, Bytes& output) {
    const bool fresh = !fits(config);
    if (fresh)
        if (auto built = build(config); !built) return std::unexpected(built.error());
    const bool hardware = backend() == Backend::hardware;
    inner_->set_chroma(settings_.chroma444 ? pixels::Chroma::corner : pixels::Chroma::mean);
    if (auto set = inner_->set_rate(config.bitrate, config.frame_ms); !set) return std::unexpected(set.error());
    if (!first_capture_) first_capture_ = captured;
    last_capture_ = captured;
    inner_->reach(elapsed(*first_capture_, captured) / 100ns);

    for (int i = 0; fresh && i < warm_up_pictures && backend() == Backend::hardware; ++i)
        if (auto warm = inner_->encode_once_into(bgra, {}, output); !warm) return std::unexpected(warm.error());
    if (force_key)
        inner_->want_key(Key::now);
    else if (frames_since_key_ >= key_interval(settings_))
        inner_->want_key(Key::when_new);
    if (auto done = inner_->encode_once_into(bgra, changed, output); !done) return std::unexpected(done.error());
    hardware_failed_ = hardware_failed_ || (hardware && backend() != Backend::hardware);

    const bool key = h264_keyframe(output);
    frames_since_key_ = key ? 0 : frames_since_key_ + 1;
    last_output_ = Clock::now();
    return key;
}

Result<EncodedFrame> LiveEncoder::encode_into(ByteView bgra, Size size, bool force_key, Rows changed, Instant captured,
                                              Bytes& output) {
    if (!codable(size) || bgra.size() != size.bgra_bytes()) return fail("размер кадра не чётный");
    const auto start = Clock::now();
    if (changed.empty()) hurried_ = 0;
    const auto sent = hurried_ >= hurried_pictures ? pixels::fitted(size, moving_size(settings_, size)) : size;
    if (sent != size) {
        scaled_.resize(sent.bgra_bytes());
        pixels::bgra_downscale_into(bgra, size, sent, scaled_);
    }
    const bool resized = !inner_ || inner_->config().size != sent;
    EncoderConfig config{sent, bit_rate(settings_, sent), std::uint32_t(frame_interval(settings_).count())};
    const bool whole = resized || (sent != size && !changed.empty());
    const bool two_streams = settings_.chroma444 && sent == size;
    if (two_streams || wants_hardware()) config.bitrate = std::min(config.bitrate, most_bitrate);
    if (two_streams) {
        config.bitrate = config.bitrate / 3 * 2;  // the rest is for the second one
        if (!auxiliary_) auxiliary_ = std::make_unique<AuxEncoder>();
        auxiliary_->start(bgra, config, captured, force_key);
    } else {
        auxiliary_.reset();
    }
    const auto key =
        encode_picture(sent == size ? bgra : scaled_, config, force_key, whole ? all_rows : changed, captured, output);
    if (!key) {
        auxiliary_.reset();
        drop_backend();
        return std::unexpected(key.error());
    }
    if (!resized) note_hurry(elapsed(start));
    if (two_streams) auxiliary_->append(output);
    return EncodedFrame{sent, *key, inner_->software() && inner_->software()->unfinished()};
}

}  // namespace qz::picture
