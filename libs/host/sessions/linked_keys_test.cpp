#include "host/sessions/linked_keys.h"

#include "support/session.h"

namespace qz::host {
namespace {

struct LinkedKeysTest : test::TwoPcs<> {
    // Whether the specialist, who has a session with this PC, shows his key for it in another one.
    bool shows_key(auto change) {
        auto joined = test::connect(specialist, pc, true, "lan-next");
        change(joined.viewer);
        exchange_link_keys(specialist.host);
        return joined.viewer.visit.key_shown;
    }
};

TEST_F(LinkedKeysTest, TheKeyOfAPcIsShownToNoOther) {
    test::connect(specialist, pc);
    exchange_link_keys(pc.host);
    ASSERT_TRUE(until([&] { return specialist.host.book.link_keys.size() == 1; }));
    EXPECT_TRUE(shows_key([](Seat&) {}));
    EXPECT_FALSE(shows_key([](Seat& seat) { seat.lan->peer_key = {1}; })) << "another PC at the same address";
    EXPECT_FALSE(shows_key([](Seat& seat) { seat.lan.reset(); })) << "one without a number";
}

TEST_F(LinkedKeysTest, WhoMayOnlyBringAFileGetsNoFurther) {
    auto first = test::connect(specialist, pc);
    first.viewer.path.send_control(proto::control::DropOnly{});
    settle(first.viewer);
    exchange_link_keys(pc.host);
    ASSERT_TRUE(until([&] { return specialist.host.book.link_keys.size() == 1; }));
    auto next = test::connect(specialist, pc, true, "lan-next");
    exchange_link_keys(specialist.host);
    ASSERT_TRUE(until([&] { return next.host.guest.shown_key.has_value(); }));
    exchange_link_keys(pc.host);
    EXPECT_FALSE(next.host.let_in());
}

}  // namespace
}  // namespace qz::host
