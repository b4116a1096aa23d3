// Everything that one run of the host owns. It belongs to the loop thread: nothing else touches it.
//
// Work comes in two kinds:
//  - Control items (pushes of the server, commands that have to wait for something, new links to the server) are
//    handled one at a time, each to its end. After each wait look a seat up again. Those that only wait for this PC's
//    disk have a queue of their own, so that no silent server holds them up.
//  - Data (packets, pictures, input, transfers, LAN events, results from the pool, clocks) is handled at once by plain
//    functions that never wait, also while a control item does.
// Ending a session and taking a right from a peer happen at once too; the server is told afterwards.
#pragma once
#include <functional>
#include <map>

#include "channel/service/host_cmd.h"
#include "channel/service/program.h"
#include "desk/feed.h"
#include "diag/tasks.h"
#include "host/seats/account_state.h"
#include "host/seats/config.h"
#include "host/seats/counters.h"
#include "host/seats/hand_out_state.h"
#include "host/seats/lan_state.h"
#include "host/seats/person_here.h"
#include "host/seats/recovery_book.h"
#include "host/seats/seats.h"
#include "host/seats/server_state.h"
#include "link/control_link.h"
#include "state/policies.h"
#include "transfer/clipboard/sync.h"
#include "tunnel/forwards.h"
#include "updates/updater.h"

namespace qz::host {

using ControlItem = std::move_only_function<Task<>(Host&)>;

struct Host {
    Host(Loop& loop, Pool& pool, const HostCfg& cfg, RecoveryBook& book, DeviceKey key);

    // Handles `item` after all that came before it.
    void control(ControlItem item) { items.push(std::move(item)); }
    // The same for what waits for this PC's disk alone, in a queue of its own.
    void keep(ControlItem item) { disk_items.push(std::move(item)); }

    // Runs `work` on the pool, where it may block; `then(host, result)` follows at once, and must not wait.
    template <class Work, class Then>
    void on_pool(Work work, Then then) {
        tasks.spawn("pool", [](Host& host, Work work, Then then) -> Task<> {
            then(host, co_await host.pool.run(std::move(work)));
        }(*this, std::move(work), std::move(then)));
    }

    // A request to the control server whose answer nobody needs. They leave one after the other.
    void tell_server(proto::Wire request) { unanswered.push(std::move(request)); }
    // The same for what no person waits for: it never delays the others. Of each kind only the newest is sent.
    void mention(proto::Wire request);

    // Something goes on with other PCs.
    bool at_work() const;

    Loop& loop;
    Pool& pool;
    const HostCfg& cfg;
    RecoveryBook& book;

    // This PC
    const DeviceKey key;
    std::string number;        // as the server gave it; empty before
    std::string_view why_new;  // why the number has changed, for every window of this PC; empty: it hasn't
    std::optional<std::string> access_hash, factor_hash;  // without a password nobody is let in by one
    Bytes relay_certificate;

    SharedBrake brake;  // against many devices that guess the password together
    struct SentAway {
        Instant at{};
        bool surely = false;  // else the click may have been a specialist's own
    };
    std::map<proto::PublicKey, SentAway> sent_away;  // devices whose sessions were ended here

    link::ControlLink server;  // of the moment; without a connection its requests fail
    ServerState net;           // how that link is kept up
    LanState lan;

    // Files that peers send
    bool files_allowed = qz::files_allowed(cfg.state_dir);
    std::uint64_t file_limit = qz::file_limit(cfg.state_dir);  // bytes
    std::uint32_t last_file = 0;                               // number of the last one that went the older way
    bool files_move = false;                                   // a task goes on with them (sessions/seat_files.cpp)

    AccountState account;  // of the specialist at this PC

    Programs programs;  // the programs of this PC
    Repeats repeats;    // of what they were told
    updates::Updater updater;
    DesktopFeed feed;
    PersonHere person;
    std::string sound_device;  // that peers hear; empty: the default output
    clip::Sync clipboard;
    Seats seats;
    HandOuts hand_outs;         // while files go to many PCs
    tunnel::Forwards forwards;  // into sessions of the specialist
    Counters counters;

    Inbox<ControlItem> items, disk_items;
    std::map<std::uint32_t, std::deque<ControlItem>> commands;  // of each user; his first one is in `items`, too
    Inbox<ControlItem> strangers;                               // passwords from devices that were never let in
    int items_in_hand = 0;
    Clock::duration rang{};  // how long unanswered calls have rung, since somebody was last at work
    Inbox<proto::Wire> unanswered;
    struct Questions {
        std::deque<std::string> waiting;
        int under_way = 0;
    };
    std::map<std::uint32_t, Questions> questions;  // of each user, about other PCs
    std::vector<proto::Wire> mentions;
    Signal mentioned;
    Signal begun;         // a session, or a file for many PCs: the clocks that only these need stand still without them
    Signal leaving;       // the service makes room for an installer, or there is a failure
    Signal video_news;    // a feed has a picture or pointer pieces, or a peer can take the next ones
    std::string failure;  // why this run can't go on
    TaskGroup tasks;      // last: they end before anything above goes
};

}  // namespace qz::host
