// What a picture brings that the last one did not show. Pictures are I420.
//
// Detail is the sum of the steps from each pixel to its neighbours: the bytes that a picture takes grow with it, be it
// text or a photo.
#pragma once
#include <vector>

#include "base/bytes.h"
#include "pixels/size.h"

namespace qz::picture {

struct Changes {
    std::vector<std::uint32_t> blocks;  // of 16 x 16 pixels that differ, ascending, row by row
    double detail = 0;                  // of the whole picture
    double fresh = 0;                   // of what can't be had by scrolling the last one
    bool scrolled = false;              // much of it
};

class Watcher {
public:
    explicit Watcher(Size size) : size_(size) {}

    Changes compare(ByteView picture) const;
    void keep(ByteView picture, const Changes& changes);  // it is the last one now
    bool empty() const { return last_.empty(); }

private:
    Size size_;
    Bytes last_;
    double detail_ = 0;
};

}  // namespace qz::picture
