#include "platform/files.h"

#include <gtest/gtest.h>

#include "platform/access.h"
#include "platform/errors.h"
#include "support/scratch.h"

namespace qz::platform {
namespace {

namespace fs = std::filesystem;

TEST(Files, FollowNoLinkOnTheWay) {
    test::ScratchDir scratch;
    fs::create_directories(scratch / "real/deep");
    fs::create_directory_symlink(scratch / "real", scratch / "link");
    EXPECT_TRUE(hold_folder(scratch / "real/deep/"));
    EXPECT_EQ(hold_folder(scratch / "link/deep").error().code, redirected);
    EXPECT_EQ(make_folders(scratch / "link/new").error().code, redirected);
    EXPECT_EQ(hold_folder(scratch / "none").error().code, missing);
    EXPECT_FALSE(fs::exists(scratch / "real/new"));

    const auto held = hold_folder(scratch.path());
    EXPECT_EQ(open_file(*held, "link").error().code, redirected);
    EXPECT_EQ(info_of(*held, "link")->kind, FileKind::link);
    for (const auto* away : {"../x", "real/x", "..", ""})
        EXPECT_FALSE(create_file(*held, away, private_file())) << away;
}

TEST(Files, AHeldFolderStaysTheSameWhenItsPathIsTaken) {
    test::ScratchDir scratch;
    const auto held = make_folders(scratch / "state/inner");
    ASSERT_TRUE(held);
    fs::rename(scratch / "state", scratch / "moved");
    fs::create_directories(scratch / "state/inner");

    const auto file = create_file(*held, "draft", private_file());
    ASSERT_TRUE(write_file(*file, as_bytes("text")));
    ASSERT_TRUE(rename_in(*held, "draft", "file", false));
    EXPECT_EQ(test::read_text(scratch / "moved/inner/file"), "text");
    EXPECT_TRUE(fs::is_empty(scratch / "state/inner"));
    EXPECT_EQ(info_of(*file)->identity, info_of(*held, "file")->identity);

    ASSERT_TRUE(create_file(*held, "other", private_file()));
    EXPECT_EQ(rename_in(*held, "other", "file", false).error().code, exists);
    EXPECT_EQ(names_in(*held)->size(), 2u);
}

}  // namespace
}  // namespace qz::platform
