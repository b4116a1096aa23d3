// Processor time of each step from a captured picture to an access unit and back, beside what the codec library alone
// takes for the same pictures.
#include <fmt/format.h>
#include <time.h>
#include <wels/codec_api.h>

#include <vector>

#include "bench.h"
#include "film.h"
#include "pixels/convert.h"
#include "pixels/downscale.h"
#include "support/decoder.h"
#include "video/live_encoder.h"

namespace {
using namespace qz;
using bench::film;
using bench::processor_ms;

constexpr int pictures = 90;

// Of one picture, on all threads.
double cost(const std::function<void(int)>& step) {
    const auto start = processor_ms();
    for (int i = 0; i < pictures; ++i) step(i);
    return (processor_ms() - start) / pictures;
}

std::vector<Bytes> encode_bare(Size size, std::uint32_t bitrate, double& time) {
    ISVCEncoder* encoder;
    WelsCreateSVCEncoder(&encoder);
    int quiet = WELS_LOG_QUIET;
    encoder->SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);
    SEncParamExt parameters;
    encoder->GetDefaultParams(&parameters);
    parameters.iPicWidth = int(size.width);
    parameters.iPicHeight = int(size.height);
    parameters.iTargetBitrate = int(bitrate);
    parameters.iRCMode = RC_BITRATE_MODE;
    parameters.fMaxFrameRate = 30;
    parameters.bEnableFrameSkip = false;
    parameters.iEntropyCodingModeFlag = 1;
    parameters.iMultipleThreadIdc = 4;
    auto& layer = parameters.sSpatialLayers[0];
    layer.iVideoWidth = parameters.iPicWidth;
    layer.iVideoHeight = parameters.iPicHeight;
    layer.fFrameRate = 30;
    layer.iSpatialBitrate = layer.iMaxSpatialBitrate = parameters.iTargetBitrate;
    layer.sSliceArgument.uiSliceMode = SM_FIXEDSLCNUM_SLICE;
    layer.sSliceArgument.uiSliceNum = 4;
    encoder->InitializeExt(&parameters);

    std::vector<Bytes> units(pictures), planes(pictures, Bytes(size.yuv_bytes()));
    for (int i = 0; i < pictures; ++i) pixels::bgra_to_i420(film(size, i), size, planes[i]);
    time = cost([&](int i) {
        SSourcePicture picture{};
        picture.iColorFormat = videoFormatI420;
        picture.iPicWidth = parameters.iPicWidth;
        picture.iPicHeight = parameters.iPicHeight;
        picture.iStride[0] = parameters.iPicWidth;
        picture.iStride[1] = picture.iStride[2] = parameters.iPicWidth / 2;
        picture.pData[0] = planes[i].data();
        picture.pData[1] = picture.pData[0] + size.area();
        picture.pData[2] = picture.pData[1] + size.area() / 4;
        picture.uiTimeStamp = i * 33;
        SFrameBSInfo coded{};
        encoder->EncodeFrame(&picture, &coded);
        for (int l = 0; l < coded.iLayerNum; ++l)
            for (int n = 0, at = 0; n < coded.sLayerInfo[l].iNalCount; at += coded.sLayerInfo[l].pNalLengthInByte[n++])
                append(units[i],
                       {coded.sLayerInfo[l].pBsBuf + at, std::size_t(coded.sLayerInfo[l].pNalLengthInByte[n])});
    });
    WelsDestroySVCEncoder(encoder);
    return units;
}

double decode_bare(const std::vector<Bytes>& units) {
    ISVCDecoder* decoder;
    WelsCreateDecoder(&decoder);
    SDecodingParam parameters{};
    parameters.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_AVC;
    decoder->Initialize(&parameters);
    const auto time = cost([&](int i) {
        unsigned char* planes[3];
        SBufferInfo info{};
        decoder->DecodeFrameNoDelay(units[i].data(), int(units[i].size()), planes, &info);
    });
    WelsDestroyDecoder(decoder);
    return time;
}

const bench::Measurement video("video", [] {
    const Size screen{1920, 1080}, sent{1280, 720};
    std::vector<Bytes> films(pictures);
    for (int i = 0; i < pictures; ++i) films[i] = film(screen, i);
    Bytes scaled(sent.bgra_bytes()), yuv(screen.yuv_bytes()), bgra(screen.bgra_bytes());
    const auto copy = cost([&](int i) { std::copy(films[i].begin(), films[i].end(), bgra.begin()); });
    const auto scale = cost([&](int i) { pixels::bgra_downscale_into(films[i], screen, sent, scaled); });
    const auto convert = cost([&](int i) { pixels::bgra_to_i420(films[i], screen, yuv); });
    const auto back = cost([&](int) { (void)pixels::nv12_to_bgra(yuv, screen, bgra); });
    fmt::print(
        "1920x1080, ms of processor time a picture: copying {:.2f}, scaling to 1280x720 {:.2f}, to I420 {:.2f}, "
        "from NV12 {:.2f}\n",
        copy, scale, convert, back);

    for (const Size size : {sent, screen}) {
        for (int i = 0; i < pictures; ++i) films[i] = film(size, i);
        picture::LiveEncoder encoder;
        const picture::Settings settings{.mode = 1};
        encoder.configure(settings);
        std::vector<Bytes> units(pictures);
        const auto encoding = cost(
            [&](int i) { (void)encoder.encode_into(films[i], size, false, all_rows, Instant(33ms * i), units[i]); });
        double bare = 0;
        const auto bare_units = encode_bare(size, picture::bit_rate(settings, size), bare);
        test::Decoder decoder;
        const auto decoding =
            cost([&](int i) { (void)decoder.decode(std::uint32_t(i), size, i == 0, bare_units[i], {.bgra = true}); });
        fmt::print(
            "{}x{}: encoding {:.1f}, the library alone {:.1f}; decoding to BGRA {:.1f}, the library alone {:.1f}\n",
            size.width, size.height, encoding, bare, decoding, decode_bare(bare_units));
    }
});

}  // namespace
