// The program starts in the tray when this person signs in, unless he has switched that off.
#pragma once
#include "base/result.h"

namespace qz::desktop {

bool autorun_refused();  // by the person: a start with "--tray" then ends at once
bool autorun_on();
Result<> set_autorun(bool on);  // fails with the text for the user

// At each start: an installed program sees to its own entry, a copy elsewhere only to one that is there already.
void renew_autorun();

}  // namespace qz::desktop
