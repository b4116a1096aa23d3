#include "state/org_creds.h"

#include <gtest/gtest.h>

#include "platform/sealing.h"
#include "support/scratch.h"

namespace qz::org_creds {
namespace {

class OrgCreds : public testing::Test {
protected:
    test::ScratchDir state;
    test::ScratchVariable user{"LOCALAPPDATA", state / "user"}, logs{"QZ_CLIENT_DIR", state / "logs"};

    void save(std::string login, std::string password) { org_creds::save(state.path(), {login, SecretText(password)}); }
    std::string loaded() {
        const auto found = load(state.path());
        return found ? found->login + "/" + found->password.reveal() : "";
    }
};

TEST_F(OrgCreds, ComeBackUntilTheyAreCleared) {
    EXPECT_EQ(loaded(), "");
    save("иван@пример", "пароль");
    EXPECT_EQ(loaded(), "иван@пример/пароль");
    EXPECT_EQ(test::read_text(state / "org-creds.bin").find("пароль"), std::string::npos);

    const std::string login(65535, 'l'), password(8192, 'p');
    save(login, password);
    EXPECT_EQ(loaded(), login + "/" + password);
    save(login + "l", "x");
    save("x", password + "p");
    EXPECT_EQ(loaded(), login + "/" + password);

    ASSERT_TRUE(clear(state.path()));
    EXPECT_TRUE(std::filesystem::is_empty(state / "org-creds.bin"));
    EXPECT_EQ(loaded(), "");
}

TEST_F(OrgCreds, DamagedRecordsAreNone) {
    for (const auto& record : {std::string("\0\0login", 7), std::string("\5\0login", 7), std::string("\6\0login", 7),
                               std::string("\1\0l\xff", 4), std::string("\1", 1)}) {
        const auto sealed = platform::seal(as_bytes(record), platform::SealedFor::user);
        test::write_text(state / "org-creds.bin", "QZC1" + std::string(as_text(*sealed)));
        EXPECT_EQ(loaded(), "");
    }
    test::write_text(state / "org-creds.bin", "QZC1");
    EXPECT_EQ(loaded(), "");
}

}  // namespace
}  // namespace qz::org_creds
