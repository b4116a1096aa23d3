#include "platform/program_version.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "support/scratch.h"

namespace qz::platform {
namespace {

TEST(ProgramVersion, IsReadFromTheFileAlone) {
    test::ScratchDir dir;
    const auto program = test::read_text(own_image());
    const std::string note(
        "\x0c\0\0\0\x07\0\0\0\x01\0\0\0Q-Zandrel\0\0\0"
        "0.72a24\0",
        32);
    const auto at = program.find(note);
    ASSERT_NE(at, program.npos);
    EXPECT_EQ(program_version(own_image()), "0.72a24");

    // Bytes that merely look like a note may lie anywhere in a program that carries others.
    auto other = program;
    other.replace(at + 24, 7, "0.73b10");
    test::write_text(dir / "other", note + other);
    EXPECT_EQ(program_version(dir / "other"), std::nullopt);
    test::write_text(dir / "other", other + note);
    EXPECT_EQ(program_version(dir / "other"), "0.73b10");

    for (const std::size_t size : {0, 10, 64, 100, 500}) {
        test::write_text(dir / "cut", program.substr(0, size));
        EXPECT_EQ(program_version(dir / "cut"), std::nullopt) << size;
    }
    EXPECT_EQ(program_version("/bin/true"), std::nullopt);
    EXPECT_EQ(program_version(dir / "none"), std::nullopt);
}

}  // namespace
}  // namespace qz::platform
