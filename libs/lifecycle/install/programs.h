// The programs of an installation: proven, written beside the installed ones, tried, and exchanged with them.
#pragma once
#include "lifecycle/install/transaction.h"

namespace qz::install {

// Whether the release key signed all of it.
bool is_released(ByteView program);

// What the copy of an old program is called. The journal names two of them only, and has to stay as older services
// read it.
std::string backup_name(const records::InstallJournal& journal, std::string_view program);

// Writes the new program and keeps a copy of the old one.
Result<StagedProgram> stage_program(const Transaction& installation, std::string name, ByteView content);

// Starts this file of the install folder: a library that this PC lacks, or has too old, shows only then. The failure
// names it.
Result<> try_program(const Transaction& installation, const std::string& file, std::string_view program);
// Afterwards there are copies of all old programs, or of none: those that run no more, as after an upgrade of the
// system or with a damaged file, are nothing to go back to.
Result<> try_old_programs(Transaction& installation);

// At any moment the old or the new program lies there.
Result<> put_in_place(const Transaction& installation, const StagedProgram& program);

// Deletes what installations have left beside the programs, except what is `kept`.
void sweep_staged(const platform::Handle& install_folder, const std::vector<std::string>& kept = {});

}  // namespace qz::install
