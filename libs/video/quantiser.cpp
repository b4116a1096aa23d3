#include "video/quantiser.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/text.h"
#include "platform/places.h"
#include "video/picture.h"
#include "video/settings.h"

namespace qz::picture {
namespace {

constexpr int readable = 35;
constexpr int nearly_sharp = 32;    // parts of a page on a fast road: they needn't be sent again to be sharp
constexpr int film_quantiser = 28;  // enough where most of what moves is new: finer costs both ends more than it shows
constexpr double of_a_film = 0.5;   // of the detail is new
constexpr int least_step = 6;       // of a refinement; less is lost in rounding

// What a picture may take, as ms of the bit rate:
constexpr double burst = 150;      // a new one after a pause, on top of its share in motion,
constexpr double longest = 550;    // or up to this, until it can be read
constexpr double too_long = 700;   // more than this is coded again
constexpr double step = 100;       // the same one made finer
constexpr double slowest = 40;     // the largest share in motion, however seldom pictures come
constexpr double swift = 10;       // one in motion that is sharp enough with less
constexpr double of_a_part = 200;  // of what comes in parts

constexpr double largest_guess = 0.55 * largest_unit;  // bytes; what is expected to be larger may not fit a frame
constexpr int unnoticed = 5;  // steps down that the library takes without refining all that stands still

constexpr double lead = 30;        // ms: the next picture is made while the road is still busy
constexpr double frame_gap = 120;  // ms from when the road is free to the next picture that still is motion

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
    const double rate = std::min(picture.bitrate, most_bitrate) / 8000.0;
    const double passed = std::max(picture.time - picture_.time, 0.0);
    const double carried = std::min(owed_, picture.bitrate / 8000.0 * passed);
    owed_ -= carried;
    saved_ = std::min(saved_ + std::max(rate * passed - carried, 0.0), rate * burst);
    if (picture.missed) {  // what was still on its way is given up
        owed_ = 0;
        saved_ = rate * burst;
    }
    picture_ = picture;
    if (picture.key) picture_.fresh = picture_.detail;
    all_fresh_ = picture_.fresh;
    // A page that comes while something moves is no part of the motion.
    const bool goes_on = !picture.rest && picture.time <= motion_until_ && picture_.fresh < 4 * motion_fresh_;
    kind_ = picture.again && !picture.key ? again : goes_on ? moving : still;
    if (kind_ != again && !least_) outgrown_ = false;
    const bool all_new = picture_.fresh > picture_.detail * 0.9;
    const bool film = picture_.fresh > picture_.detail * of_a_film;
    const int enough = film ? film_quantiser : sharp_quantiser;
    plan_.refine = !all_new && (kind_ == again    ? shown_ > finest_quantiser()
                                : kind_ == moving ? shown_ > enough && saved_ >= rate * step
                                                  : false);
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
    if (kind_ != moving && !picture.missed && quantiser > readable)
        quantiser = std::max(readable, finest_within(rate * longest - owed_));
    if (kind_ == moving) {
        // What moves need not be perfect, but soon there.
        quantiser = std::max(quantiser, film ? enough : std::min(enough, finest_within(rate * swift)));
        // How much it takes is only guessed from the last one.
        quantiser = std::clamp(quantiser, last - 2, last + 3 + int(4 * std::log2(std::max(excess_, 1.0))));
    }
    if (kind_ == again) quantiser = std::max(std::min(quantiser, shown_ - least_step), finest_quantiser());
    quantiser = std::min(std::max(quantiser, least_), coarsest_quantiser);
    plan_part(rate);
    return plan_;
}

void Quantiser::plan_part(double rate) {
    plan_.part.reset();
    if (least_) return;
    const bool page = kind_ == still && !picture_.missed && (!picture_.key || picture_.first) &&
                      (picture_.rest || (plan_.quantiser >= readable && expected(readable) > largest_guess));
    const bool finer = kind_ == again && plan_.refine && (picture_.rest || expected(plan_.quantiser) > largest_guess);
    if (!page && !finer) return;
    const int first = picture_.bitrate > 2 * most_bitrate ? nearly_sharp : readable;
    plan_.quantiser = page ? first : std::max(shown_ - unnoticed, finest_quantiser());
    const double most = std::min(rate * of_a_part, largest_guess) / dense_[kind_ == again];
    if (const double all = expected(plan_.quantiser); all > most)
        plan_.part = most / all * (page ? picture_.fresh : picture_.detail);
}

void Quantiser::take_part(double detail, double fresh) {
    picture_.detail = detail;
    picture_.fresh = fresh;
}

void Quantiser::all_refined() { shown_ = std::max(plan_.quantiser, std::exchange(shown_since_, 0)); }

void Quantiser::coded(std::size_t bytes, bool key, bool sent) {
    if (key) picture_.fresh = picture_.detail;
    if (kind_ == moving && bytes > 2000)  // less tells too little
        motion_ = std::clamp(motion_ * double(bytes) / std::max(expected(plan_.quantiser), 1.0), 0.05, 8.0);
    if (plan_.part)
        dense_[kind_ == again] = std::clamp(double(bytes) / std::max(expected(plan_.quantiser), 1.0), 0.2, 2.0);
    const double excess = double(bytes) / double(plan_.most);
    least_ = sent ? 0 : plan_.quantiser + 1 + int(std::ceil(doubling * std::log2(excess)));
    outgrown_ = outgrown_ || (!sent && kind_ == again);
    if (!sent) return;
    owed_ += double(bytes);
    if (kind_ == again && plan_.part && !picture_.rest) shown_since_ = 0;
    if (kind_ == again && (plan_.part || picture_.rest)) return;
    const bool all = key || plan_.refine || picture_.fresh > picture_.detail * 0.9;
    shown_ = all ? plan_.quantiser : std::max(shown_, plan_.quantiser);
    shown_since_ = std::max(shown_since_, plan_.quantiser);
    saved_ = std::max(saved_ - std::max(double(bytes) - share_, 0.0), 0.0);
    if (kind_ == again) return;
    motion_until_ = picture_.time + owed_ * 8000 / picture_.bitrate + frame_gap;
    motion_fresh_ = all_fresh_;
    excess_ = kind_ == moving ? double(bytes) / (2 * share_) : 0;
}

std::optional<double> Quantiser::refine_in() const {
    if (outgrown_ || shown_ <= finest_quantiser()) return std::nullopt;
    return std::max(owed_ * 8000 / std::max(picture_.bitrate, 1u) - lead, 0.0);
}

}  // namespace qz::picture
