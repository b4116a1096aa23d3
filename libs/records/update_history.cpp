#include "records/update_history.h"

#include "records/trusted_files.h"

namespace qz::records {

Result<> set_update_history_aside(const platform::Path& state_dir) {
    for (const auto name : update_history_files)
        if (std::filesystem::exists(state_dir / name))
            if (auto moved = setup::acl::quarantine_untrusted(state_dir / name); !moved) return moved;
    return {};
}

}  // namespace qz::records
