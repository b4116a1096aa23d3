// The account in his organisation with which a specialist at this PC is signed in. The PC has one, of one user.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "channel/events.h"
#include "state/org_creds.h"

namespace qz::host {

struct AccountState {
    std::optional<org_creds::Credentials> credentials;  // to sign in again on the next connection

    struct Organization {
        std::string name;
        std::vector<std::string> features;
        std::optional<std::uint32_t> user;  // whose sign-in it is, if that is known
    };
    std::optional<Organization> organization;  // while signed in
    std::optional<event::AccountProfile> profile;

    std::map<std::uint32_t, std::string> claimed_names;  // that programs of users gave without an account

    bool serves(std::uint32_t user) const { return !organization || !organization->user || organization->user == user; }
    // By which the people at other PCs know a user; may be empty.
    std::string name_of(std::uint32_t user) const {
        if (profile && !profile->name.empty() && serves(user)) return profile->name;
        const auto claimed = claimed_names.find(user);
        return claimed == claimed_names.end() ? "" : claimed->second;
    }
    void sign_out() {
        organization.reset();
        profile.reset();
    }
};

}  // namespace qz::host
