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
    explicit Watcher(Size size);

    // With the last picture. Holds until the next call. Outside of `rows` it is as it was at the last call.
    const Changes& compare(ByteView picture, Rows rows = all_rows);
    // Leaves out the lower part of these changes, so that about so much is fresh.
    const Changes& compare_upper(double fresh);
    // It is the last one now, as far as the changes go. Of a first picture the rest is there too, blurred.
    void keep(ByteView picture);

    bool empty() const { return last_.empty(); }
    ByteView last() const { return last_; }
    std::uint32_t rows() const { return down_; }  // of blocks
    // How far down from this row the last picture has about so much detail.
    std::uint32_t rows_until(std::uint32_t first, double detail) const;

private:
    double share_of_new_rows(ByteView picture);
    void sum_up();

    Size size_;
    std::uint32_t across_, down_;
    Bytes last_;
    std::vector<std::uint32_t> details_;  // of its blocks
    double detail_ = 0;

    Rows unlike_;  // where a picture may differ from the last one,
    Rows left_;    // where it may still differ after this one
    Changes changes_;
    std::vector<std::uint8_t> differs_;
    std::vector<std::uint32_t> now_;  // detail of the blocks that differ
    std::vector<std::uint64_t> known_;
};

}  // namespace qz::picture
