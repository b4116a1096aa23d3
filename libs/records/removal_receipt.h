// What a removal of the product has deleted so far.
#pragma once
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/places.h"

namespace qz::records {

struct RemovalReceipt {
    enum class State { Removed, DeferredReboot };
    struct Entry {
        std::string name;  // the program's file name
        State state = State::Removed;
        bool operator==(const Entry&) const = default;
    };

    std::uint8_t version = 1;
    ByteArray<16> nonce{};  // of the removal that began it
    std::vector<Entry> entries;
    bool reboot_required = false;
    bool finished = false;

    bool operator==(const RemovalReceipt&) const = default;
};

// The one that an interrupted removal left, else a new one of `nonce`. A damaged one is moved aside: what lies in the
// install folder decides, not the receipt.
RemovalReceipt open_removal_receipt(const platform::Path& state_dir, const ByteArray<16>& nonce);
Result<> write_removal_receipt(const platform::Path& state_dir, const RemovalReceipt& receipt);

}  // namespace qz::records
