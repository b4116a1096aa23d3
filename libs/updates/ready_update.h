// A release that was fetched and waits to be installed, over restarts too. Its file lies in the staging folder.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "platform/files.h"
#include "proto/releases.h"

namespace qz::updates {

struct ReadyUpdate {
    proto::UpdateManifest manifest;
    std::string path;
};

// "client" or "admin", as in the names of files.
std::string_view component_name(std::uint8_t component);
std::string package_name(std::uint8_t component, std::string_view version);

// Whether `package` is the file that the servers offer, and signed with the release key. `copy` gets all of it on the
// way: what it got is proven then.
Result<> prove(const platform::Handle& package, const proto::UpdateManifest& manifest,
               const std::function<Result<>(ByteView)>& copy = {});

// The failure as people read it.
std::unexpected<Error> unproven(std::string_view why);

// What can't be kept is logged, and fetched again after a restart. All of these wait for the disk.
void keep(const platform::Path& state_dir, const ReadyUpdate& update);
void forget(const platform::Path& state_dir, const ReadyUpdate& update);  // deletes its package, too
// Only with its package, proven anew.
std::optional<ReadyUpdate> restore(const platform::Path& state_dir, std::uint8_t component);

}  // namespace qz::updates
