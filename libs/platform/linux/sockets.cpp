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
Result<inet_diag_msg> end_at(const sockaddr_in& end, const sockaddr_in& other) {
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
    id.idiag_sport = end.sin_port;
    id.idiag_dport = other.sin_port;
    id.idiag_src[0] = end.sin_addr.s_addr;
    id.idiag_dst[0] = other.sin_addr.s_addr;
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
std::optional<std::uint32_t> user_in_list(const sockaddr_in& end, const sockaddr_in& other) {
    const auto text = [](const sockaddr_in& at) {
        return fmt::format("{:08X}:{:04X}", at.sin_addr.s_addr, ntohs(at.sin_port));
    };
    std::ifstream connections("/proc/net/tcp");
    for (std::string line; std::getline(connections, line);) {
        std::istringstream fields(line);
        std::string number, from, to, state, queues, timer, retries, timeout;
        uid_t user{};
        std::uint64_t file{};
        if (fields >> number >> from >> to >> state >> queues >> timer >> retries >> user >> timeout >> file &&
            from == text(end) && to == text(other))
            return file ? std::optional(user) : std::nullopt;
    }
    return {};
}

}  // namespace

std::optional<std::uint32_t> user_at_other_end(int socket) {
    sockaddr_in own{}, peer{};
    auto own_size = socklen_t(sizeof own), peer_size = own_size;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&own), &own_size) != 0 ||
        getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &peer_size) != 0 || peer.sin_family != AF_INET)
        return {};
    const auto theirs = end_at(peer, own);
    if (theirs) return theirs->idiag_inode ? std::optional(theirs->idiag_uid) : std::nullopt;
    // Our own end is there in any case.
    return end_at(own, peer) ? std::nullopt : user_in_list(peer, own);
}

}  // namespace qz::platform
