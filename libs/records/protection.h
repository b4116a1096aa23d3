// The access rules of the state folder and of what lies in it, and putting them on.
#pragma once
#include "base/result.h"
#include "platform/access.h"
#include "platform/files.h"

namespace qz::setup::acl {

using platform::Access;
using platform::Handle;
using platform::Path;

// What all users of this PC may do; the service and the administrators may do everything.
enum class FolderUse {
    closed,    // nothing: downloaded updates
    state,     // list it, and read what isn't protected by itself
    readable,  // read all of it: logs, session records
    shared,    // list it, and do what they like with files of their own: received ones
};
Access folder_access(FolderUse use);
Access file_access(bool users_read);

// Opens the folder; it and its parents are created where they are missing.
Result<Handle> ensure_dir(const Path& folder);
// Puts exactly these rules on a file or folder, and makes sure that they hold.
Result<> secure(const Path& path, const Access& access);
Result<> file(const Path& path, bool users_read);  // plain files only

}  // namespace qz::setup::acl
