#include "video/quantiser.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/text.h"
#include "platform/places.h"
#include "video/picture.h"

namespace qz::picture {
namespace {

constexpr int least_step = 6;  // of a refinement; less is lost in rounding

// As ms of the bit rate:
constexpr double burst = 150;    // what a new picture after a pause may take on top of its share,
constexpr double longest = 350;  // or up to this, if it can't be read otherwise
constexpr double step = 100;     // what making the last one finer may take
constexpr double slowest = 40;   // the largest share of a picture in motion, however seldom they come
constexpr double too_long = 500;
constexpr double lead = 30;  // the next one is made while the road is still busy

constexpr int readable = 37;
constexpr double frame_gap = 120;  // ms from one changed picture to the next, at most

// At this quantiser a byte holds so much detail, and twice as much 8 above.
constexpr double usual_quantiser = 36, detail_in_a_byte = 210, doubling = 8;

}  // namespace

int finest_quantiser() {
    static const auto finest = to_number<unsigned>(platform::variable("QZ_OH264_QP_FLOOR").value_or("")).value_or(18);
    return int(std::clamp(finest, 10u, 40u));
}

double Quantiser::bytes(double detail, int quantiser) const {
    return (kind_ == moving ? motion_ : 1) * detail / detail_in_a_byte *
           std::exp2((usual_quantiser - quantiser) / doubling);
}

double Quantiser::expected(int quantiser) const {
    const double rest = picture_.detail - picture_.fresh;
    const double finer = plan_.refine ? std::max(bytes(rest, quantiser) - bytes(rest, shown_), 0.0) : 0;
    return bytes(picture_.fresh, quantiser) + finer;
}

Quantiser::Plan Quantiser::plan(const Picture& picture) {
    const double rate = picture.bitrate / 8000.0, passed = std::max(picture.time - picture_.time, 0.0);
    const double carried = std::min(owed_, rate * passed);
    owed_ -= carried;
    saved_ = std::min(saved_ + rate * passed - carried, rate * burst);
    picture_ = picture;
    if (picture.key) picture_.fresh = picture_.detail;
    // A page that comes while something moves is no part of the motion.
    const bool goes_on = changed_ && picture.time - *changed_ <= frame_gap && picture_.fresh < 4 * motion_fresh_;
    kind_ = picture.again && !picture.key ? again : goes_on ? moving : still;
    if (kind_ != again && !least_) outgrown_ = false;
    const bool all_new = picture_.fresh > picture_.detail * 0.9;
    plan_.refine =
        shown_ > finest_quantiser() && !all_new && (kind_ == again || (kind_ == moving && saved_ >= rate * step));
    plan_.most = kind_ == again ? largest_unit : std::min(largest_unit, std::size_t(rate * too_long));

    share_ = rate * std::clamp<double>(passed, picture.frame_ms, std::max<double>(slowest, picture.frame_ms));
    share_ = std::max(share_ - owed_ / 4, share_ / 2);
    const double most = kind_ == again ? rate * step : share_ + saved_;

    // The library also refines what stands still once the quantiser is 6 below.
    const int last = std::exchange(plan_.quantiser, 0);
    auto& quantiser = plan_.quantiser;
    const int finest = plan_.refine || picture_.fresh > picture_.detail / 2 ? finest_quantiser()
                                                                            : std::max(finest_quantiser(), shown_ - 5);
    const auto finest_within = [&](double bytes) {
        int found = finest;
        while (found < coarsest_quantiser && expected(found) > bytes) ++found;
        return found;
    };
    quantiser = finest_within(most);
    if (kind_ == still && quantiser > readable) quantiser = std::max(readable, finest_within(rate * longest - owed_));
    // How much a moving picture takes is guessed from the one before, which was no finer.
    if (kind_ == moving) quantiser = std::clamp(quantiser, last - 2, last + 3);
    if (kind_ == again) quantiser = std::max(std::min(quantiser, shown_ - least_step), finest_quantiser());
    quantiser = std::min(std::max(quantiser, least_), coarsest_quantiser);
    return plan_;
}

void Quantiser::coded(std::size_t bytes, bool key, bool sent) {
    if (key) picture_.fresh = picture_.detail;
    if (kind_ == moving && picture_.fresh > picture_.detail / 20)  // small changes tell too little
        motion_ = std::clamp(motion_ * double(bytes) / std::max(expected(plan_.quantiser), 1.0), 0.05, 2.0);
    const double excess = double(bytes) / double(plan_.most);
    least_ = sent ? 0 : plan_.quantiser + 1 + int(std::ceil(doubling * std::log2(excess)));
    outgrown_ = outgrown_ || (!sent && kind_ == again);
    if (!sent) return;
    owed_ += double(bytes);
    const bool all = plan_.refine || picture_.fresh > picture_.detail * 0.9;
    shown_ = all ? plan_.quantiser : std::max(shown_, plan_.quantiser);
    saved_ = std::max(saved_ - std::max(double(bytes) - share_, 0.0), 0.0);
    if (kind_ == again) return;
    changed_ = picture_.time;
    motion_fresh_ = picture_.fresh;
}

std::optional<double> Quantiser::refine_in() const {
    if (outgrown_ || shown_ <= finest_quantiser()) return std::nullopt;
    return std::max(owed_ * 8000 / std::max(picture_.bitrate, 1u) - lead, 0.0);
}

}  // namespace qz::picture
