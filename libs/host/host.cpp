#include "host/host.h"

#include "host/commands/tunnels.h"
#include "host/sessions/notices.h"

namespace qz::host {

namespace {

// The key outlives whoever signs with it.
link::DeviceSigner signer(const DeviceKey& key) {
    return {key.public_key(), [&key](ByteView message) -> Result<Bytes> {
                const auto signature = key.sign_raw(message);
                if (!signature) return fail(signature.error());
                return Bytes(signature->begin(), signature->end());
            }};
}

constexpr std::size_t most_commands = 1000;  // of one user that wait

ControlItem first_of_line(std::deque<ControlItem>& line) {
    return [&line](Host& host) -> Task<> {
        struct Next {
            ~Next() {
                line.pop_front();
                if (!line.empty()) host.control(first_of_line(line));
            }
            Host& host;
            std::deque<ControlItem>& line;
        } const next{host, line};
        co_await line.front()(host);
    };
}

}  // namespace

Host::Host(Loop& loop, Pool& pool, const HostCfg& cfg, RecoveryBook& book, DeviceKey device_key)
    : loop(loop),
      pool(pool),
      cfg(cfg),
      book(book),
      key(std::move(device_key)),
      server(signer(key)),
      net(NodeSearch(pool, cfg, signer(key))),
      lan(loop, key, cfg.state_dir),
      updater({pool, cfg.state_dir, cfg.control, cfg.server_name, server_material(cfg.server_cert, cfg.server_sign)},
              programs),
      feed(loop, [this] { video_news.raise(); }),
      clipboard({.threads = [] { return transfer::own_threads(4); },
                 .next_file = [this] { return ++last_file; },
                 .files_allowed = [this] { return files_allowed; }}),
      forwards(loop, [this](auto connection, const auto& forward) { carry(*this, std::move(connection), forward); }),
      items(loop),
      disk_items(loop),
      strangers(loop),
      unanswered(loop, 1000),
      mentioned(loop),
      begun(loop),
      leaving(loop),
      video_news(loop),
      tasks(loop) {}

void Host::control(std::uint32_t user, ControlItem item) {
    auto& line = commands[user];
    if (line.size() >= most_commands) return notify_admin(*this, user, "слишком много запросов сразу");
    line.push_back(std::move(item));
    if (line.size() == 1) control(first_of_line(line));
}

bool Host::at_work() const {
    bool seated = false;
    seats.each([&](const Seat&) { seated = true; });
    return seated || !hand_outs.empty();
}

void Host::mention(proto::Wire request) {
    std::erase_if(mentions, [&](const proto::Wire& earlier) { return earlier.index() == request.index(); });
    mentions.push_back(std::move(request));
    mentioned.raise();
}

}  // namespace qz::host
