#include "host/commands/own_hand.h"

#include "channel/sentences.h"
#include "proto/policy.h"
#include "support/session.h"

namespace qz::host {
namespace {

using namespace proto::input;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct OwnHandTest : test::TwoPcs<> {
    test::LanSession joined = test::connect(specialist, pc);

    void hand(const proto::InputEvent& event) {
        joined.viewer.path.send_channel(proto::Channel::input, proto::pack(event));
        settle(joined.viewer);
    }
    // Whether the service lets this be pressed now.
    bool passes() {
        forget();
        pc.ask(pc.client, command::SetFilesReceive{true});
        return !testing::Value(test::texts_to(*pc.client), Contains(HasSubstr(std::string(sentence::own_hand_only))));
    }
};

TEST_F(OwnHandTest, NothingIsGivenWhileASpecialistsHandIsAtWork) {
    hand(PointerMove{1, 1});  // away from what the person wanted to press
    EXPECT_FALSE(passes());
    pass(1s);
    hand(PointerMove{1, 1});
    EXPECT_TRUE(passes());
    hand(Wheel{120, 1, 1});
    EXPECT_FALSE(passes());
    pass(1s);
    for (const auto& [down, up] :
         {std::pair<proto::InputEvent, proto::InputEvent>(Button{1, true, 1, 1}, Button{1, false, 1, 1}),
          {Key{' ', true}, Key{' ', false}}}) {
        hand(down);
        EXPECT_FALSE(passes());
        pass(5s);
        joined.host.last_heard = Clock::now();
        EXPECT_FALSE(passes());  // he holds it
        hand(up);
        pass(900ms);
        EXPECT_FALSE(passes());
        pass(100ms);
        EXPECT_TRUE(passes());
    }
    // One who presses and goes leaves nothing behind either.
    hand(Button{1, true, 1, 1});
    pc.ask(pc.client, command::Hangup{joined.host.session});
    EXPECT_FALSE(passes());
}

TEST_F(OwnHandTest, WhoCameInByThePasswordPressesAsTheOwner) {
    joined.host.guest.by_password = true;
    hand(Button{1, true, 1, 1});
    EXPECT_TRUE(passes());
}

TEST_F(OwnHandTest, WhatTakesRightsAwayAlwaysPasses) {
    using namespace proto::policy;
    pc.ask(pc.client, command::SetFilePolicy{choice::only_in, choice::only_text});
    ASSERT_TRUE(until_told(*pc.client, "Политика данных"));
    const auto each = [&](bool widen, auto... commands) {
        std::vector<ClientCommand> list;
        (list.emplace_back(std::move(commands)), ...);
        for (const auto& command : list)
            EXPECT_EQ(widens(pc.host, command), widen) << "the command " << &command - list.data();
    };
    each(true, command::ConsentAnswer{"s", true, 1}, command::ConsentMask{"s", true, 1},
         command::ConsentReply{"s", true}, command::TerminalConsent{"s", {}, true}, command::SetAccessPassword{},
         command::SetAccessFactor{}, command::AccessReset{}, command::SetAllowedDevices{}, command::SetLanAllow{},
         command::SetLanOnly{false}, command::SetLanDirect{true}, command::SetIdleLimit{0}, command::SetIdleLimit{16},
         command::SetPasswordRights{view | control | files | clipboard},
         command::SetFilePolicy{choice::both_ways, choice::no_clipboard},
         command::SetFilePolicy{choice::only_in, choice::text_and_files}, command::SetTunnelPolicy{choice::to_this_pc});
    each(false, command::ConsentAnswer{"s", false, 0}, command::TerminalConsent{"s", {}, false}, command::Hangup{"s"},
         command::SetAccessMode{choice::password_only}, command::SetLanOnly{true}, command::SetLanDirect{false},
         command::SetFilesReceive{false}, command::SetFileLimit{50}, command::SetIdleLimit{10},
         command::SetLockOnEnd{true}, command::SetPasswordRights{view | files | no_files_out | no_clipboard_files},
         command::SetFilePolicy{choice::only_in, choice::no_clipboard}, command::SetTunnelPolicy{choice::no_tunnels});
}

}  // namespace
}  // namespace qz::host
