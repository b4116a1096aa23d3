#include "platform/sockets.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <sys/socket.h>

#include <fstream>
#include <sstream>

#include "platform/errors.h"
#include "platform/files.h"

namespace qz::platform {
namespace {

// What the system knows of one end of a connection within this PC. It is found at once however many there are: a list
// of all would take longer with each, and anybody can have thousands.
Result<inet_diag_msg> connection_at(std::uint16_t port, std::uint16_t peer_port) {
    const Handle link(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    struct {
        nlmsghdr head;
        inet_diag_req_v2 what;
    } question{.head = {.nlmsg_len = sizeof question,
                        .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                        .nlmsg_flags = NLM_F_REQUEST,
                        .nlmsg_seq = 0,
                        .nlmsg_pid = 0},
               .what = {.sdiag_family = AF_INET,
                        .sdiag_protocol = IPPROTO_TCP,
                        .idiag_ext = 0,
                        .pad = 0,
                        .idiag_states = ~0u,
                        .id = {}}};
    auto& id = question.what.id;
    id.idiag_sport = htons(port);
    id.idiag_dport = htons(peer_port);
    id.idiag_src[0] = id.idiag_dst[0] = htonl(INADDR_LOOPBACK);
    id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
    if (!link || send(link.get(), &question, sizeof question, 0) < 0) return os_failure("sock_diag");

    struct {
        nlmsghdr head;
        union {
            inet_diag_msg found;
            nlmsgerr error;
        };
        char more[1024];
    } answer;
    const auto size = recv(link.get(), &answer, sizeof answer, 0);
    if (size < 0) return os_failure("sock_diag");
    if (answer.head.nlmsg_type == NLMSG_ERROR) return os_failure("sock_diag", -answer.error.error);
    return answer.found;
}

// The same from the list, for a kernel that lacks the module which answers.
std::optional<std::uint32_t> user_in_list(std::uint16_t peer_port, std::uint16_t port) {
    const auto at = [](std::uint16_t port) { return fmt::format("0100007F:{:04X}", port); };
    std::ifstream connections("/proc/net/tcp");
    for (std::string line; std::getline(connections, line);) {
        std::istringstream fields(line);
        std::string number, from, to, state, queues, timer, retries, timeout;
        uid_t user{};
        std::uint64_t file{};
        if (fields >> number >> from >> to >> state >> queues >> timer >> retries >> user >> timeout >> file &&
            from == at(peer_port) && to == at(port))
            return file ? std::optional(user) : std::nullopt;
    }
    return {};
}

}  // namespace

std::optional<std::uint32_t> user_at(std::uint16_t peer_port, std::uint16_t port) {
    const auto theirs = connection_at(peer_port, port);
    if (theirs) return theirs->idiag_inode ? std::optional(theirs->idiag_uid) : std::nullopt;
    // Our own end is there in any case.
    return connection_at(port, peer_port) ? std::nullopt : user_in_list(peer_port, port);
}

}  // namespace qz::platform
