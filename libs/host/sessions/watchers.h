// Nobody works on this PC unseen: what whoever is at the screen learns of those who do. All for a clock of 500 ms.
#pragma once
#include "host/host.h"

namespace qz::host {

// When whoever is at the screen has no window that shows it, one is opened.
void open_missing_window(Host& host);
// Whoever recorded may have gone without a word of it.
void tell_end_of_recording(Host& host);
// The desktop lets nobody see this PC's screen.
void tell_that_nobody_sees(Host& host);

}  // namespace qz::host
