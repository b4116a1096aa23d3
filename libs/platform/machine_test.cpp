#include "platform/machine.h"

#include <gmock/gmock.h>

#include "platform/places.h"
#include "support/scratch.h"

using namespace testing;
namespace qz::platform {
namespace {

TEST(Machine, Facts_are_there_and_make_sense) {
    const auto memory = platform::memory().value();
    EXPECT_GT(memory.available, 0u);
    EXPECT_GT(memory.total, memory.available);
    const auto times = processor_times().value();
    EXPECT_GE(times.total, times.idle);
    EXPECT_GT(times.idle, 0u);
    EXPECT_THAT(adapters().value(), Contains(Field(&Adapter::addresses, Contains("127.0.0.1"))));
    EXPECT_THAT(fixed_disks(), Contains(AllOf(Field(&Disk::name, "/"), Field(&Disk::total, Gt(0)))));
    EXPECT_FALSE(computer_name().empty());
    test::ScratchVariable named("COMPUTERNAME", "Бухгалтерия");
    EXPECT_EQ(computer_name(), "Бухгалтерия");
}

TEST(Places, Are_never_below_the_current_folder) {
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", std::nullopt), data("PROGRAMDATA", "data"),
        local("LOCALAPPDATA", "local"), home("HOME", "home"), state("QZ_CLIENT_DIR", std::nullopt);
    for (const auto& place : {program_data(), local_data(), program_files(), run_folder(), records()})
        EXPECT_TRUE(place.is_absolute()) << place;
    const test::ScratchVariable named("QZ_CLIENT_DIR", "state");
    EXPECT_EQ(default_state_dir(), std::filesystem::current_path() / "state") << "as whoever named it meant it";
}

}  // namespace
}  // namespace qz::platform
