#include "platform/as_user.h"

#include <errno.h>
#include <grp.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <set>

#include "platform/errors.h"
#include "platform/identity.h"

namespace qz::platform {
namespace {

// The C library's own setgroups changes all threads.
bool set_thread_groups(const std::vector<gid_t>& groups) {
    return syscall(SYS_setgroups, groups.size(), groups.data()) == 0;
}

// Neither call tells whether it did anything.
bool set_thread_ids(uid_t user, gid_t group) {
    setfsgid(group);
    setfsuid(user);
    return setfsgid(gid_t(-1)) == int(group) && setfsuid(uid_t(-1)) == int(user);
}

}  // namespace

Result<User> find_user(std::uint32_t id) {
    std::vector<char> room(16384);
    passwd entry, *found = nullptr;
    const int error = getpwuid_r(id, &entry, room.data(), room.size(), &found);
    if (!found) return os_failure("user " + std::to_string(id), error ? error : ENOENT);

    User user{.id = entry.pw_uid,
              .group = entry.pw_gid,
              .name = entry.pw_name,
              .home = entry.pw_dir,
              .shell = entry.pw_shell};
    int count = 64;
    user.groups.resize(count);
    while (getgrouplist(entry.pw_name, entry.pw_gid, user.groups.data(), &count) < 0) user.groups.resize(count);
    user.groups.resize(count);
    return user;
}

std::optional<User> only_person() {
    std::vector<char> room(16384);
    passwd entry, *found = nullptr;
    std::set<std::uint32_t> people;
    setpwent();
    while (getpwent_r(&entry, room.data(), room.size(), &found) == 0) {
        const auto shell = Path(entry.pw_shell).filename();
        if (!is_system_account(entry.pw_uid) && shell != "nologin" && shell != "false") people.insert(entry.pw_uid);
    }
    endpwent();
    const auto person = people.size() == 1 ? find_user(*people.begin()) : fail("");
    return person ? std::optional(*person) : std::nullopt;
}

UserRights::UserRights(const User& user) {
    user_before_ = setfsuid(uid_t(-1));
    group_before_ = setfsgid(gid_t(-1));
    if (user_before_ == user.id) return;  // whoever runs as a user has that user's rights already

    groups_before_.resize(getgroups(0, nullptr));
    if (getgroups(groups_before_.size(), groups_before_.data()) < 0 || !set_thread_groups(user.groups)) {
        taken_ = os_failure("rights of " + user.name);
        return;
    }
    switched_ = true;
    if (!set_thread_ids(user.id, user.group)) taken_ = os_failure("rights of " + user.name, EPERM);
}

UserRights::~UserRights() {
    if (!switched_) return;
    const bool back = set_thread_ids(user_before_, group_before_) && set_thread_groups(groups_before_);
    if (!back) std::abort();
}

}  // namespace qz::platform
