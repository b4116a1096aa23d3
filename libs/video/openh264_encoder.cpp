#include "video/openh264_encoder.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "diag/log.h"
#include "platform/places.h"

namespace qz::picture {
namespace {

constexpr int most_quantiser = 51;
constexpr int opening_quantiser = 40;
constexpr int sharp_quantiser = 26;  // text looks as it should

template <class Number>
std::optional<Number> number_from(const char* variable) {
    auto text = platform::variable(variable).value_or("");
    if (text.starts_with('+')) text.erase(0, 1);
    Number number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return number;
}

void set_rates(SEncParamExt& p, const EncoderConfig& config) {
    auto& layer = p.sSpatialLayers[0];
    p.iTargetBitrate = layer.iSpatialBitrate = layer.iMaxSpatialBitrate = int(config.bitrate);
    p.fMaxFrameRate = layer.fFrameRate = 1000.f / float(std::max(config.frame_ms, 1u));
}

void set_parameters(SEncParamExt& p, const EncoderConfig& config, RateControl control) {
    const bool library = control != RateControl::frame_sizes;
    const auto complexity = platform::variable("QZ_OH264_COMPLEXITY");
    auto threads = number_from<std::uint16_t>("QZ_OH264_THREADS").value_or(0);
    if (threads == 0) threads = 4;
    const auto slice_bytes = number_from<std::uint32_t>("QZ_OH264_SLICE");

    // As screen content, scrolled text takes a hundredth of the bytes.
    const bool camera = platform::variable("QZ_OH264_USAGE") == "camera";
    p.iUsageType = camera ? CAMERA_VIDEO_REAL_TIME : SCREEN_CONTENT_REAL_TIME;
    p.iPicWidth = int(config.size.width);
    p.iPicHeight = int(config.size.height);
    set_rates(p, config);
    p.iRCMode = library ? RC_BITRATE_MODE : RC_OFF_MODE;
    p.iTemporalLayerNum = p.iSpatialLayerNum = 1;
    p.iComplexityMode = control == RateControl::library_fast || complexity == "low" ? LOW_COMPLEXITY
                        : complexity == "high"                                      ? HIGH_COMPLEXITY
                                                                                    : MEDIUM_COMPLEXITY;
    p.uiIntraPeriod = 0;  // key frames come on request
    p.eSpsPpsIdStrategy = CONSTANT_ID;
    p.iEntropyCodingModeFlag = 1;
    p.bEnableFrameSkip = false;
    p.iMaxQp = most_quantiser;
    p.iMinQp = least_quantiser();
    p.bEnableLongTermReference = false;
    p.iLtrMarkPeriod = 30;
    p.iMultipleThreadIdc = threads;
    p.iLoopFilterDisableIdc = 0;
    p.bEnableDenoise = p.bEnableBackgroundDetection = p.bEnableAdaptiveQuant = p.bEnableSceneChangeDetect = false;

    auto& layer = p.sSpatialLayers[0];
    layer.iVideoWidth = p.iPicWidth;
    layer.iVideoHeight = p.iPicHeight;
    layer.iDLayerQp = opening_quantiser;
    layer.uiProfileIdc = control == RateControl::library_fast ? PRO_MAIN : PRO_HIGH;
    if (slice_bytes) {
        layer.sSliceArgument.uiSliceMode = SM_SIZELIMITED_SLICE;
        layer.sSliceArgument.uiSliceSizeConstraint = p.uiMaxNalSize = *slice_bytes;
    } else {
        layer.sSliceArgument.uiSliceMode = SM_FIXEDSLCNUM_SLICE;
        layer.sSliceArgument.uiSliceNum = threads;
    }
}

}  // namespace

int least_quantiser() {
    static const int least = std::clamp(number_from<int>("QZ_OH264_QP_FLOOR").value_or(18), 10, 40);
    return least;
}

int start_quantiser(std::uint32_t bitrate) {
    return 40 - int(std::clamp(bitrate, 1'500'000u, 6'000'000u) - 1'500'000) * 12ll / 4'500'000;
}

int next_quantiser(int quantiser, std::size_t frame_bytes, const EncoderConfig& config) {
    const auto budget = std::max<std::size_t>(std::size_t(config.bitrate) * config.frame_ms / 8000, 1);
    if (frame_bytes > 2 * budget) return std::min(quantiser + 3, most_quantiser);
    if (frame_bytes > budget * 11 / 10) return std::min(quantiser + 1, most_quantiser);
    const int finer = frame_bytes < budget / 4       ? 3
                      : frame_bytes < budget / 2     ? 2
                      : frame_bytes < budget * 3 / 4 ? 1
                                                     : 0;
    return std::max(quantiser - finer, least_quantiser());
}

Result<Oh264Encoder> Oh264Encoder::open(const EncoderConfig& config, RateControl control) {
    Oh264Encoder opened;
    ISVCEncoder* encoder = nullptr;
    if (const int code = WelsCreateSVCEncoder(&encoder)) return fail(fmt::format("OpenH264 create: {}", code));
    opened.encoder_.reset(encoder);
    int quiet = WELS_LOG_QUIET, format = videoFormatI420;
    encoder->SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);
    auto& parameters = opened.parameters_;
    if (encoder->GetDefaultParams(&parameters)) return fail("OpenH264 default params");
    set_parameters(parameters, config, control);
    if (encoder->InitializeExt(&parameters)) return fail("OpenH264 initialize_ext");
    encoder->SetOption(ENCODER_OPTION_DATAFORMAT, &format);
    diag("кодер: OpenH264 ({}×{}, {} бит/с, {} мс)", config.size.width, config.size.height, config.bitrate,
         config.frame_ms);
    opened.config_ = config;
    opened.control_ = control;
    opened.applied_ = opening_quantiser;
    opened.wanted_ = start_quantiser(config.bitrate);
    return opened;
}

