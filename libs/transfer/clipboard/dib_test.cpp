#include "transfer/clipboard/dib.h"

#include <gmock/gmock.h>

#include "support/hex.h"

namespace qz::clip {
namespace {

// A header of 40 bytes for 2 x 2 pixels.
Bytes header(std::int32_t height, std::uint16_t bits, std::uint32_t compression = 0) {
    Bytes dib;
    append_le(dib, 40u);
    append_le(dib, 2u);
    append_le(dib, std::uint32_t(height));
    append_le(dib, std::uint16_t(1));
    append_le(dib, bits);
    append_le(dib, compression);
    dib.resize(40);
    return dib;
}
Bytes with(Bytes dib, const std::string& hex) {
    append(dib, test::from_hex(hex));
    return dib;
}
Bytes changed(Bytes dib, std::size_t at, std::uint32_t value) {
    store_le(dib.data() + at, value);
    return dib;
}

// Red and green above blue and white, in every form that is written as PNG, and always the same one.
TEST(Dib, GivesThePictureThatItHolds) {
    const std::string red = "0000ff", green = "00ff00", blue = "ff0000", white = "ffffff", pad = "0000";
    const auto bottom_up = with(header(2, 24), blue + white + pad + red + green + pad);
    const auto png = dib_to_png(bottom_up);
    ASSERT_TRUE(png);
    const Bytes same[] = {
        with(header(-2, 24), red + green + pad + blue + white + pad),
        // The fourth byte is left empty by programs that mean nothing by it.
        with(header(2, 32), blue + "00" + white + "00" + red + "00" + green + "00"),
        // Red in the lowest byte: the masks say so.
        with(header(2, 32, 3),
             "ff000000"
             "00ff0000"
             "0000ff00"
             "0000ff00"
             "ffffff00"
             "ff000000"
             "00ff0000"),
        // Ten bits of each colour
        with(header(2, 32, 3),
             "0000f03f"
             "00fc0f00"
             "ff030000"
             "ff030000"
             "ffffff3f"
             "0000f03f"
             "00fc0f00"),
    };
    for (const auto& dib : same) EXPECT_EQ(dib_to_png(dib), png) << to_hex(dib);

    const auto back = png_to_dib(*png);
    ASSERT_TRUE(back);
    EXPECT_EQ(to_hex(*back),
              "28000000"
              "02000000"
              "02000000"
              "0100"
              "2000"
              "00000000"
              "10000000" +
                  std::string(32, '0') +
                  "ff0000ff"
                  "ffffffff"
                  "0000ffff"
                  "00ff00ff");
    EXPECT_EQ(dib_to_png(*back), png);
}

TEST(Dib, RefusesWhatIsNoWholeBitmap) {
    const auto pixels = std::string(32, '1');
    const auto good = with(header(2, 32), pixels);
    const auto layout = parse_dib(good);
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->pixels, 40u);
    EXPECT_EQ(layout->stride, 8u);
    // 16 colours of the 256 that are possible, and their table
    EXPECT_EQ(parse_dib(changed(with(header(2, 8), std::string(144, '0')), 32, 16))->pixels, 104u);
    EXPECT_TRUE(parse_dib(with(header(2, 16, 3), std::string(40, '0')))) << "masks and two rows";

    const Bytes bad[] = {
        {good.begin(), good.end() - 1},
        changed(good, 0, 56),          // a header of another kind
        changed(good, 4, 0),           // no width
        changed(good, 4, 0x7fffffff),  // more than there is
        changed(good, 8, 0x80000000),  // no height can be so negative
        changed(good, 12, 2 | 32 << 16),
        changed(good, 12, 1 | 15 << 16),
        changed(good, 16, 1),   // compressed
        changed(good, 20, 15),  // less than the rows need
        changed(good, 32, 1),   // a colour table leaves no room
        changed(good, 32, 0xffffffff),
        with(header(2, 24, 3), pixels),
        with(header(2, 32, 3), pixels),  // no room for masks
    };
    for (const auto& dib : bad) EXPECT_FALSE(parse_dib(dib)) << to_hex(dib);
    EXPECT_FALSE(dib_to_png(with(header(2, 32, 3),
                                 "ff000000"
                                 "ff000000"
                                 "0000ff00" +
                                     pixels)))
        << "masks overlap";
    EXPECT_FALSE(dib_to_png(with(header(2, 32, 3),
                                 "05000000"
                                 "00ff0000"
                                 "0000ff00" +
                                     pixels)))
        << "a mask has a gap";
    EXPECT_FALSE(png_to_dib(good));
}

}  // namespace
}  // namespace qz::clip
