#include "host/sessions/session_lists.h"

#include "channel/sentences.h"
#include "host/sessions/chat.h"
#include "host/sessions/opened.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

struct ListsTest : test::TwoPcs<> {
    Seat& ask(std::size_t place, const std::string& session) {
        auto& seat = *(pc.host.seats.incoming[place] = open_seat(pc.host, session));
        seat.guest.stage = Guest::asks_person;
        seat.guest.asked_at = Clock::now();
        seat.guest.specialist = "123456789";
        seat.guest.question = "?";
        return seat;
    }
    std::vector<ServiceEvent> sync() {
        sync_incoming_sessions(pc.host);
        sync_incoming_requests(pc.host);
        return test::sent_to(*pc.admin);
    }
};

TEST_F(ListsTest, GoToWhoAskedForThemWhenTheyChange) {
    auto& seat = ask(0, "s1");
    EXPECT_THAT(sync(), IsEmpty());
    pc.admin->consent = pc.admin->watch_sessions = true;
    auto events = sync();
    ASSERT_THAT(events, SizeIs(2));
    EXPECT_THAT(std::get<event::IncomingSessions>(events[0]).sessions, IsEmpty());
    EXPECT_THAT(std::get<event::WaitingRequests>(events[1]).rows, ElementsAre(proto::AddressRow{"s1", "?"}));
    EXPECT_THAT(sync(), IsEmpty());

    seat.guest.stage = Guest::inside;
    seat.peer_name = "  ";
    seat.chat.history.push_back({false, "привет"});
    events = sync();
    ASSERT_THAT(events, SizeIs(3));
    EXPECT_THAT(std::get<event::IncomingSessions>(events[0]).sessions,
                ElementsAre(event::IncomingSessionInfo{"s1", "Специалист", "123456789", false, 15, false}));
    EXPECT_THAT(std::get<event::ChatHistory>(events[1]).lines, SizeIs(1));
    EXPECT_THAT(std::get<event::WaitingRequests>(events[2]).rows, IsEmpty());
}

TEST_F(ListsTest, GoToThePersonInAnyCase) {
    auto& seat = ask(0, "s1");
    seat.chat.history.push_back({false, "привет"});
    sync();
    auto events = test::sent_to(*pc.client);
    ASSERT_THAT(events, SizeIs(2));
    EXPECT_THAT(std::get<event::WaitingRequests>(events[1]).rows, ElementsAre(proto::AddressRow{"s1", "?"}));
    seat.over = true;  // the specialist gives up
    sync();
    events = test::sent_to(*pc.client);
    ASSERT_THAT(events, SizeIs(1));
    EXPECT_THAT(std::get<event::WaitingRequests>(events[0]).rows, IsEmpty());
}

TEST_F(ListsTest, SayWhoHasLostHisRoad) {
    const auto joined = test::connect(specialist, pc);
    EXPECT_TRUE(active_incoming_info(joined.host).value().connected);
    joined.host.path.take_for_lost();
    EXPECT_FALSE(active_incoming_info(joined.host).value().connected);
}

TEST(RequestText, HasTheNumberOfTheSpecialist) {
    EXPECT_EQ(specialist_number("Q\nПодключается Анна\r\n1234\r\n123 456 789\r\n"), "123456789");
    EXPECT_EQ(specialist_number("Подключается Анна"), "");
    EXPECT_EQ(specialist_number("123456789\nАнна"), "");
}

TEST(SpecialistName, IsTheFirstLine) { EXPECT_EQ(first_line_as_name("  Анна\tМария \r\nещё"), "Анна Мария"); }

}  // namespace
}  // namespace qz::host
