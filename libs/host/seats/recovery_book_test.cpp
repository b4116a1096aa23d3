#include "host/seats/recovery_book.h"

#include "host/sessions/opened.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::IsEmpty;
using testing::SizeIs;

struct RecoveryTest : test::TwoPcs<> {
    RecoveryBook& book = specialist.book;
    OutSeats& seats = specialist.host.seats.outgoing;

    void open(const std::string& session, const std::string& peer, const std::string& password = "пароль") {
        book.begin(session, peer, platform::own_user());
        auto seat = open_seat(specialist.host, session);
        seat->outgoing_to = peer;
        book.cache_access(*seat, SecretText(password));
        seats.push(std::move(seat));
    }
    void lose_server() {
        for (const auto& seat : seats) book.plan(seat, Resume::link_lost);
        seats.drop_if([](const Seat& seat) { return !seat.lan; });
        book.sweep(seats);
    }
};

TEST_F(RecoveryTest, ASessionComesBackWithItsPassword) {
    open("s1", "123456789");
    book.give_up("123456789", platform::own_user());  // he opens a second window there
    book.sweep(seats);
    lose_server();
    ASSERT_THAT(book.resumes, SizeIs(1));
    const auto resume = std::move(book.resumes[0]);
    EXPECT_EQ(resume.peer, "123456789");
    EXPECT_EQ(resume.access.reveal(), "пароль");
    ASSERT_TRUE(book.record_of(resume));

    book.moved(resume, "s2");
    EXPECT_FALSE(book.record_of(resume));
    auto seat = open_seat(specialist.host, "s2");
    seat->outgoing_to = resume.peer;
    seats.push(std::move(seat));
    book.resumes.clear();
    book.sweep(seats);
    lose_server();
    EXPECT_THAT(book.resumes, SizeIs(1));
}

TEST_F(RecoveryTest, WhatWasGivenUpIsForgotten) {
    struct {
        const char* what;
        std::function<void()> happens;
    } cases[] = {
        {"hung up", [&] { book.clear_session("s1"); }},
        {"refused by the PC", [&] { seats.first()->over = true, book.sweep(seats); }},
        {"the seat went before", [&] { seats.drop("s1"), book.sweep(seats); }},
        {"no password", [&] { book.cache_access(*seats.first(), SecretText("abc")); }},
        {"begun anew", [&] { book.begin("s1", "123456789", platform::own_user()); }},
    };
    for (const auto& [what, happens] : cases) {
        SCOPED_TRACE(what);
        open("s1", "123456789");
        happens();
        lose_server();
        EXPECT_THAT(book.resumes, IsEmpty());
    }
}

TEST_F(RecoveryTest, WhoDialsByHimselfWaitsForNothing) {
    open("s1", "123456789");
    lose_server();
    book.give_up("123456789", platform::own_user() + 1);
    EXPECT_THAT(book.resumes, SizeIs(1));
    book.give_up("123456789", platform::own_user());
    EXPECT_THAT(book.resumes, IsEmpty());
}

TEST_F(RecoveryTest, AtMostFourSessionsGoOut) {
    for (const auto* session : {"1", "2", "3", "4"}) EXPECT_TRUE(seats.push(open_seat(specialist.host, session)));
    EXPECT_FALSE(seats.push(open_seat(specialist.host, "5")));
    EXPECT_TRUE(seats.push(open_seat(specialist.host, "2")));
    seats.focus(1, "3");
    seats.focus(2, "4");
    EXPECT_EQ(seats.first(1)->session, "3");
    seats.focus(1, "5");
    EXPECT_EQ(seats.first(1)->session, "1");
}

}  // namespace
}  // namespace qz::host
