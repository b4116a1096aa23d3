// Signing the specialist at this PC in to his organisation.
#pragma once
#include "host/host.h"

namespace qz::host {

event::OrgInfo organization_info(const Host& host);  // while somebody is signed in

// Signs in at the control server and keeps the credentials; another user here is signed out by it. `silently`: nobody
// at this PC has asked for it. False when the server does not take them.
Task<bool> sign_in(Host& host, org_creds::Credentials credentials, bool silently);

}  // namespace qz::host
