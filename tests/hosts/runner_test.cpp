// The host as the service runs it: from its first start on, with a control server that comes and goes.
#include "host/engine/runner.h"

#include <gmock/gmock.h>

#include "diag/log.h"
#include "diag/tasks.h"
#include "records/state_files.h"
#include "servers/control_node.h"
#include "support/ports.h"
#include "support/run.h"
#include "support/scratch.h"
#include "support/session.h"
#include "support/trust.h"

using namespace testing;
using namespace qz;

namespace {

struct Runner : Test {
    test::ScratchDir machine;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", machine.path()}, display{"DISPLAY", {}};
    const platform::Path state = machine / "state";
    Loop loop;
    test::ScratchVariable lan_port{"QZ_LAN_PORT", std::to_string(test::free_port())};
    Pool pool;
    servers::Exchange exchange{loop};
    servers::ControlNode node{loop, exchange};
    lifecycle::InstallationGate gate;
    std::optional<TaskGroup> host;

    Runner() {
        for (const auto* file : {"control.cert.der", "relay.cert.der", "server.ed25519.pub"})
            test::write_text(state / file, as_text(test::trust_file(file)));
        forward_log([this](std::string_view line) {
            const std::lock_guard hold(log_guard_);
            log_.emplace_back(line);
        });
    }
    ~Runner() {
        stop();
        forward_log({});
    }

    void start() {
        host::HostCfg cfg{.control = fmt::format("localhost:{}", node.address().port()),
                          .server_name = "localhost",
                          .server_cert = state / "control.cert.der",
                          .server_sign = state / "server.ed25519.pub",
                          .state_dir = state,
                          .computer_name = "ПК"};
        host.emplace(loop).spawn("host", host::run_host(loop, pool, std::move(cfg), gate));
    }
    void stop() {
        if (host) test::drive(loop, host->end());
        host.reset();
    }
    // What the server knows of this PC; null before it has a number.
    servers::Device* device() { return exchange.devices.find(test::read_text(state / "public_id.txt")); }
    // The lines of the log that begin so.
    std::vector<std::string> log(std::string_view start) {
        const std::lock_guard hold(log_guard_);
        std::vector<std::string> found;
        std::ranges::copy_if(log_, std::back_inserter(found),
                             [&](const auto& line) { return line.starts_with(start); });
        return found;
    }
    bool comes(auto done, Clock::duration limit) { return test::live_until(loop, done, limit); }

private:
    std::mutex log_guard_;
    std::vector<std::string> log_;
};

TEST_F(Runner, APcKeepsItsNumberAndItsServer) {
    secure_state::write(state / "access.hash", "hash").value();
    start();
    ASSERT_TRUE(test::run_until(loop, [&] { return device() && log("на связи").size() == 1; }));
    const auto number = device()->number;
    EXPECT_TRUE(test::run_until(loop, [&] { return device()->password_set; })) << "it may be called at once";
    EXPECT_TRUE(comes([&] { return device()->facts.has_value(); }, 20s));

    node.set_silent(true);
    EXPECT_TRUE(comes([&] { return !log("связь с сервером потеряна: сервер не отвечает").empty(); }, 60s));
    EXPECT_THAT(log("heartbeat без ответа"), SizeIs(2)) << "the third one is one too many";
    EXPECT_TRUE(test::run_until(loop, [&] { return !device()->pushes; }));
    node.set_silent(false);
    EXPECT_TRUE(comes([&] { return device()->pushes.has_value(); }, 60s));

    stop();
    ASSERT_TRUE(test::run_until(loop, [&] { return !device()->pushes; }));
    start();
    ASSERT_TRUE(test::run_until(loop, [&] { return device()->pushes.has_value(); }));
    EXPECT_EQ(device()->number, number);
}

// No server would tell him.
TEST_F(Runner, WhoCameOverTheLocalNetworkHearsWhenItStops) {
    secure_state::write(state / "access.hash", "hash").value();
    start();
    ASSERT_TRUE(test::run_until(loop, [&] { return !log("локальная сеть: слушаю").empty(); }));
    test::Workplace specialist{loop, pool, "222222222"};
    const auto& visits = specialist.host.seats.outgoing;
    specialist.ask(specialist.admin, command::Connect{"localhost:" + *platform::variable("QZ_LAN_PORT")});
    ASSERT_TRUE(test::run_until(loop, [&] { return visits.first() && visits.first()->opened; }));
    stop();
    EXPECT_TRUE(comes([&] { return visits.empty(); }, 2s));
}

TEST_F(Runner, WhatKeepsItFromStartingIsTriedAgainAtGrowingPauses) {
    std::filesystem::remove(state / "relay.cert.der");
    start();
    std::vector<int> pauses;
    const auto failed = [&] {
        pauses.clear();
        for (const auto& line : log("связь потеряна"))
            if (int pause;
                std::sscanf(line.c_str(), "связь потеряна, переподключение через %d с: нет пров", &pause) == 1)
                pauses.push_back(pause);
        return pauses.size() >= 5;
    };
    EXPECT_TRUE(comes(failed, 60s));
    EXPECT_THAT(pauses, ElementsAre(1, 2, 4, 8, 8));

    // Nothing runs now that an installer could disturb.
    std::optional<bool> yields;
    gate.request_seal(7, [&](bool answer) {
        yields = answer;
        return true;
    });
    EXPECT_TRUE(comes([&] { return yields.has_value(); }, 1s));
    EXPECT_EQ(yields, true);
    test::write_text(state / "relay.cert.der", as_text(test::trust_file("relay.cert.der")));
    EXPECT_FALSE(comes([&] { return device(); }, 20s));
}

}  // namespace
