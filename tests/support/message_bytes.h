// Both our ends share one codec: what others read is checked against bytes that were worked out by hand.
#pragma once
#include <gtest/gtest.h>

#include "proto/pack.h"
#include "support/hex.h"

namespace qz::test {

template <class Message>
void expect_bytes(const Message& message, std::string_view bytes) {
    const Bytes expected = from_hex(bytes);
    EXPECT_EQ(proto::pack(message), expected);
    const auto back = proto::unpack<Message>(from_hex(std::string(bytes) + " 99"));
    ASSERT_TRUE(back) << bytes;
    EXPECT_EQ(proto::pack(*back), expected);
}

}  // namespace qz::test
