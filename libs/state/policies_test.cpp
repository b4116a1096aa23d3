#include "state/policies.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "diag/log.h"
#include "support/scratch.h"

namespace qz {
namespace {

using platform::Path;
using testing::ElementsAre;
using testing::IsEmpty;

class Policies : public testing::Test {
protected:
    test::ScratchDir state;
    test::ScratchVariable logs{"QZ_CLIENT_DIR", state / "logs"};

    const Path& with(const std::string& name, std::string_view text) {
        test::write_text(state / name, text);
        return state.path();
    }
    // Everybody can write to the file.
    const Path& refused(const std::string& name) {
        chmod((with(name, "0").string() + "/" + name).c_str(), 0666);
        return state.path();
    }
};

TEST_F(Policies, NumbersHaveDefaultsAndAStrictestValue) {
    struct Case {
        std::string text;
        int idle, mode;
        std::uint32_t profile;
    };
    const Case cases[] = {
        {" 30 \n", 30, 2, 30}, {"+30", 30, 2, 30},           {"-5", 15, 0, 15},        {"300", 15, 0, 300},
        {"0", 0, 0, 15},       {"word", 15, 0, 15},          {"", 15, 0, 15},          {"1", 1, 1, 1},
        {"16", 16, 2, 15},     {"4294967295", 15, 0, 16383}, {"4294967296", 15, 0, 15}};
    EXPECT_EQ(idle_limit(state.path()), 15);
    EXPECT_EQ(access_profile(state.path()), 15u);
    for (const auto& [text, idle, mode, profile] : cases) {
        EXPECT_EQ(idle_limit(with("idle_min", text)), idle) << text;
        EXPECT_EQ(access_mode(with("access_mode", text)), mode) << text;
        EXPECT_EQ(access_profile(with("access_profile", text)), profile) << text;
    }
    EXPECT_EQ(idle_limit(refused("idle_min")), 1);
    EXPECT_EQ(access_mode(refused("access_mode")), 0);
    EXPECT_EQ(access_profile(refused("access_profile")), 0u);

    EXPECT_FALSE(lock_on_end(state.path()));
    EXPECT_TRUE(lock_on_end(with("lock_on_end", "1\r\n")));
    EXPECT_FALSE(lock_on_end(with("lock_on_end", "true")));
    EXPECT_TRUE(lock_on_end(refused("lock_on_end")));
}

// In the state folder of an earlier version everybody could create files.
TEST_F(Policies, OfAStrangerSettleNothing) {
    if (geteuid()) GTEST_SKIP() << "needs root to make a file of somebody else's";
    with("allowed.txt", "");
    ASSERT_EQ(chown((state / "allowed.txt").c_str(), 1234, 1234), 0);
    std::filesystem::create_directory(state / "access_profile");
    EXPECT_THAT(load_acl(state.path()), IsEmpty());
    EXPECT_EQ(access_profile(state.path()), 15u);
    for (const auto* name : {"allowed.txt", "access_profile"})
        EXPECT_FALSE(exists(state / name)) << "in the owner's way";
}

TEST_F(Policies, RefusalsLeaveRoomInTheLog) {
    std::vector<std::string> lines;
    forward_log([&](std::string_view line) { lines.emplace_back(line); });
    refused("idle_min");
    advance_clock(600s);
    for (int i = 0; i < 1200; ++i) {
        idle_limit(state.path());
        advance_clock(500ms);
    }
    forward_log({});
    EXPECT_THAT(lines, ElementsAre(testing::HasSubstr("Политика idle_min отклонена: ")));
}

TEST_F(Policies, ConsentGivesNoMoreThanTheProfile) {
    struct Case {
        std::uint32_t profile, view_only, full;
    };
    const Case cases[] = {{15, 1, 15},
                          {0x3fff, 0x2001, 0x23cb},  // both file directions forbidden, no
                                                     // terminal, printing, display
                          {0x24 | 1, 1, 0x27},
                          {0x14 | 1, 1, 0x17},
                          {0x48, 1, 0x4b},
                          {0x1e02, 1, 0x203}};
    for (const auto& [profile, view_only, full] : cases) {
        with("access_profile", std::to_string(profile));
        EXPECT_EQ(level_profile(1, state.path()), view_only) << std::hex << profile;
        EXPECT_EQ(level_profile(0, state.path()), full) << std::hex << profile;
    }
    refused("access_profile");
    EXPECT_EQ(level_profile(1, state.path()), 1u);
    EXPECT_EQ(level_profile(0, state.path()), 0u);
}

TEST_F(Policies, ConsentGivesWhatBothAllow) {
    const auto path = with("access_profile", std::to_string(0x2f));  // files only to this PC
    EXPECT_EQ(consent_flags_profile(0, path), 0x21u);
    EXPECT_EQ(consent_flags_profile(0x3fff, path), 0x207fu);
    EXPECT_EQ(consent_flags_profile(0x4a, path), 0x6bu);
}

TEST_F(Policies, AllowListAdmitsWhomItNames) {
    EXPECT_TRUE(acl_allows(load_acl(state.path()), "123456789"));
    EXPECT_THAT(load_acl(with("allowed.txt", "# ПК бухгалтерии\r\n\r\n123 456 789\r\n123-456-789\n12345678\nab:cd:0f")),
                ElementsAre("123456789", "123456789", "12345678", "ABCD0F"));
    EXPECT_FALSE(acl_allows(load_acl(state.path()), "987654321"));
    EXPECT_THAT(load_acl(with("allowed.txt", "# никого\n")), IsEmpty());

    // Entries, but no key among them: nobody, and certainly not everybody.
    EXPECT_FALSE(acl_allows(load_acl(with("allowed.txt", "Юрий\n")), ""));
    EXPECT_EQ(acl_keys("Юрий\n"), std::nullopt);
    EXPECT_FALSE(acl_allows(load_acl(refused("allowed.txt")), "0"));
}

TEST_F(Policies, GatePassIsExactlyThirtyTwoBytes) {
    EXPECT_EQ(gate_token(with("gate", std::string(32, 'g')))[31], 'g');
    EXPECT_EQ(gate_token(with("gate", std::string(33, 'g'))), ByteArray<32>());
    EXPECT_EQ(gate_token(with("gate", std::string(31, 'g'))), ByteArray<32>());
}

TEST(Invitations, CarryNamesThatCanBeShown) {
    EXPECT_EQ(invite::clean_name(" \x01\xc2\x9f\t"), "коллега");
    EXPECT_EQ(invite::clean_name("А\x7fня \n"), "Аня");
}

}  // namespace
}  // namespace qz
