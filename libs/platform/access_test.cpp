#include "platform/access.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>

#include "support/scratch.h"

namespace qz::platform {
namespace {

const std::string owner = is_administrator() ? "BA" : own_sid();

struct Form {
    bool folder;
    const char* grants;
    mode_t mode;
};
const Form forms[] = {
    {false, "(A;;FA;;;SY)(A;;FA;;;BA)", 0600},
    {false, "(A;;FA;;;SY)(A;;FA;;;BA)(A;;0x1200a9;;;BU)", 0644},
    {true, "(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)", 0700},
    {true, "(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;FA;;;CO)(A;;0x1200af;;;BU)", 01777},
    {true, "(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;FA;;;CO)(A;OICI;0x1200a9;;;BU)", 0755},
    {true, "(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;FA;;;CO)(A;OICI;0x1301bf;;;BU)", 0777},
};

Handle make(const Handle& folder, const Form& form, const std::string& name) {
    const auto access = parse_access("O:" + owner + "D:P" + form.grants);
    EXPECT_TRUE(access);
    auto made = form.folder ? create_folder(folder, name, *access) : create_file(folder, name, *access);
    EXPECT_TRUE(made) << made.error().text;
    return std::move(*made);
}

TEST(Access, IsReadBackAsWrittenAlsoFromOwnerAndModeAlone) {
    test::ScratchDir scratch;
    const auto folder = hold_folder(scratch.path());
    for (int at = 0; const auto& form : forms) {
        SCOPED_TRACE(form.grants);
        const auto made = make(*folder, form, std::to_string(at++));
        struct stat found;
        fstat(made.get(), &found);
        EXPECT_EQ(found.st_mode & 07777, form.mode);
        EXPECT_EQ(flistxattr(made.get(), nullptr, 0), 0);
        EXPECT_EQ(to_text(*read_access(made)), "O:" + owner + "D:P" + form.grants);
    }
}

TEST(Access, KeepsWhatModesCannotSayOnlyWhileItAgreesWithThem) {
    test::ScratchDir scratch;
    const auto folder = hold_folder(scratch.path());
    const auto file = make(*folder, forms[0], "file");
    const auto unusual = "O:" + owner + "G:BAD:(A;;FA;;;CO)(A;ID;FA;;;SY)(A;ID;FA;;;BA)";
    ASSERT_TRUE(write_access(file, *parse_access(unusual)));
    EXPECT_EQ(to_text(*read_access(file)), unusual);

    fchmod(file.get(), 0666);
    const auto open = read_access(file);
    EXPECT_TRUE(std::ranges::any_of(open->grants,
                                    [](auto& grant) { return grant.who == all_users && grant.rights & write_data; }));
}

TEST(Access, OwnerOfAFileCannotPassItOffAsTheMachines) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root to make a file of somebody else's";
    test::ScratchDir scratch;
    const auto folder = hold_folder(scratch.path());
    const auto file = make(*folder, forms[0], "file");
    const std::string claim = "O:BAD:P(A;;FA;;;SY)";
    ASSERT_EQ(fchown(file.get(), 1234, 1234), 0);
    ASSERT_EQ(fsetxattr(file.get(), "user.q-zandrel.access", claim.data(), claim.size(), 0), 0);
    EXPECT_EQ(read_access(file)->owner, sid_of_user(1234));
}

TEST(Access, TextThatIsNoneIsRefused) {
    for (const auto* text : {"", "O:", "O:SY", "O:SYD:P(", "O:SYD:P(A;;FA;;;SY", "O:SYD:P(D;;FA;;;SY)",
                             "O:SYD:P(A;XX;FA;;;SY)", "O:SYD:P(A;;0x;;;SY)", "O:SYD:P(A;;FA;;;SYX)", "O:XXD:P"})
        EXPECT_FALSE(parse_access(text)) << text;
}

}  // namespace
}  // namespace qz::platform
