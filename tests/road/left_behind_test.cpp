// A program of the specialist's side ends while he holds the person's PC: the person gets it back.
#include "road/people.h"

using namespace testing;
using namespace qz;
using test::soon;
using test::told;

namespace {

struct LeftBehind : TestWithParam<test::Road> {
    static constexpr std::uint32_t red = 0xd02020, blue = 0x2030d0;
    test::People pcs{GetParam()};
    const std::unique_ptr<test::Visitor> eyes = pcs.pc.visit();

    std::uint32_t seen() const { return eyes->pixel(400, 300); }
    void take_hold() {
        pcs.show(red);
        ASSERT_TRUE(pcs.sees(red));
        pcs.admin->send(command::Input{proto::input::Key{'A', true}});
        EXPECT_TRUE(soon([&] { return pcs.held() == 1; }));
        pcs.admin->send(command::SetBlank{true});
        EXPECT_TRUE(soon([&] { return seen() == 0; }));
        pcs.admin->send(command::SetInputLock{true});
        EXPECT_TRUE(told(*pcs.person, "Клавиатура и мышь этого ПК выключены специалистом"));
    }
    // His PC obeys the person again.
    void is_let_go(Clock::duration limit) {
        bool input = false;
        EXPECT_TRUE(soon(
            [&] {
                input = input || pcs.person->wait(
                                     [](const ServiceEvent& event) {
                                         return test::text_of(event).contains("Ввод на этом ПК снова работает");
                                     },
                                     10ms);
                return input && pcs.held() == 0 && seen() == red;
            },
            limit))
            << input << pcs.held() << fmt::format(" {:x}", seen());
    }
};

TEST_P(LeftBehind, ByHisProgram) {
    pcs.connect();
    take_hold();
    pcs.admin.reset();
    is_let_go(5s);
    pcs.admin = pcs.specialist.window(Role::Admin);
    pcs.show(blue);
    EXPECT_TRUE(pcs.sees(blue)) << "he works on when he comes back";
}

TEST_P(LeftBehind, ByHisService) {
    pcs.connect();
    take_hold();
    pcs.specialist.kill();
    is_let_go(20s);
}

bool hears_the_end(test::Window& window) {
    return window.wait([](const ServiceEvent& event) { return test::text_of(event).contains("Сеанс закрыт"); }, 3s)
        .has_value();
}

TEST_P(LeftBehind, ByHisPcThatIsSwitchedOff) {
    pcs.connect();
    ASSERT_TRUE(pcs.specialist.stop());
    EXPECT_TRUE(hears_the_end(*pcs.person));
}

TEST(Question, IsOverOnceEitherPcIsSwitchedOff) {
    for (const bool caller : {true, false}) {
        test::TwoServices pcs(test::Road::relay);
        pcs.admin->send(command::Connect{pcs.address()});
        ASSERT_TRUE(pcs.person->wait<event::ConsentRequest>() && pcs.admin->wait<event::SeatStatus>());
        ASSERT_TRUE((caller ? pcs.specialist : pcs.pc).stop());
        EXPECT_TRUE(hears_the_end(caller ? *pcs.person : *pcs.admin)) << caller;
    }
}

INSTANTIATE_TEST_SUITE_P(Roads, LeftBehind, test::all_roads, test::name_of);

}  // namespace
