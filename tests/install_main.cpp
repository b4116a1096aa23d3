// qz-installer: installs the programs of a folder, whatever they are, where the client installs those that it carries.
// What it installs as the window is itself: without a folder it just stays open.
#include <unistd.h>

#include <cstdio>
#include <deque>

#include "base/product.h"
#include "lifecycle/install/installation.h"
#include "lifecycle/install/installer.h"
#include "platform/program_version.h"

using namespace qz;

int main(int count, char** words) {
    if (platform::tells_version(count, words)) return 0;
    if (count == 1) return pause();
    if (words[1] == std::string_view("--install-service"))
        return install::run_installer({words + 1, words + count}, {},
                                      [](std::string_view text) { return std::string(text); });
    std::deque<Bytes> contents;
    install::Carried carried;
    for (const auto& program : {product::clipboard_keeper, product::service_manager, product::service})
        carried.programs.push_back(
            {program.name(),
             contents.emplace_back(
                 platform::read_plain_file(platform::Path(words[1]) / program.name(), 128 << 20).value())});
    const auto pc = install::services_of_this_pc();
    const auto installed = install::install(*pc, {.carried = carried, .window = {}, .initiator = {}});
    if (!installed) std::puts(installed.error().text.c_str());
    return installed ? 0 : 1;
}
