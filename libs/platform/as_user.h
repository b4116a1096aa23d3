// The users of this PC, and acting as one of them: whatever a user's program or clipboard names is opened with
// that user's rights, never with the service's.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "base/result.h"
#include "platform/places.h"

namespace qz::platform {

// By the system's own numbers.
struct User {
    std::uint32_t id = 0, group = 0;
    std::vector<std::uint32_t> groups;
    std::string name;
    Path home, shell;
};
Result<User> find_user(std::uint32_t id);
std::optional<User> only_person();  // where no other one has an account here

// The file rights of a user, held by the thread that made this, until it goes. Use as_user.
class UserRights {
public:
    explicit UserRights(const User& user);
    UserRights(const UserRights&) = delete;
    ~UserRights();  // ends the program when the thread can't get its own rights back
    const Result<>& taken() const { return taken_; }

private:
    Result<> taken_;
    bool switched_ = false;
    std::uint32_t user_before_ = 0, group_before_ = 0;
    std::vector<std::uint32_t> groups_before_;
};

// Runs `work`, which returns a Result, with the file rights of `user`; fails without running it when they can't be had.
// Only this thread changes, so `work` starts no thread or program, and no task waits in it.
template <class F>
std::invoke_result_t<F&> as_user(const User& user, F work) {
    const UserRights rights(user);
    if (!rights.taken()) return fail(rights.taken().error());
    return work();
}

}  // namespace qz::platform
