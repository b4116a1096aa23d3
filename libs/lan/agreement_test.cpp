#include "lan/agreement.h"

#include <gmock/gmock.h>

#include "support/hex.h"

using namespace qz;
using namespace qz::lan;

namespace {

struct Ends {
    DeviceKey viewer_key{Key32({1})}, host_key{Key32({2})};
    LanHalf viewer = *LanHalf::make(viewer_key, "lan-0011"), host = *LanHalf::make(host_key, "lan-0011");
};

TEST(LanAgreement, BothEndsGetOneKeyAndOneCode) {
    const Ends ends;
    const auto at_viewer = finish(ends.viewer, true, ends.host_key.public_key(), ends.host.signed_share());
    const auto at_host = finish(ends.host, false, ends.viewer_key.public_key(), ends.viewer.signed_share());
    ASSERT_TRUE(at_viewer && at_host);
    EXPECT_EQ(at_viewer->reveal(), at_host->reveal());
    const auto wrong_role = finish(ends.host, true, ends.viewer_key.public_key(), ends.viewer.signed_share());
    EXPECT_NE(wrong_role->reveal(), at_host->reveal());
    EXPECT_TRUE(proto::lan_commitment_matches(as_bytes("lan-0011"), ends.host_key.public_key(),
                                              ends.host.ephemeral.share, ends.host.commitment()));
}

TEST(LanAgreement, RefusesAShareThatThePeerDidNotSign) {
    const Ends ends;
    auto share = ends.host.signed_share();
    EXPECT_EQ(finish(ends.viewer, true, ends.viewer_key.public_key(), share).error().text, "не сошлась криптография");
    share.signature.push_back(0);
    EXPECT_FALSE(finish(ends.viewer, true, ends.host_key.public_key(), share));
    const auto other = *LanHalf::make(ends.host_key, "lan-0012");
    EXPECT_FALSE(finish(ends.viewer, true, ends.host_key.public_key(), other.signed_share())) << "another session";
}

TEST(LanAgreement, CodesAreTheKnownOnes) {
    const auto filled = [](std::uint8_t byte) {
        ByteArray<32> key;
        key.fill(byte);
        return key;
    };
    const proto::EndKeys initiator{
        filled(1), test::array_from_hex("7a1a4e709bf085ac494aba0469b9b1eda0ab1f78b16aabb79ffeda90623e8522")};
    const proto::EndKeys responder{
        filled(2), test::array_from_hex("132c442be010fbd57e72603328aa76e71fccc1503aae219327d14d9c9993f472")};
    EXPECT_EQ(lan_code_digits(Key32(filled(9))), 279306u);
    EXPECT_EQ(lan_code_digits_v2(Key32(filled(9)), "lan-1", initiator, responder), 634662u);
    EXPECT_EQ(code_text(42), "000042");
}

}  // namespace
