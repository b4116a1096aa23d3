#include "video/openh264_encoder.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "diag/log.h"
#include "platform/places.h"
#include "video/changes.h"
#include "video/h264.h"
#include "video/openh264_choices.h"
#include "video/preview.h"
#include "video/settings.h"

namespace qz::picture {
namespace {

constexpr int opening_quantiser = 40;
constexpr int deblocking = -4;               // weaker than usual: it smears lines and letters, also into sharp pictures
constexpr std::uint32_t preview_ms = 4;      // of the bit rate, at most; beyond, the usual picture is there sooner
constexpr std::size_t small_preview = 4000;  // bytes that are worth it on any road
constexpr std::size_t most_previewed = 60;   // blocks, until coding them once costs less than showing them again
constexpr std::uint32_t much = 10'000'000;   // bit/s; from here on speed counts for more than bytes,
constexpr std::uint32_t little = 6'000'000;  // and no more from here down

template <class Number>
std::optional<Number> number_from(const char* variable) {
    return to_number<Number>(platform::variable(variable).value_or(""));
}

void set_parameters(SEncParamExt& p, const EncoderConfig& config, bool fast) {
    const auto complexity = platform::variable("QZ_OH264_COMPLEXITY").value_or(fast ? "low" : "medium");
    auto threads = number_from<std::uint16_t>("QZ_OH264_THREADS").value_or(0);
    if (threads == 0) threads = fast ? 8 : 4;
    const auto slice_bytes = number_from<std::uint32_t>("QZ_OH264_SLICE");

    // As screen content, scrolled text takes a hundredth of the bytes.
    const bool camera = platform::variable("QZ_OH264_USAGE") == "camera";
    p.iUsageType = camera ? CAMERA_VIDEO_REAL_TIME : SCREEN_CONTENT_REAL_TIME;
    p.iPicWidth = int(config.size.width);
    p.iPicHeight = int(config.size.height);
    p.iTargetBitrate = int(config.bitrate);
    p.fMaxFrameRate = 1000.f / float(std::max(config.frame_ms, 1u));
    p.iRCMode = RC_OFF_MODE;
    p.iTemporalLayerNum = p.iSpatialLayerNum = 1;
    p.iComplexityMode = complexity == "low"    ? LOW_COMPLEXITY
                        : complexity == "high" ? HIGH_COMPLEXITY
                                               : MEDIUM_COMPLEXITY;
    p.uiIntraPeriod = 0;  // key frames come on request
    p.eSpsPpsIdStrategy = CONSTANT_ID;
    p.iEntropyCodingModeFlag = !fast;  // CABAC: fewer bytes
    p.bEnableFrameSkip = false;
    p.iMaxQp = coarsest_quantiser;
    p.iMinQp = finest_quantiser();
    p.bEnableLongTermReference = false;
    p.iLtrMarkPeriod = 30;
    p.iMultipleThreadIdc = threads;
    p.iLoopFilterDisableIdc = fast;  // little is left to smooth then, and it takes both ends a seventh of their time
    p.iLoopFilterAlphaC0Offset = p.iLoopFilterBetaOffset = deblocking;
    p.bEnableDenoise = p.bEnableBackgroundDetection = p.bEnableAdaptiveQuant = p.bEnableSceneChangeDetect = false;

    auto& layer = p.sSpatialLayers[0];
    layer.iVideoWidth = p.iPicWidth;
    layer.iVideoHeight = p.iPicHeight;
    layer.fFrameRate = p.fMaxFrameRate;
    layer.iSpatialBitrate = layer.iMaxSpatialBitrate = p.iTargetBitrate;
    layer.iDLayerQp = opening_quantiser;
    layer.uiProfileIdc = PRO_HIGH;
    if (slice_bytes) {
        layer.sSliceArgument.uiSliceMode = SM_SIZELIMITED_SLICE;
        layer.sSliceArgument.uiSliceSizeConstraint = p.uiMaxNalSize = *slice_bytes;
    } else {
        layer.sSliceArgument.uiSliceMode = SM_FIXEDSLCNUM_SLICE;
        layer.sSliceArgument.uiSliceNum = threads;
    }
}

}  // namespace

Result<Oh264Encoder> Oh264Encoder::open(const EncoderConfig& config) {
    Oh264Encoder opened(config);
    if (auto started = opened.start(); !started) return std::unexpected(started.error());
    return opened;
}

bool Oh264Encoder::wants_speed() const { return config_.bitrate >= (fast_ ? little : much); }

Result<> Oh264Encoder::start() {
    fast_ = wants_speed();
    ISVCEncoder* encoder = nullptr;
    if (const int code = WelsCreateSVCEncoder(&encoder)) return fail(fmt::format("OpenH264 create: {}", code));
    encoder_.reset(encoder);
    int quiet = WELS_LOG_QUIET, format = videoFormatI420;
    encoder->SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);
    if (encoder->GetDefaultParams(&parameters_)) return fail("OpenH264 default params");
    set_parameters(parameters_, config_, fast_);
    if (encoder->InitializeExt(&parameters_)) return fail("OpenH264 initialize_ext");
    encoder->SetOption(ENCODER_OPTION_DATAFORMAT, &format);
    diag("кодер: OpenH264 ({}×{}, {} бит/с, {} мс)", config_.size.width, config_.size.height, config_.bitrate,
         config_.frame_ms);
    return {};
}

