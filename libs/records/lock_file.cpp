#include "records/lock_file.h"

#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::records {

Result<platform::Handle> open_lock_file(const platform::Path& file) {
    const auto folder = setup::acl::lock_chain(file.parent_path());
    if (!folder) return fail(folder.error());
    auto lock = platform::create_file(*folder, file.filename(), platform::private_file());
    if (!lock && lock.error().code == platform::exists) lock = platform::open_file(*folder, file.filename());
    if (lock)
        if (auto trusted = setup::acl::retain_policy(file, {}); !trusted) return fail(trusted.error());
    return lock;
}

}  // namespace qz::records
