#include "host/engine/server.h"

#include "support/session.h"

namespace qz::host {
namespace {

struct ServerTest : test::TwoPcs<> {};

TEST_F(ServerTest, ANodeOfferWaitsForASpecialist) {
    auto& host = pc.host;
    host.net.node_offer = "node";
    host.programs.pop_back();
    offer_node(host);
    EXPECT_TRUE(host.net.node_offer);
    host.programs.push_back(pc.admin);
    offer_node(host);
    EXPECT_FALSE(host.net.node_offer);
    EXPECT_EQ(std::get<event::NodeOffer>(test::sent_to(*pc.admin).at(0)).text, "node");
}

}  // namespace
}  // namespace qz::host
