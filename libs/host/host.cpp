#include "host/host.h"

#include "host/commands/tunnels.h"

namespace qz::host {

Host::Host(Loop& loop, Pool& pool, const HostCfg& cfg, RecoveryBook& book, DeviceKey device_key)
    : loop(loop),
      pool(pool),
      cfg(cfg),
      book(book),
      key(std::move(device_key)),
      lan(loop, key, cfg.state_dir),
      feed(loop, [this] { video_news.raise(); }),
      forwards(loop, [this](auto connection, const auto& forward) { carry(*this, std::move(connection), forward); }),
      items(loop),
      unanswered(loop),
      video_news(loop),
      tasks(loop) {}

}  // namespace qz::host
