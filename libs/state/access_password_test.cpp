#include "state/access_password.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

namespace qz {
namespace {

TEST(AccessPassword, MatchesItsHash) {
    const auto hash = hash_access_password("пароль ");
    ASSERT_TRUE(hash);
    EXPECT_TRUE(hash->starts_with("$argon2id$v=19$m=19456,t=2,p=1$"));
    EXPECT_EQ(hash->size(), 31u + 22 + 1 + 43);
    EXPECT_TRUE(access_password_matches("пароль ", " " + *hash + "\r\n"));
    EXPECT_FALSE(access_password_matches("пароль", *hash));
    EXPECT_FALSE(access_password_matches("", std::nullopt));
    EXPECT_FALSE(access_password_matches("", " \n"));

    std::string longest;
    for (int i = 0; i < 256; ++i) longest += "ж";
    EXPECT_TRUE(access_password_matches(longest, *hash_access_password(longest)));
    EXPECT_FALSE(access_password_matches(longest + "ж", *hash_access_password(longest + "ж")));
}

TEST(AccessPassword, HashesOfOtherKindsAndCostsCount) {
    for (const auto* hash : {"$argon2i$v=19$m=256,t=3,p=2$c29tZXNhbHQ$b1v6xwSEKX7pcpOFYa9F7YlpOV/AWlmKp847U9j8R6Q",
                             "$argon2d$v=19$m=256,t=3,p=2$c29tZXNhbHQ$YlmgeG+A/ocNsNnxalWenhJKDYoc+mRxTGlP7qW/4EA"})
        EXPECT_TRUE(access_password_matches("password", hash)) << hash;
}

TEST(AccessPassword, ChangesAreCounted) {
    test::ScratchDir state;
    EXPECT_EQ(password_epoch(state.path()), 0u);
    for (const auto& [before, after] :
         {std::pair("7\n", "8"), {"-3", "1"}, {"18446744073709551615", "18446744073709551615"}}) {
        test::write_text(state / "access.epoch", before);
        bump_password_epoch(state.path());
        EXPECT_EQ(test::read_text(state / "access.epoch"), after);
    }
}

TEST(LanGuard, SlowsDownThenLocksForTenMinutes) {
    PasswordGuard guard;
    const Clock::duration waits[] = {0s, 0s, 1s, 2s, 600s};
    for (const auto wait : waits) {
        ASSERT_TRUE(may_try(guard));
        EXPECT_EQ(note_attempt(guard, false, true), wait == 600s);
        if (wait == 0s) continue;
        advance_clock(wait - 100ms);
        EXPECT_FALSE(may_try(guard));
        advance_clock(100ms);
    }
    // After the lock the right password with a second factor to come must not close the seat.
    EXPECT_TRUE(may_try(guard));
    EXPECT_FALSE(note_attempt(guard, true, false));
    EXPECT_FALSE(note_attempt(guard, false, true));
    EXPECT_EQ(guard.failures, 1u);
}

TEST(LanGuard, OnlyFullAdmissionClearsTheCount) {
    PasswordGuard guard;
    note_attempt(guard, false, true);
    note_attempt(guard, true, false);
    EXPECT_EQ(guard.failures, 1u);
    note_attempt(guard, true, true);
    EXPECT_EQ(guard.failures, 0u);
}

TEST(LanGuard, ManyFailuresOfStrangersKeepNobodyOut) {
    PasswordGuards book;
    const auto key = [](std::uint8_t low, std::uint8_t high) { return ByteArray<32>{low, high}; };
    for (int i = 0; i < 256; ++i) note_attempt(*book.peer(key(i, 0)), i == 0, true);
    const auto last = book.peer(key(0, 1));  // in the place of the one that got in
    note_attempt(*last, false, true);
    EXPECT_EQ(book.peer(key(0, 1)), last);

    for (int i = 0; i < 9; ++i) note_attempt(*book.peer(key(1, 1)), false, true);
    EXPECT_TRUE(may_try(*book.peer(key(1, 1)))) << "there is no room to remember him";
    EXPECT_EQ(book.peer(key(3, 1), true), book.peer(key(3, 1))) << "a known device has one of its own";
}

TEST(SharedBrake, HoldsEverybodyUpOnceManyHaveFailed) {
    SharedBrake brake;
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(brake.pause(), 0s);
        brake.note_failure();
    }
    EXPECT_EQ(brake.pause(), 3s);
    advance_clock(10min);
    EXPECT_EQ(brake.pause(), 0s);
}

}  // namespace
}  // namespace qz
