// Who may do what with a file or folder: a value, its text form, and how it is put on a file. The owner may do
// everything, also without a grant.
//
// The text form, for example "O:SYD:P(A;OICI;FA;;;SY)(A;;0x1200a9;;;BU)", names the owner, then each grant with its
// flags, rights and account.
#pragma once
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/files.h"
#include "platform/identity.h"

namespace qz::platform {

// Rights that rules name; a set of them is a mask.
enum Right : std::uint32_t {
    read_data = 0x1,    // of a folder: list it
    write_data = 0x2,   // of a folder: create files in it
    append_data = 0x4,  // of a folder: create folders in it
    traverse = 0x20,    // of a file: run it
    delete_child = 0x40,
    delete_self = 0x10000,
    read_only = 0x120089,
    write_only = 0x120116,
    execute_only = 0x1200a0,
    read_and_execute = read_only | execute_only,
    everything = 0x1f01ff,
    everything_generic = 0x10000000,  // the same, written for whatever kind of thing takes the grant over
};

struct Grant {
    enum Flag : std::uint8_t { to_files = 1, to_folders = 2, below_only = 8, inherited = 16 };

    std::uint8_t flags = 0;
    std::uint32_t rights = 0;
    Sid who;

    auto operator<=>(const Grant&) const = default;
};

struct Access {
    Sid owner;
    Sid group;                  // empty: not named
    bool is_protected = false;  // takes no grants over from the folder above
    std::vector<Grant> grants;

    bool operator==(const Access&) const = default;
};

Access private_file();  // for this process's account and the machine only

Result<Access> parse_access(std::string_view text);
std::string to_text(const Access& access);

// What holds for an open file or folder now. The real owner and mode decide; a stored text that says more than they
// allow is not believed.
Result<Access> read_access(const Handle& handle);
Result<> write_access(const Handle& handle, const Access& access);

}  // namespace qz::platform
