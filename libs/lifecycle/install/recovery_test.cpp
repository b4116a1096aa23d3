// The way back with real files, on a PC whose services exist only here.
#include "lifecycle/install/recovery.h"

#include <gmock/gmock.h>

#include "lifecycle/install/fake_services.h"
#include "lifecycle/install/programs.h"
#include "proto/sha256.h"
#include "records/trusted_files.h"
#include "support/scratch.h"

using namespace testing;
namespace qz::install {
namespace {

using Phase = records::InstallJournal::Phase;

// An installer was killed when the new service didn't come up.
struct Recovery : Test {
    const test::ScratchDir dir;
    // Members are initialised in the order of their declaration, so the variable is set before
    // `killed` asks for setup::install_dir().
    const test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()};
    FakeServices pc;
    Transaction killed{.install_dir = setup::install_dir(), .state_dir = dir / "state"};

    Recovery() {
        auto& journal = killed.journal;
        journal.nonce = {1};
        journal.phase = Phase::Registered;
        journal.paths.service_backup = killed.install_dir / backup_name(journal, "q-service");
        journal.paths.window_backup = killed.install_dir / backup_name(journal, "q-zandrel-client");
        journal.origin.service_image = killed.install_dir / "q-service";
        journal.origin.window_image = killed.install_dir / "q-zandrel-client";
        // This is the digest of the text that the loop below puts into the copy of q-service, so
        // the copy matches what the journal says was there before.
        journal.origin.service_digest = to_hex(proto::sha256(as_bytes("old q-service")));
        // Each program lies there twice, as "new ..." under its own name and as "old ..." under
        // its copy's name. So the text of an installed file tells which of the two won.
        for (const std::string program : {"q-service", "q-service-manager", "q-clipboard-keeper", "q-zandrel-client"}) {
            test::write_text(killed.install_dir / program, "new " + program);
            test::write_text(killed.install_dir / backup_name(journal, program), "old " + program);
        }
        create_directories(killed.state_dir);
        // Only now, since the folder comes into being with the first file written into it.
        killed.install_folder = platform::hold_folder(killed.install_dir).value();
        // Registered, but without a process: it is up to undo_killed to start it.
        pc.services["QService"].config.command = '"' + (killed.install_dir / "q-service").native() + '"';
    }
    std::string installed(const char* program) { return test::read_text(killed.install_dir / program); }
};

TEST_F(Recovery, TheOldServiceRunsOnWhereNobodyCanNoteThatItIsBack) {
    // This folder doesn't exist, so the journal can't be written. The call has to fail for that,
    // but only after the old program is back and running.
    killed.state_dir = dir / "a disk that has gone";
    EXPECT_FALSE(undo_killed(pc, killed));
    EXPECT_EQ(installed("q-service"), "old q-service");
    const auto process = pc.status("QService")->process;
    ASSERT_TRUE(process);
    EXPECT_FALSE(undo_killed(pc, killed)) << "as the service manager tries again and again";
    // The same process number as before: another try must not restart a service that already
    // works.
    EXPECT_EQ(pc.status("QService")->process, process);
}

TEST_F(Recovery, ARepairThatHasProvenItselfIsFinished) {
    killed.journal.phase = Phase::Running;
    // Now the digest is that of the installed file: old and new service are the same program,
    // which makes it a repair. It works, so the journal ends as Committed and the window's program
    // stays new, although its old copy is still there.
    killed.journal.origin.service_digest = to_hex(proto::sha256(as_bytes("new q-service")));
    EXPECT_TRUE(undo_killed(pc, killed));
    EXPECT_EQ(killed.journal.phase, Phase::Committed);
    EXPECT_EQ(installed("q-zandrel-client"), "new q-zandrel-client");
}

TEST_F(Recovery, WhatHadStartedOnceAndDoesNoMoreGoesBackToo) {
    killed.journal.phase = Phase::Running;
    // The service comes up only from the old file, so the new one fails however far the journal
    // says it had got.
    pc.on_start = [&](auto& pc, auto& service) {
        if (installed("q-service") == "old q-service") pc.run(service);
    };
    EXPECT_FALSE(undo_killed(pc, killed));
    EXPECT_TRUE(undo_killed(pc, killed)) << "the service manager's next try";
    EXPECT_EQ(killed.journal.phase, Phase::RolledBack);
    EXPECT_EQ(installed("q-zandrel-client"), "old q-zandrel-client");
}

}  // namespace
}  // namespace qz::install