void Oh264Encoder::set_rate(std::uint32_t bitrate, std::uint32_t frame_ms) {
    if (bitrate == config_.bitrate && frame_ms == config_.frame_ms) return;
    config_.bitrate = bitrate;
    config_.frame_ms = frame_ms;
    set_rates(parameters_, config_);
    rate_changed_ = true;
}

bool Oh264Encoder::coarse() const { return controls() && wanted_ > sharp_quantiser; }

Result<> Oh264Encoder::encode_into(ByteView i420, std::int64_t time, bool key, Bytes& output, std::size_t most) {
    key = key || !started_;
    if (key) wanted_ = std::max(wanted_, start_quantiser(config_.bitrate));
    for (;;) {
        if (auto done = encode_once(i420, time, key, output); !done) return done;
        if (output.size() <= most || (controls() && wanted_ == most_quantiser)) break;
        // It can't be sent, and no later frame may refer to it. Six steps halve the size.
        const auto excess = double(output.size()) / double(std::max<std::size_t>(most, 1));
        wanted_ = std::min(wanted_ + 1 + int(std::ceil(6 * std::log2(excess))), most_quantiser);
        parameters_.iRCMode = RC_OFF_MODE;
        key = true;
    }
    started_ = true;
    if (controls()) wanted_ = next_quantiser(wanted_, output.size(), config_);
    return {};
}

Result<> Oh264Encoder::encode_once(ByteView i420, std::int64_t time, bool key, Bytes& output) {
    const int quantiser = controls() ? wanted_ : applied_;
    if (rate_changed_ || quantiser != applied_) {
        parameters_.sSpatialLayers[0].iDLayerQp = quantiser;
        if (const int code = encoder_->SetOption(ENCODER_OPTION_SVC_ENCODE_PARAM_EXT, &parameters_))
            return fail(fmt::format("OpenH264 set QP: {}", code));
        applied_ = quantiser;
        rate_changed_ = false;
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
