// A PC with a protected state folder, and the update servers that it asks.
#pragma once
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "platform/identity.h"
#include "proto/compact.h"
#include "proto/sha256.h"
#include "servers/control_node.h"
#include "state/state_folder.h"
#include "support/run.h"
#include "support/scratch.h"
#include "support/sign.h"
#include "updates/cluster.h"
#include "updates/ready_update.h"

namespace qz::test {

// Every test gets its own folder tree, a loop and two server nodes that share one exchange. Tests
// publish through release() and run client tasks through run().
class UpdatesTest : public testing::Test {
protected:
    UpdatesTest() {
        // Set before the state folder is prepared, and taken back by the destructor, so that it
        // doesn't reach into the next test.
        platform::pretend_local_system(true);
        std::filesystem::create_directories(state.parent_path());
        EXPECT_TRUE(host_steps::prepare_state_dir(state, true));
        exchange.updates.folder = dir / "releases";
    }
    ~UpdatesTest() { platform::pretend_local_system(false); }

    // Offers `file` as a release of a program.
    proto::UpdateManifest release(std::string version, std::string_view file, std::uint8_t component = 1) const {
        // The issue time is fixed, so the same version and file give an equal manifest each time.
        // The checksum covers the file as given, including any signature at its end.
        proto::UpdateManifest manifest{component, std::move(version), file.size(), proto::sha256(as_bytes(file)), 1};
        const auto name = exchange.updates.folder / updates::component_name(component);
        // The name holds no version, so a new release replaces the last one of that component, for
        // both nodes at once.
        write_text(name.native() + ".release", file);
        write_text(name.native() + ".manifest", as_text(sign(manifest)));
        return manifest;
    }
    // As PCs install it.
    static std::string released(std::string program) {
        // The key for programs is another than the servers' key that signs manifests and lists.
        const auto signature = release_signer().sign(as_bytes(program));
        return program.append(as_text(signature));
    }
    static Bytes sign(const proto::UpdateManifest& manifest) {
        return server_signer().pack(proto::pack(manifest), proto::update_manifest_label);
    }
    static Bytes sign(const proto::UpdateDirectory& list) {
        return server_signer().pack(proto::pack(list), proto::update_directory_label);
    }

    template <class T>
    T run(Task<T> task) {
        return drive(loop, std::move(task), true);
    }

    // The order of these members matters: the variables and the state path are made from dir, the
    // nodes need the loop and the exchange, and the origin asks the control node for its port.
    ScratchDir dir;
    ScratchVariable machine{"QZ_PLATFORM_ROOT", dir.path()}, logs{"QZ_CLIENT_DIR", dir / "logs"};
    std::filesystem::path state = dir / "data/Q-Zandrel";
    Loop loop;
    Pool pool;
    servers::Exchange exchange{loop};
    servers::ControlNode control{loop, exchange}, mirror{loop, exchange};
    updates::Origin origin{.pool = pool,
                           .state_dir = state,
                           .control = fmt::format("127.0.0.1:{}", control.address().port()),
                           .server_name = "localhost",
                           .trust = ServerMaterial{trust_file("control.cert.der"), server_signer().public_key()}};
};

}  // namespace qz::test
