#include "host/host.h"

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
      forwards(loop),
      items(loop),
      disk_items(loop),
      strangers(loop),
      unanswered(loop, 1000),
      mentioned(loop),
      begun(loop),
      leaving(loop),
      video_news(loop),
      tasks(loop) {}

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
