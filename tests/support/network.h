// The networks of two PCs with one cable between them. What a program opens there reaches the other PC and nothing
// else.
#pragma once
#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <optional>
#include <string>

#include "platform/processes.h"

namespace qz::test {

class Network {
public:
    // A new one, without any cable. Look at `exists` first: some systems allow none.
    Network() {
        const auto home = current();
        if (unshare(CLONE_NEWNET)) return;
        own_ = current();
        setns(home.get(), CLONE_NEWNET);
    }
    bool exists() const { return bool(own_); }

    // What `work` opens belongs to this network, as does all that the threads do that it starts.
    auto run(auto work) const {
        struct Back {
            platform::Handle home = current();
            ~Back() { setns(home.get(), CLONE_NEWNET); }
        } const back;
        if (setns(own_.get(), CLONE_NEWNET)) std::abort();
        return work();
    }
    // A program that shall run there.
    void start_there(platform::Launch& launch) const {
        launch.arguments.insert(launch.arguments.begin(), {"--net=" + file(), launch.program});
        launch.program = "/usr/bin/nsenter";
    }
    // Names it to other programs while the test runs.
    std::string file() const { return "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(own_.get()); }

private:
    static platform::Handle current() {
        return platform::Handle(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
    }
    platform::Handle own_;
};

// 10.77.0.1 and 10.77.0.2; nothing where the system allows no networks of one's own.
inline std::optional<std::array<Network, 2>> cabled_networks() {
    std::array<Network, 2> pcs;
    if (!pcs[0].exists() || !pcs[1].exists()) return std::nullopt;
    const auto run = [&](int pc, const std::string& line) {
        return pcs[pc].run([&] { return std::system(line.c_str()) == 0; });
    };
    bool done = run(0, "ip link add cable type veth peer name cable netns " + pcs[1].file());
    for (int i : {0, 1})
        done = done && run(i, "ip link set lo up && ip link set cable up && ip addr add 10.77.0." +
                                  std::to_string(i + 1) + "/24 broadcast + dev cable");
    if (!done) return std::nullopt;
    return std::move(pcs);
}

}  // namespace qz::test
