// qz-servers [CONTROL-PORT [RELAY-PORT]]: a control node and a relay on this PC, for trying things out by hand.
// Releases of the folder QZ_RELEASES are offered as updates (scripts/sign-release.sh). Ends when its terminal or
// pipe does, and runs on in the background. Takes commands, one a line: silent, speak, refuse REASON, accept, stop,
// start, lose SHARE (of what goes over direct roads; 0.02 is every fiftieth datagram), late-keys (agreed only after the
// person has let somebody in), early-keys.
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/read_until.hpp>
#include <csignal>

#include "diag/tasks.h"
#include "platform/places.h"
#include "platform/processes.h"
#include "servers/control_node.h"

using namespace qz;

namespace {

bool somebody_commands() {
    struct stat input;
    return isatty(0) || (fstat(0, &input) == 0 && S_ISFIFO(input.st_mode));
}

Task<> obey(Loop& loop, servers::Exchange& exchange, servers::ControlNode& node) {
    asio::posix::stream_descriptor input(loop, 0);
    std::string text;
    for (;;) {
        const auto [error, size] = co_await asio::async_read_until(input, asio::dynamic_buffer(text), '\n', as_value);
        if (error == asio::error::eof && somebody_commands()) break;
        if (error) co_return;
        const std::string line = text.substr(0, size - 1);
        text.erase(0, size);
        if (line == "silent" || line == "speak") node.set_silent(line == "silent");
        if (line.starts_with("refuse ")) node.refusal = line.substr(7);
        if (line == "accept") node.refusal.clear();
        if (line == "stop") node.stop();
        if (line == "start") node.start();
        if (line.ends_with("-keys")) exchange.sessions.late_keys = line == "late-keys";
        if (line.starts_with("lose ")) exchange.sessions.set_faults({.lost = std::atof(line.c_str() + 5)});
    }
    loop.stop();
}

}  // namespace

int main(int count, char** arguments) try {
    platform::complete_streams();
    std::signal(SIGTTIN, SIG_IGN);  // in the background it may not read from its terminal
    const auto port = [&](int index) { return std::uint16_t(count > index ? std::atoi(arguments[index]) : 0); };
    Loop loop;
    servers::Exchange exchange(loop, port(2));
    servers::ControlNode node(loop, exchange, port(1));
    exchange.updates.folder = platform::variable("QZ_RELEASES").value_or("");
    exchange.accounts.accounts["ivanov"] = {.password = "secret", .organization = "Мастерская"};
    fmt::print("control localhost:{}\nrelay localhost:{}\n", node.address().port(), exchange.relay.port());
    std::fflush(stdout);
    spawn(loop, "commands", obey(loop, exchange, node));
    loop.run();
} catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
}