void Oh264Encoder::set_rate(std::uint32_t bitrate, std::uint32_t frame_ms) {
    config_.bitrate = bitrate;
    config_.frame_ms = frame_ms;
}

// While the rest is sharp: the usual picture must not look worse than its preview.
bool Oh264Encoder::preview(ByteView i420, const Changes& changes, Bytes& output) {
    static const bool wanted = platform::variable("QZ_OH264_PREVIEWS") != "0";
    const auto blocks = changes.blocks.size(), bytes = blocks * preview_block_bytes;
    const auto most = std::max<std::size_t>(std::min(config_.bitrate, most_bitrate) / 8000 * preview_ms, small_preview);
    // Without any block it shows that what a preview brought is gone again, or that nothing changed.
    const bool finer = !blocks && !previewed_ && quantiser_.refine_in();
    if (!wanted || !fields_ || unfinished() || finer || bytes > most || !quantiser_.sharp()) return false;
    previewed_ += std::max<std::size_t>(blocks, 1);
    // Without an order of their own only one may stand between two pictures.
    crowded_ = 2 * bytes > most || previewed_ >= most_previewed || !fields_->order_bits;
    write_preview(i420, config_.size, changes.blocks, since_key_, ++order_, *fields_, output);
    return true;
}

Result<> Oh264Encoder::encode_into(ByteView i420, std::int64_t time, Key wanted, Bytes& output, bool may_preview,
                                   Rows rows) {
    const auto* changes = &watcher_.compare(i420, rows);
    const bool all_new = changes->fresh > changes->detail * 0.9, first = watcher_.empty();
    const bool again = changes->blocks.empty();
    bool key = wanted == Key::now || first || (all_new && (wanted == Key::when_new || fast_ != wants_speed()));
    if (may_preview && !key && preview(i420, *changes, output)) return {};
    // Decoders give a picture at once that is next in the order of display; others they may keep back.
    const auto next_order = order_ + (std::exchange(previewed_, 0) ? 1 : 2);
    crowded_ = false;
    // What was sent of a page still stands. Otherwise it moves, and the rest of it is no more than the rest.
    const auto across = (config_.size.width + 15) / 16, sent = std::exchange(sent_, 0) * across;
    const bool rest = std::ranges::lower_bound(changes->blocks, sent) - changes->blocks.begin() < sent / 10;
    if (key) refined_ = 0;
    for (bool kept = false;; kept = true) {
        auto plan = quantiser_.plan({.time = double(time) / 10'000,
                                     .bitrate = config_.bitrate,
                                     .frame_ms = config_.frame_ms,
                                     .detail = changes->detail,
                                     .fresh = changes->fresh,
                                     .again = again,
                                     .key = key,
                                     .missed = wanted == Key::now && !first,
                                     .first = first,
                                     .rest = again ? refined_ > 0 : rest});
        std::uint32_t from = 0, to = plan.refine ? watcher_.rows() : 0;
        if (plan.part && again) {
            from = refined_;
            to = watcher_.rows_until(from, *plan.part);
            quantiser_.take_part(*plan.part, 0);
        } else if (plan.part) {
            const auto last = changes->blocks.back();
            changes = &watcher_.compare_upper(*plan.part);
            if (changes->blocks.back() != last) sent_ = changes->blocks.back() / across + 1;
            quantiser_.take_part(changes->detail, changes->fresh);
        }
        if (!kept) watcher_.keep(i420);
        // That saves a third of the bytes where text was scrolled, and takes longest where all is new.
        search_for({.scrolled = changes->scrolled,
                    .everywhere = !fast_ && changes->scrolled && plan.quantiser > finest_quantiser(),
                    .moving = quantiser_.in_motion()});
        const Thorough thorough(from * across, to * across);
        if (auto done = encode_once(watcher_.last(), plan.quantiser, time, key, output); !done) return done;
        const bool fits = output.size() <= plan.most || plan.quantiser == coarsest_quantiser;
        quantiser_.coded(output.size(), h264_keyframe(output), fits);
        if (again && fits && (plan.part || refined_)) {
            refined_ = to < watcher_.rows() ? to : 0;
            if (!refined_) quantiser_.all_refined();
        }
        if (fits) break;
        refined_ = 0;
        key = true;  // no later frame may refer to what nobody gets
    }
    const bool is_key = h264_keyframe(output);
    if (is_key) fields_ = slice_fields(output);
    since_key_ = is_key ? 0 : since_key_ + 1;
    order_ = is_key ? 0 : next_order;
    if (order_ != 2 * since_key_ && fields_ && fields_->order_bits) set_order(output, *fields_, order_);
    return {};
}

