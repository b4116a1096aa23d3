#include "video/openh264_choices.h"

#include <dlfcn.h>

#include <atomic>
#include <cstdint>

namespace {

thread_local bool search = false;
std::atomic<int> thorough = 0;
std::atomic<unsigned> searches = 0;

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
    if (search && own) own(functions, picture, blocks, table);
}

// Whether a block is the same as before, and done with.
[[gnu::visibility("default")]] bool WelsMdInterJudgeSCDPskip(TagWelsEncCtx* encoder, TagWelsMD* decision,
                                                             TagSlice* slice, TagMB* block, TagMbCache* cache) {
    static const auto own = library(&WelsMdInterJudgeSCDPskip,
                                    "_ZN7WelsEnc24WelsMdInterJudgeSCDPskipEPNS_13TagWelsEncCtxEPNS_9TagWelsMDEPNS_"
                                    "8TagSliceEPNS_5TagMBEPNS_10TagMbCacheE");
    return !thorough.load(std::memory_order_relaxed) && own && own(encoder, decision, slice, block, cache);
}

// How far a block may be from what it shows, as its neighbours are, to be left as it is.
[[gnu::visibility("default")]] void PredictSadSkip(std::int8_t* references, bool* skipped, std::int32_t* differences,
                                                   std::int32_t reference, std::int32_t* allowed) {
    static const auto own = library(&PredictSadSkip, "_ZN7WelsEnc14PredictSadSkipEPaPbPiiS2_");
    if (own) own(references, skipped, differences, reference, allowed);
    if (!own || thorough.load(std::memory_order_relaxed)) *allowed = 0;
}

}  // namespace WelsEnc

namespace qz::picture {

void search_everywhere(bool on) { search = on; }

Thorough::Thorough(bool on) : on_(on) { thorough += on_; }
Thorough::~Thorough() { thorough -= on_; }

unsigned searches_decided() { return searches; }

}  // namespace qz::picture
