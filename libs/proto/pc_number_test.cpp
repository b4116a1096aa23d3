/*
 * Checks that spaces are ignored, that eight or ten digits are refused, and how a number is
 * grouped and masked.
 */
#include "proto/pc_number.h"

#include <gtest/gtest.h>

namespace qz::proto {
namespace {

TEST(PcNumber, IsNineDigitsWhateverStandsBetweenThem) {
    EXPECT_EQ(digits9(" 123 456 789 "), "123456789");
    EXPECT_FALSE(digits9("1234567890"));
    EXPECT_FALSE(digits9("12345678"));
    EXPECT_EQ(grouped_number("123456789"), "123 456 789");
    EXPECT_EQ(masked_number("123 456 789"), "***789");
}

}  // namespace
}  // namespace qz::proto
