#include "platform/sealing.h"

#include <gtest/gtest.h>

#include <thread>

#include "support/scratch.h"

namespace qz::platform {
namespace {

TEST(Sealing, OpensOnlyWhereItWasSealed) {
    test::ScratchDir here, elsewhere;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", here.path()), data("LOCALAPPDATA", here.path());
    for (auto whom : {SealedFor::machine, SealedFor::user}) {
        const auto sealed = seal(as_bytes("семя"), whom);
        ASSERT_TRUE(sealed) << sealed.error().text;
        EXPECT_EQ(as_text(*sealed).find("семя"), std::string::npos);
        EXPECT_EQ(as_text(unseal(*sealed)->reveal()), "семя");
        for (std::size_t at = 0; at < sealed->size(); ++at) {
            auto damaged = *sealed;
            damaged[at] ^= 1;
            EXPECT_FALSE(unseal(damaged)) << at;
        }
        EXPECT_FALSE(unseal({sealed->data(), 20}));

        const test::ScratchVariable root("QZ_PLATFORM_ROOT", elsewhere.path()), data("LOCALAPPDATA", elsewhere.path());
        EXPECT_FALSE(unseal(*sealed));
    }
}

TEST(Sealing, TheKeyOfAUserIsNotInACopyOfTheState) {
    test::ScratchDir here;
    const test::ScratchVariable data("LOCALAPPDATA", here.path());
    const auto sealed = seal(as_bytes("x"), SealedFor::user).value();
    EXPECT_FALSE(exists(here / "Q-Zandrel"));

    // It has been there.
    std::filesystem::rename(here / "q-zandrel-keys", here / "Q-Zandrel");
    EXPECT_TRUE(unseal(sealed));
    EXPECT_FALSE(exists(here / "Q-Zandrel/sealing.key"));
}

TEST(Sealing, GoesOnAfterAChmodOfAllFolders) {
    test::ScratchDir here;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", here.path());
    const auto sealed = seal(as_bytes("x"), SealedFor::machine).value();
    const auto key = here / "records/sealing.key";
    permissions(key, std::filesystem::perms(0644));
    EXPECT_TRUE(unseal(sealed));
    EXPECT_EQ(status(key).permissions(), std::filesystem::perms(0600));
}

TEST(Sealing, ProgramsThatStartTogetherShareOneKey) {
    test::ScratchDir scratch;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", scratch.path());
    std::vector<Bytes> sealed(8);
    {
        std::vector<std::jthread> threads;
        for (auto& one : sealed)
            threads.emplace_back([&] { one = seal(as_bytes("x"), SealedFor::machine).value_or(Bytes()); });
    }
    for (const auto& one : sealed) EXPECT_TRUE(unseal(one));
}

}  // namespace
}  // namespace qz::platform
