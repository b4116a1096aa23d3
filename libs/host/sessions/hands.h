// Whose mouse and keyboard work: the person's own here, and those of the specialists, here and at other PCs.
#pragma once
#include "host/host.h"

namespace qz::host {

// The person has taken his input back: the specialists' own hands rest for a while, or one of them could keep the
// person's pointer from every button. For every turn.
void give_input_back(Host& host);
// The person here and the specialists who asked for it learn that the person's input is off once it is. For every turn.
void tell_input_lock(Host& host);

// Whoever may press nothing here any more, or went without a word, leaves no key down. For every turn.
void release_keys(Host& host);
// When the specialist's programs are gone, as after a crash, nobody else could give the person there his PC back. For a
// clock of 500 ms.
void let_go_of_unattended_pcs(Host& host);

}  // namespace qz::host
