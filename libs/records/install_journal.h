// How far an installation has come. The installer writes the journal before it changes anything and after every step;
// whoever finds it unfinished undoes the work by it, and the service learns from it how it ended.
#pragma once
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/places.h"

namespace qz::records {

inline constexpr char install_journal_name[] = "install-transaction.v1.json";

struct InstallJournal {
    enum class Phase {
        Prepared,  // nothing is changed yet
        ServiceRetired,
        ServicePublished,
        WindowPublished,
        Registered,
        Running,
        Committed,  // this and the next are final
        RolledBack,
        Cancelled,
    };
    struct Origin {  // what was installed before
        std::optional<std::string> service_image, service_digest, service_version, window_image;
        bool operator==(const Origin&) const = default;
    };
    struct Paths {
        std::string service_destination;
        std::optional<std::string> service_staged, service_backup;
        std::string window_destination;
        std::optional<std::string> window_staged, window_backup;
        bool operator==(const Paths&) const = default;
    };
    struct Component {
        bool present;
        std::optional<std::string> version, digest;
        bool operator==(const Component&) const = default;
    };
    struct Facts {  // digests are SHA-256 in lower-case hexadecimal digits
        std::string service_version, service_digest, window_version;
        std::optional<std::string> window_role;  // "client" or "admin"
        std::optional<Component> opposite_window;
        bool operator==(const Facts&) const = default;
    };

    std::uint8_t version = 1;
    ByteArray<16> nonce{};      // the relaunch plan of the same installation has it too
    std::uint64_t created = 0;  // Unix seconds
    Phase phase = Phase::Prepared;
    Origin origin;
    Paths paths;
    std::optional<std::string> fault;
    std::optional<Facts> committed;  // of the last one that was committed, until this one is

    bool is_final() const { return phase >= Phase::Committed; }
    bool operator==(const InstallJournal&) const = default;
};

// Nothing when there is none. An installation whose last record was written but never put in place counts as committed.
Result<std::optional<InstallJournal>> read_install_journal(const platform::Path& state_dir);
Result<> write_install_journal(const platform::Path& state_dir, const InstallJournal& journal);
// After a removal: any version may be installed then.
Result<> delete_install_journal(const platform::Path& state_dir);

}  // namespace qz::records
