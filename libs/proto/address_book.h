// The address book that the control server keeps for a device or an organisation, in the forms it has had.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace qz::proto {

struct AddressRow {
    std::string public_id;  // the device's number
    std::string label;

    bool operator==(const AddressRow&) const = default;
};
struct AddressRow2 {
    std::string public_id;
    std::string label;
    std::string note;
};
struct AddressRow3 {
    std::string public_id;
    std::string label;
    std::string note;
    std::optional<std::int64_t> added_at_unix_secs;
};
struct AddressRow4 {
    std::string public_id;
    std::string label;
    std::string note;
    std::optional<std::int64_t> added_at_unix_secs;
    std::string group_id;
};
struct BookGroup {
    std::string id;
    std::string name;
};
struct PresenceRow {
    std::string public_id;
    bool online;
};

}  // namespace qz::proto
