#include "platform/access.h"

#include <errno.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>

#include "platform/errors.h"

namespace qz::platform {
namespace {

constexpr char attribute[] = "user.q-zandrel.access";
constexpr std::string_view user_prefix = "S-1-22-1-";

struct Short {
    std::string_view text, value;
};
constexpr std::array accounts{Short{"SY", local_system}, Short{"BA", administrators}, Short{"BU", all_users},
                              Short{"CO", creator_owner}};

struct Number {
    std::string_view text;
    std::uint32_t value;
};
constexpr std::array flag_names{Number{"OI", Grant::to_files}, Number{"CI", Grant::to_folders},
                                Number{"IO", Grant::below_only}, Number{"ID", Grant::inherited}};
constexpr std::array right_names{Number{"FA", everything}, Number{"FR", read_only}, Number{"GA", everything_generic}};

bool parse_number(std::string_view text, int base, std::uint32_t& value) {
    const auto* end = text.data() + text.size();
    return std::from_chars(text.data(), end, value, base) == std::from_chars_result{end, {}};
}

// Takes the account at the front of `text`.
Sid take_account(std::string_view& text) {
    for (const auto& account : accounts)
        if (text.starts_with(account.text)) {
            text.remove_prefix(account.text.size());
            return Sid(account.value);
        }
    if (!text.starts_with("S-1-")) return {};
    const auto size = std::min(text.find_first_not_of("0123456789-", 1), text.size());
    Sid sid(text.substr(0, size));
    text.remove_prefix(size);
    return sid;
}

std::string_view account_text(std::string_view sid) {
    for (const auto& account : accounts)
        if (sid == account.value) return account.text;
    return sid;
}

// "flags;rights;;;account", as it stands behind "(A;".
bool parse_grant(std::string_view text, Grant& grant) {
    for (; !text.starts_with(';'); text.remove_prefix(2)) {
        const auto flag = std::ranges::find(flag_names, text.substr(0, 2), &Number::text);
        if (flag == flag_names.end()) return false;
        grant.flags |= flag->value;
    }
    text.remove_prefix(1);
    const auto rights = text.substr(0, text.find(";;;"));
    if (rights.size() == text.size()) return false;
    if (const auto named = std::ranges::find(right_names, rights, &Number::text); named != right_names.end()) {
        grant.rights = named->value;
    } else if (!rights.starts_with("0x") || !parse_number(rights.substr(2), 16, grant.rights)) {
        return false;
    }
    text.remove_prefix(rights.size() + 3);
    grant.who = take_account(text);
    return !grant.who.empty() && text.empty();
}

// On this system the system account and the administrators are one user: root, or whoever runs the service.
uid_t machine_user() { return is_local_system() ? geteuid() : 0; }

Sid owner_sid(uid_t user) { return user == geteuid() ? own_sid() : sid_of_user(user); }

Result<uid_t> user_of(std::string_view owner) {
    if (owner == local_system || owner == administrators) return machine_user();
    uid_t user = 0;
    if (!owner.starts_with(user_prefix) || !parse_number(owner.substr(user_prefix.size()), 10, user))
        return os_failure(owner, EINVAL);
    return user;
}

// Read, write and execute bits, and whether others may delete what they don't own.
Grant grant_from(unsigned bits, bool is_folder, bool sticky, Sid who) {
    std::uint32_t rights = 0;
    if (bits & 4) rights |= is_folder ? read_only : read_and_execute;
    if (bits & 1) rights |= execute_only;
    if (bits & 2)
        rights |= is_folder && sticky ? write_data | append_data : is_folder ? write_only | delete_self : write_only;
    const bool to_all_below = is_folder && !(bits & 2 && sticky);
    return {
        .flags = std::uint8_t(to_all_below ? Grant::to_files | Grant::to_folders : 0), .rights = rights, .who = who};
}

Access from_mode(const struct stat& found) {
    const bool is_folder = S_ISDIR(found.st_mode), sticky = found.st_mode & S_ISVTX;
    const unsigned group = found.st_mode >> 3 & 7, others = found.st_mode & 7;
    const std::uint8_t below = is_folder ? Grant::to_files | Grant::to_folders : 0;

    Access access{.owner = owner_sid(found.st_uid), .group = {}, .is_protected = true, .grants = {}};
    auto& grants = access.grants;
    grants.push_back({below, everything, Sid(local_system)});
    grants.push_back({below, everything, Sid(administrators)});
    if (is_folder && others)
        grants.push_back({std::uint8_t(below | Grant::below_only), everything, Sid(creator_owner)});
    if (others) grants.push_back(grant_from(others, is_folder, sticky, Sid(all_users)));
    if (group && group != others)
        grants.push_back(grant_from(group, is_folder, sticky, fmt::format("S-1-22-2-{}", found.st_gid)));
    return access;
}

mode_t mode_for(const Access& access, mode_t now) {
    std::uint32_t users = 0;
    for (const auto& grant : access.grants)
        if (grant.who == all_users && !(grant.flags & Grant::below_only)) users |= grant.rights;
    const bool is_folder = S_ISDIR(now), runs = is_folder ? users & traverse : now & S_IXUSR;
    const bool reads = users & read_data, writes = users & (write_data | append_data);
    const mode_t others = (reads ? 4 : 0) | (writes ? 2 : 0) | (runs && (is_folder || reads) ? 1 : 0);
    const bool sticky = is_folder && writes && !(users & (delete_child | delete_self));
    return (is_folder || runs ? 0700 : 0600) | others << 3 | others | (sticky ? S_ISVTX : 0);
}

}  // namespace

Access private_file() {
    return {.owner = own_sid(),
            .is_protected = true,
            .grants = {{0, everything, Sid(local_system)}, {0, everything, Sid(administrators)}}};
}

Result<Access> parse_access(std::string_view text) {
    const auto bad = fail(std::string("not an access text: ").append(text));
    Access access;
    if (!text.starts_with("O:")) return bad;
    text.remove_prefix(2);
    access.owner = take_account(text);
    if (text.starts_with("G:")) {
        text.remove_prefix(2);
        access.group = take_account(text);
    }
    if (access.owner.empty() || !text.starts_with("D:")) return bad;
    text.remove_prefix(2);
    access.is_protected = text.starts_with('P');
    if (access.is_protected) text.remove_prefix(1);
    while (!text.empty()) {
        const auto end = text.find(')');
        if (!text.starts_with("(A;") || end == text.npos) return bad;
        if (!parse_grant(text.substr(3, end - 3), access.grants.emplace_back())) return bad;
        text.remove_prefix(end + 1);
    }
    return access;
}

std::string to_text(const Access& access) {
    auto text = fmt::format("O:{}", account_text(access.owner));
    if (!access.group.empty()) text += fmt::format("G:{}", account_text(access.group));
    text += access.is_protected ? "D:P" : "D:";
    for (const auto& grant : access.grants) {
        text += "(A;";
        for (const auto& flag : flag_names)
            if (grant.flags & flag.value) text += flag.text;
        const auto named = std::ranges::find(right_names, grant.rights, &Number::value);
        text += named != right_names.end() ? fmt::format(";{}", named->text) : fmt::format(";{:#x}", grant.rights);
        text += fmt::format(";;;{})", account_text(grant.who));
    }
    return text;
}

Result<Access> read_access(const Handle& handle) {
    struct stat found;
    if (fstat(handle.get(), &found) < 0) return os_failure();
    char text[4096];
    if (const auto size = fgetxattr(handle.get(), attribute, text, sizeof text); size > 0) {
        auto stored = parse_access({text, std::size_t(size)});
        if (stored && user_of(stored->owner) == found.st_uid &&
            mode_for(*stored, found.st_mode) == (found.st_mode & 07777))
            return stored;
    }
    return from_mode(found);
}

Result<> write_access(const Handle& handle, const Access& access) {
    const auto owner = user_of(access.owner);
    if (!owner) return fail(owner.error());
    struct stat found;
    if (fstat(handle.get(), &found) < 0) return os_failure();
    const auto mode = mode_for(access, found.st_mode);
    // On a disk that takes no more writes what is there has to do.
    if (mode == (found.st_mode & 07777) && read_access(handle) == access) return {};
    if (found.st_uid != *owner && fchown(handle.get(), *owner, gid_t(-1)) < 0) return os_failure();
    if (fchmod(handle.get(), mode) < 0) return os_failure();

    // The text is only kept where owner and mode don't say it all.
    if (fstat(handle.get(), &found) < 0) return os_failure();
    const auto text = to_text(access);
    if (from_mode(found) == access)
        fremovexattr(handle.get(), attribute);
    else if (fsetxattr(handle.get(), attribute, text.data(), text.size(), 0) < 0 && errno != ENOTSUP)
        return os_failure();
    return {};
}

}  // namespace qz::platform
