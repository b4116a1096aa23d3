#include "lifecycle/installation_gate.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>

#include <algorithm>
#include <future>

#include "platform/as_user.h"
#include "support/scratch.h"
#include "support/soon.h"

namespace qz::lifecycle {
namespace {

// An installer's question: what it was told.
struct Question {
    std::optional<bool> told;
    InstallationGate::SealTicket ticket;

    Question(InstallationGate& gate, bool stays = true, std::uint32_t process = 7)
        : ticket(gate.request_seal(process, [this, stays](bool yields) {
              told = yields;
              return stays;
          })) {}
};

TEST(InstallationGate, YieldsBetweenSessionsWithinTenSeconds) {
    InstallationGate gate;
    EXPECT_FALSE(gate.decide(false));

    const Question in_session(gate);
    EXPECT_FALSE(gate.decide(true));
    EXPECT_EQ(in_session.told, false);

    const Question late(gate);
    EXPECT_NE(late.ticket.id, in_session.ticket.id);
    advance_clock(10s);
    EXPECT_FALSE(gate.decide(false));
    EXPECT_EQ(late.told, false);

    const Question gone(gate, false);
    EXPECT_FALSE(gate.decide(false));

    const Question in_time(gate);
    advance_clock(9900ms);
    EXPECT_TRUE(gate.decide(false));
    EXPECT_EQ(in_time.told, true);
    EXPECT_TRUE(gate.decide(true));
    EXPECT_EQ(Question(gate).ticket.answer, true);
}

TEST(InstallationGate, LetsOneInstallerAskAtATime) {
    InstallationGate gate;
    const Question first(gate);
    EXPECT_FALSE(first.ticket.answer);
    EXPECT_EQ(Question(gate).ticket.answer, false);
    EXPECT_FALSE(gate.begin_auto());
    gate.abandon_seal(first.ticket.id + 1);
    EXPECT_FALSE(gate.begin_auto());
    gate.abandon_seal(first.ticket.id);
    EXPECT_TRUE(gate.begin_auto());
}

TEST(InstallationGate, YieldsDuringAnUpdateOnlyToTheInstallerOfIt) {
    InstallationGate gate;
    const auto failed = *gate.begin_auto();
    EXPECT_FALSE(gate.begin_auto());
    gate.finish_auto(failed + 1);
    EXPECT_FALSE(gate.begin_auto());
    gate.finish_auto(failed);
    const auto attempt = *gate.begin_auto();
    gate.let_in(failed, 8);
    EXPECT_EQ(Question(gate, true, 8).ticket.answer, false);
    gate.let_in(attempt, 9);
    EXPECT_EQ(Question(gate, true, 8).ticket.answer, false);
    const Question own(gate, true, 9);
    EXPECT_TRUE(gate.decide(false));
    EXPECT_EQ(own.told, true);
    gate.finish_auto(attempt);
    EXPECT_TRUE(gate.sealed());
}

TEST(Installation, IsCompleteUnlessSomebodyHoldsItsLock) {
    test::ScratchDir folder;
    const test::ScratchVariable logs("QZ_CLIENT_DIR", folder / "state");
    const auto lock = folder / ".qz-install.lock";
    EXPECT_TRUE(installation_complete(folder / "none"));
    EXPECT_TRUE(installation_complete(folder.path()));
    test::write_text(lock, "left behind");
    EXPECT_TRUE(installation_complete(folder.path()));
    std::filesystem::create_directory_symlink(folder.path(), folder / "way");
    EXPECT_TRUE(installation_complete(folder / "way"));

    const platform::Handle installer(open(lock.c_str(), O_RDWR | O_CLOEXEC));
    ASSERT_EQ(flock(installer.get(), LOCK_EX), 0);
    EXPECT_FALSE(installation_complete(folder.path()));
    std::filesystem::permissions(lock, std::filesystem::perms(0600));
    if (geteuid() == 0)  // only root can act as others
        EXPECT_TRUE(*platform::as_user(platform::find_user(1).value(),
                                       [&] { return Result<bool>(installation_complete(folder.path())); }));
    EXPECT_FALSE(installation_complete(folder / "way"));
    std::filesystem::remove(lock);
    std::filesystem::create_symlink("/etc/passwd", lock);
    EXPECT_FALSE(installation_complete(folder.path()));
}

TEST(Installation, IsLockedByOneAtATimeAlsoAfterARemovalThatOthersWaitedFor) {
    test::ScratchDir folder;
    const auto lock = folder / ".qz-install.lock";
    const auto is_open_twice = [&] {
        std::error_code gone;
        return std::ranges::count_if(std::filesystem::directory_iterator("/proc/self/fd"), [&](const auto& handle) {
                   return read_symlink(handle.path(), gone) == lock;
               }) == 2;
    };
    std::future<Result<platform::Handle>> next;
    {
        const auto removal = take_install_lock(folder.path());
        next = std::async(std::launch::async, [&] { return take_install_lock(folder.path()); });
        ASSERT_TRUE(test::soon(is_open_twice));
        std::filesystem::remove(lock);
    }
    const auto installer = next.get();
    EXPECT_TRUE(installer);
    EXPECT_FALSE(installation_complete(folder.path()));
}

TEST(Installation, IsLockedByOneAtATime) {
    test::ScratchDir folder;
    const auto refusal = [&] { return take_install_lock(folder.path()).error().text; };
    {
        const auto first = take_install_lock(folder.path());
        ASSERT_TRUE(first) << first.error().text;
        EXPECT_FALSE(installation_complete(folder.path()));
        EXPECT_THAT(refusal(), testing::StartsWith("установка уже выполняется или блокировка недоступна: "));
    }
    EXPECT_TRUE(take_install_lock(folder.path()));

    std::filesystem::permissions(folder / ".qz-install.lock", std::filesystem::perms(0666));
    EXPECT_EQ(refusal(), "ArtifactProvenance (None): посторонний SID имеет запись/удаление/смену ACL");
    std::filesystem::remove(folder / ".qz-install.lock");
    std::filesystem::create_symlink("/etc/passwd", folder / ".qz-install.lock");
    EXPECT_EQ(refusal(), "блокировка установки является reparse point");
}

}  // namespace
}  // namespace qz::lifecycle