Result<> Oh264Encoder::encode_once(ByteView i420, int quantiser, std::int64_t time, bool key, Bytes& output) {
    if (key && fast_ != wants_speed())
        if (auto started = start(); !started) return started;
    if (auto& applied = parameters_.sSpatialLayers[0].iDLayerQp; quantiser != applied) {
        applied = quantiser;
        if (const int code = encoder_->SetOption(ENCODER_OPTION_SVC_ENCODE_PARAM_EXT, &parameters_))
            return fail(fmt::format("OpenH264 set QP: {}", code));
    }
    const auto [width, height] = config_.size;
    const auto area = config_.size.area();
    auto* planes = const_cast<std::uint8_t*>(i420.data());  // the library only reads them
    SSourcePicture picture{};
    picture.iColorFormat = videoFormatI420;
    picture.iPicWidth = int(width);
    picture.iPicHeight = int(height);
    picture.iStride[0] = int(width);
    picture.iStride[1] = picture.iStride[2] = int(width / 2);
    picture.pData[0] = planes;
    picture.pData[1] = planes + area;
    picture.pData[2] = planes + area * 5 / 4;
    picture.uiTimeStamp = std::max<std::int64_t>(time / 10'000, 0);
    if (key) encoder_->ForceIntraFrame(true);
    SFrameBSInfo coded{};
    if (const int code = encoder_->EncodeFrame(&picture, &coded)) return fail(fmt::format("OpenH264 encode: {}", code));

    output.clear();
    for (const auto& layer : std::span(coded.sLayerInfo, std::size_t(coded.iLayerNum))) {
        std::size_t size = 0;
        for (int i = 0; i < layer.iNalCount; ++i) size += std::size_t(layer.pNalLengthInByte[i]);
        append(output, {layer.pBsBuf, size});
    }
    return {};
}

}  // namespace qz::picture
