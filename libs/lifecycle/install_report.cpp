#include "lifecycle/install_report.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "base/text.h"
#include "platform/random.h"

namespace qz::lifecycle {

namespace {

constexpr std::string_view option = "--installer-report=";
constexpr std::uint8_t failed = 1;  // the first byte; the text follows
constexpr std::size_t largest_report = 16384, longest_text = 16336;
constexpr std::string_view cut_mark = "… [диагностика сокращена]";
constexpr auto read_limit = 1s;

std::string pipe_name(std::string_view ticket) { return fmt::format("QZandrel-Install-Result-{}", ticket); }

Task<std::string> next_report(platform::PipeServer& server, std::uint32_t installer_process) {
    for (;;) {
        auto pipe = co_await server.accept();
        if (!pipe) co_return "";
        const auto peer = platform::peer_of(*pipe);
        if (!peer || peer->process != installer_process) continue;
        std::string report(largest_report + 1, '\0');
        const auto [end, size] = co_await asio::async_read(*pipe, asio::buffer(report), as_value);
        if (size < 2 || size > largest_report || report[0] != char(failed)) co_return "";
        report = report.substr(1, size - 1);
        co_return is_utf8(report) ? report : "";
    }
}

// "<process>-<32 hexadecimal digits>": the process that serves the pipe.
std::optional<std::uint32_t> server_in(std::string_view ticket) {
    const auto dash = ticket.find('-');
    if (dash == ticket.npos || ticket.size() != dash + 33) return std::nullopt;
    if (ticket.find_first_not_of("0123456789abcdefABCDEF", dash + 1) != ticket.npos) return std::nullopt;
    return to_number<std::uint32_t>(ticket.substr(0, dash));
}

}  // namespace

Result<InstallReport> InstallReport::open(Loop& loop) {
    const auto nonce = platform::random_bytes<16>();
    if (!nonce) return fail(nonce.error());
    const auto ticket = fmt::format("{}-{}", getpid(), to_hex(*nonce));
    auto pipe = platform::PipeServer::open(loop, pipe_name(ticket), platform::PipeUsers::administrators);
    if (!pipe) return fail(pipe.error());
    return InstallReport(std::move(*pipe), fmt::format("{}{}", option, ticket));
}

Task<std::string> InstallReport::read(std::uint32_t installer_process) {
    co_return (co_await within(read_limit, next_report(pipe_, installer_process))).value_or("");
}

void report_install_failure(const std::vector<std::string>& arguments, std::string_view text) {
    const auto is_ticket = [](std::string_view argument) { return argument.starts_with(option); };
    const auto found = std::ranges::find_if(arguments, is_ticket);
    if (std::ranges::count_if(arguments, is_ticket) != 1) return;
    const auto ticket = std::string_view(*found).substr(option.size());
    const auto server = server_in(ticket);
    if (!server) return;

    Loop loop;
    const auto starter = platform::Process::hold(*server);
    if (!starter) return;
    auto pipe = platform::connect_pipe(loop, pipe_name(ticket), *starter);
    if (!pipe) return;
    std::string report(1, char(failed));
    report += first_bytes(text, longest_text);
    if (text.size() > longest_text) report += cut_mark;
    boost::system::error_code unheard;
    asio::write(*pipe, asio::buffer(report), unheard);
}

}  // namespace qz::lifecycle
