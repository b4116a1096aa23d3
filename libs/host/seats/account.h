// The account in his organisation with which the specialist at this PC is signed in.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "channel/events.h"
#include "state/org_creds.h"

namespace qz::host {

struct Account {
    std::optional<org_creds::Credentials> credentials;  // to sign in again on the next connection

    struct Organization {
        std::string name;
        std::vector<std::string> features;
    };
    std::optional<Organization> organization;  // while signed in
    std::optional<event::AccountProfile> profile;

    std::string claimed_name;  // that his program gave without an account

    // By which the people at other PCs know him; may be empty.
    const std::string& specialist_name() const {
        return profile && !profile->name.empty() ? profile->name : claimed_name;
    }
};

}  // namespace qz::host
