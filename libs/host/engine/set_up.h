// What a run of the host reads from the disk before it starts.
#pragma once
#include <vector>

#include "channel/endpoint.h"
#include "host/seats/config.h"
#include "host/seats/node_search.h"
#include "lan/allow.h"
#include "state/device_key.h"
#include "state/org_creds.h"

namespace qz::host {

struct Prepared {
    // The files that prove who is who, open as long as the host runs: nobody can replace them meanwhile where the
    // operating system sees to that.
    std::vector<platform::Handle> pins;
    DeviceKey key;
    NodeBook nodes;
    std::optional<org_creds::Credentials> account;
    GatePass gate;
    Bytes relay_certificate;
    std::string number;        // of the last time that a server gave one; empty before
    std::string_view why_new;  // where this PC has lost its key and number: what its person reads
    std::optional<std::string> access_hash, factor_hash;
    std::vector<lan_allow::Cidr> lan_allowed;
};

// Makes the state folder ready and reads it; blocks. `gate`: the pass of an earlier run, which stays valid.
Result<Prepared> prepare(const HostCfg& cfg, const std::optional<GatePass>& gate);

}  // namespace qz::host
