// The programs of an installation: proven, written beside the installed ones, tried, and exchanged with them.
#pragma once
#include <span>

#include "lifecycle/install/transaction.h"

namespace qz::install {

// Whether the release key signed all of it.
bool is_released(ByteView program);

// Writes the new program and keeps a copy of the old one. `backup`: such a copy that an interrupted installation left.
Result<StagedProgram> stage_program(const Transaction& installation, std::string name, ByteView content,
                                    std::optional<std::string> backup = {});

// Starts it: a library that this PC lacks, or has too old, shows only then. The failure names it.
Result<> try_program(const Transaction& installation, const StagedProgram& program);

// At any moment the old or the new program lies there.
Result<> put_in_place(const Transaction& installation, StagedProgram& program);
Result<> put_back(const Transaction& installation, StagedProgram& program);

// Deletes what installations have left beside the programs, save `kept`.
void sweep_staged(const platform::Handle& install_folder, std::span<const std::string> kept = {});

}  // namespace qz::install
