// What looking for new releases comes to: one piece of work at a time, started by the host, which hears of its
// outcome step by step.
#pragma once
#include <functional>
#include <variant>

#include "channel/events.h"
#include "platform/places.h"
#include "proto/releases.h"
#include "updates/installed.h"

namespace qz::updates {

// "client" or "admin", as in the names of files.
std::string_view component_name(std::uint8_t component);

event::UpdateNotice no_offer(std::uint8_t component, const Installed& installed);

// A release that lies in the staging folder, whole and proven, and waits to be installed.
struct ReadyUpdate {
    platform::Path file;
    proto::UpdateManifest manifest;
};

struct Failure {
    std::string text;
    std::optional<std::string> version{};  // nothing when no release was reached
    std::uint64_t size = 0;
    bool final = false;  // the release or this PC is to blame: trying again by itself won't help
};

struct Work {
    std::vector<std::uint8_t> components;  // of the programs, in the order in which they are looked at
    bool fetch = false;                    // what is newer; otherwise it is only told
};

namespace news {
struct Looked {  // `no_offer` or `offer`
    event::UpdateNotice notice;
};
struct Fetching {  // `downloading` or `checking`; `no_offer` when there was nothing to fetch
    event::UpdateNotice notice;
};
struct Ready {
    ReadyUpdate update;
};
struct Failed {
    std::uint8_t component;
    Failure failure;
};
}  // namespace news
using News = std::variant<news::Looked, news::Fetching, news::Ready, news::Failed>;
using Tell = std::function<void(News)>;

}  // namespace qz::updates
