#include "video/openh264_choices.h"

#include <dlfcn.h>

#include <atomic>
#include <cstdint>
#include <cstring>

#include "platform/places.h"

namespace {

thread_local qz::picture::Search search;
struct Blocks {
    std::uint32_t first = 0, end = 0;
};
std::atomic<Blocks> thorough;
std::atomic<unsigned> searches = 0;

// Otherwise the library decides.
bool ours() {
    static const bool ours = qz::platform::variable("QZ_OH264_CHOICES") != "0";
    return ours;
}

template <class Function>
Function* library(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

namespace WelsEnc {

struct TagWelsFuncPointerList;
struct TagPicture;
struct TagScreenBlockFeatureStorage;
struct TagWelsEncCtx;
struct TagWelsMD;
struct TagSlice;
struct TagMB;
struct TagMbCache;

// Sorts all blocks of the last picture into a table to search in.
[[gnu::visibility("default")]] void PerformFMEPreprocess(TagWelsFuncPointerList* functions, TagPicture* picture,
                                                         std::uint16_t* blocks, TagScreenBlockFeatureStorage* table) {
    static const auto own = library(&PerformFMEPreprocess,
                                    "_ZN7WelsEnc20PerformFMEPreprocessEPNS_22TagWelsFuncPointerListEPNS_"
                                    "10TagPictureEPtPNS_28TagScreenBlockFeatureStorageE");
    ++searches;
    if ((search.everywhere || !ours()) && own) own(functions, picture, blocks, table);
}

// The library keeps a block's number in its third word.
std::uint32_t number_of(const TagMB* block) {
    std::uint32_t number;
    std::memcpy(&number, reinterpret_cast<const char*>(block) + 8, sizeof number);
    return number;
}

// Whether a block is the same as before, and done with.
[[gnu::visibility("default")]] bool WelsMdInterJudgeSCDPskip(TagWelsEncCtx* encoder, TagWelsMD* decision,
                                                             TagSlice* slice, TagMB* block, TagMbCache* cache) {
    static const auto own = library(&WelsMdInterJudgeSCDPskip,
                                    "_ZN7WelsEnc24WelsMdInterJudgeSCDPskipEPNS_13TagWelsEncCtxEPNS_9TagWelsMDEPNS_"
                                    "8TagSliceEPNS_5TagMBEPNS_10TagMbCacheE");
    const auto [first, end] = thorough.load(std::memory_order_relaxed);
    const bool look = ours() && first != end && number_of(block) - first < end - first;
    return !look && own && own(encoder, decision, slice, block, cache);
}

// How far a block may be from what it shows, as its neighbours are, to be left as it is.
[[gnu::visibility("default")]] void PredictSadSkip(std::int8_t* references, bool* skipped, std::int32_t* differences,
                                                   std::int32_t reference, std::int32_t* allowed) {
    static const auto own = library(&PredictSadSkip, "_ZN7WelsEnc14PredictSadSkipEPaPbPiiS2_");
    if (own) own(references, skipped, differences, reference, allowed);
    if (!own || (ours() && thorough.load(std::memory_order_relaxed).end)) *allowed = 0;
}

}  // namespace WelsEnc

namespace WelsVP {

class CSceneChangeDetectorScreen;
template <class Detector>
class CSceneChangeDetection {
public:
    int Get(int kind, void* result);
};

// Tells how much has changed; the result begins with that: 2 is a new scene, 1 less.
template <>
[[gnu::visibility("default")]] int CSceneChangeDetection<CSceneChangeDetectorScreen>::Get(int kind, void* result) {
    static const auto own = reinterpret_cast<int (*)(void*, int, void*)>(
        dlsym(RTLD_NEXT, "_ZN6WelsVP21CSceneChangeDetectionINS_26CSceneChangeDetectorScreenEE3GetEiPv"));
    if (!own) return 1;
    const auto code = own(this, kind, result);
    std::int32_t change;
    std::memcpy(&change, result, sizeof change);
    if (change == 2 && search.moving && ours()) change = 1;
    std::memcpy(result, &change, sizeof change);
    return code;
}

// Finds a row that can be known again; -1 when there is none.
[[gnu::visibility("default")]] std::int32_t SelectTestLine(std::uint8_t* picture, std::int32_t width,
                                                           std::int32_t height, std::int32_t stride, std::int32_t left,
                                                           std::int32_t top, std::int32_t most) {
    static const auto own = library(&SelectTestLine, "_ZN6WelsVP14SelectTestLineEPhiiiiii");
    return (search.scrolled || !ours()) && own ? own(picture, width, height, stride, left, top, most) : -1;
}

}  // namespace WelsVP

namespace qz::picture {

void search_for(Search wanted) { search = wanted; }

Thorough::Thorough(std::uint32_t first, std::uint32_t end) {
    static std::mutex one_at_a_time;
    if (first == end) return;
    turn_ = std::unique_lock(one_at_a_time);
    thorough = Blocks{first, end};
}
Thorough::~Thorough() {
    if (turn_) thorough = Blocks{};
}

unsigned searches_decided() { return searches; }

}  // namespace qz::picture
