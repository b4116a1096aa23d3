// How coarse each picture is coded, so that the road carries it in time.
//
// After a pause a new picture may take what the road carries in a moment, and is readable at once. In motion each takes
// what the road carries from one to the next. Then the picture is sent again, finer each time, until nothing is left to
// see; where something always moves, that happens along with it now and then. How large a picture will be is reckoned
// from its detail, in motion also from those before it.
//
// What is too much for one frame comes in parts, from the top: each can be read at once, and later each gets finer.
//
// `qz-bench lines` shows what a change of `plan` is worth.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>

namespace qz::picture {

inline constexpr int coarsest_quantiser = 51, sharp_quantiser = 24;
int finest_quantiser();  // QZ_OH264_QP_FLOOR, read once

class Quantiser {
public:
    struct Picture {
        double time;  // ms
        std::uint32_t bitrate, frame_ms;
        double detail, fresh;  // see changes.h
        bool again;            // nothing changed
        bool key;
        bool missed = false;  // somebody has to wait for this one: a picture before it got lost
        bool first = false;   // of all
        bool rest = false;    // of one that comes, or gets finer, in parts
    };
    struct Plan {
        int quantiser;
        bool refine;                 // code what did not change, too
        std::size_t most;            // bytes; what is larger has to be coded again, coarser and as a key frame
        std::optional<double> part;  // the detail of the part that shall be sent now
    };
    Plan plan(const Picture& picture);
    // The part that is really sent.
    void take_part(double detail, double fresh);
    // What came of it. `sent` is false when nobody gets it.
    void coded(std::size_t bytes, bool key, bool sent);
    void all_refined();  // by the parts that were coded

    bool sharp() const { return shown_ <= sharp_quantiser; }
    bool in_motion() const { return kind_ == moving; }
    // Whether the same picture again would be finer, and in how many ms the road is free for that.
    std::optional<double> refine_in() const;

private:
    double bytes(double detail, int quantiser) const;
    double expected(int quantiser) const;  // bytes of the planned picture
    void plan_part(double rate);

    Picture picture_{};
    Plan plan_{};
    int shown_ = coarsest_quantiser;  // of the coarsest part of what is shown
    int shown_since_ = 0;             // likewise, of what came since parts are refined
    int least_ = 0;                   // for a picture that has to be coded again
    double dense_[2] = {1, 1};        // what parts take, new and refined ones, compared with what was expected
    bool outgrown_ = false;           // finer than this there is no room for the picture
    double owed_ = 0;                 // bytes that the road has not carried yet
    double saved_ = 1e9;              // bytes that it could have carried while there were none, up to a burst
    double share_ = 0;                // of a picture that saves nothing and needs no more
    double motion_until_ = -1;        // ms; a changed picture up to then goes on with the motion
    double all_fresh_ = 0;            // also in the parts that come later
    double motion_fresh_ = 0;         // what the last one of it brought
    double excess_ = 0;               // of its bytes over twice its share
    enum Kind { still, moving, again } kind_ = still;
    double motion_ = 1;  // what a moving picture takes, as a part of what it would take alone
};

}  // namespace qz::picture
