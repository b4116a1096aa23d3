#include "base/version.h"

#include <gtest/gtest.h>

using namespace qz;

namespace {

TEST(Version, IsOrderedByItsMeaningNotItsText) {
    const char* rising[] = {"0.0", "0.9", "0.72a24", "0.72a25", "0.72a100", "0.72b1", "0.72", "0.73a1", "1.0", "10.0"};
    for (const auto* left : rising)
        for (const auto* right : rising)
            EXPECT_EQ(is_newer(left, right), std::find(std::begin(rising), std::end(rising), left) >
                                                 std::find(std::begin(rising), std::end(rising), right))
                << left << " " << right;
}

TEST(Version, HasOneTextOnly) {
    for (const auto* text :
         {"",     ".",    "1",      "1.",      ".1",    "0.72.1",     "00.72",  "0.072",    "12345.1",  "0.12345",
          "+1.2", "1. 2", "0.72a0", "0.72a01", "0.72a", "0.72a12345", "0.72c1", "0.72b3a1", "0.72a1b1", "a1"}) {
        EXPECT_FALSE(parse_version(text)) << text;
        EXPECT_FALSE(is_newer("1.0", text));
        EXPECT_FALSE(is_newer(text, "0.1"));
    }
}

}  // namespace
