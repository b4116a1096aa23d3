// Where things lie on this PC. Everything machine-wide moves under QZ_PLATFORM_ROOT when it is set; otherwise it has
// the usual places, for root and, once the service is installed, for everybody. Before that, others have a folder of
// their own. All paths are absolute.
#pragma once
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

namespace qz::platform {

using Path = std::filesystem::path;

// An environment variable; nothing when it is unset or not UTF-8.
std::optional<std::string> variable(const char* name);

Path program_data();   // PROGRAMDATA, else the machine's folder for data of programs
Path local_data();     // LOCALAPPDATA, else this user's
Path config_folder();  // where this user's desktop finds its settings
Path program_files();  // where programs are installed
Path run_folder();     // sockets, locks and shared-memory names; gone after a restart
Path run_folder_of(std::uint32_t user);
Path shared_run_folder();  // the run folder of programs with all rights, where everyone finds them
Path records();            // stand-ins for what other systems keep in a registry and a service manager

// What other programs of this PC read lies below it, in its usual places ("etc", "usr").
Path system_root();

// The service's state folder: QZ_CLIENT_DIR, else "Q-Zandrel" among the program data.
Path default_state_dir();

// The running program's own file, as it was called when it started; empty when it cannot be had.
Path own_image();

// The file name of the program `stem` on this platform.
std::string program_file_name(std::string_view stem);

}  // namespace qz::platform
