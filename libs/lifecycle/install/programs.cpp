/*
 * Checks the signature of programs, writes them under staged names into the install folder, tries
 * them there and renames them over the installed ones. stage_program comes first and fills a
 * StagedProgram, whose names the later steps use. Until put_in_place renames the new file, the
 * installed program isn't touched. Copies of old programs have staged names as well, so
 * sweep_staged deletes them too unless the caller lists them.
 */
#include "lifecycle/install/programs.h"

#include <fmt/format.h>

#include <trust/built_in.h>
#include <algorithm>

#include "base/product.h"
#include "base/text.h"
#include "diag/log.h"
#include "lifecycle/staged_names.h"
#include "platform/processes.h"
#include "platform/random.h"
#include "proto/keys.h"
#include "proto/sha256.h"
#include "records/protection.h"
#include "records/trusted_files.h"

namespace qz::install {
namespace {

constexpr std::size_t signature_size = 64;
constexpr auto trial_limit = 30s;

// Leaves either a complete file that was read back and compared, or a failure after trying to
// remove the file. The inner block closes the handle, so the check opens the file anew by its
// name.
Result<> write_beside(const platform::Handle& folder, const std::string& name, ByteView content) {
    Result<> done;
    {
        const auto file = platform::create_file(folder, name, setup::acl::file_access(true));
        if (!file) return fail(fmt::format("подготовка образа {}: {}", name, file.error().text));
        done = platform::write_file(*file, content);
        // A power cut may take back what is done to a file after its flush.
        if (done) done = platform::make_runnable(*file);
        if (done) done = platform::flush(*file);
    }
    if (done) {
        const auto file = platform::open_file(folder, name);
        // One byte more than was written is asked for, so that a file that is too long differs
        // instead of being cut to a match.
        const auto written = file ? platform::read_file(*file, content.size() + 1) : fail(file.error());
        if (!written)
            done = fail(fmt::format("файл не перечитан: {}", written.error().text));
        else if (!std::ranges::equal(*written, content))
            done = fail("образ записан с ошибкой: контрольная сумма не совпала");
    }
    if (done) return {};
    if (const auto removed = platform::remove_in(folder, name); !removed)
        diag("образ с неверной суммой не выметен {}: {}", name, removed.error().text);
    // The code of the first error is kept beside the text, so callers can still tell its cause.
    return fail(fmt::format("образ не подготовлен: {}", done.error().text), done.error().code);
}

}  // namespace

bool is_released(ByteView program) {
    // The signature is the last 64 bytes of the file: of 1000 bytes the first 936 are checked
    // against the rest. A file of 64 bytes or fewer has no content, and without this check the
    // subtraction could wrap around.
    if (program.size() <= signature_size) return false;
    const auto content = program.first(program.size() - signature_size);
    return proto::verify_signature(trust::release_signing_key, content, program.last(signature_size));
}

// The name follows from the journal's creation time and the program's name, so recovery can work
// it out again without having it stored. The first 16 of the 32 bytes of the SHA-256 digest take
// the place of the random nonce that other staged names have.
std::string backup_name(const records::InstallJournal& journal, std::string_view program) {
    const auto digest = proto::sha256(as_bytes(fmt::format("{} {}", journal.created, program)));
    ByteArray<16> nonce;
    std::ranges::copy_n(digest.begin(), nonce.size(), nonce.begin());
    return lifecycle::staged_name(nonce);
}

Result<StagedProgram> stage_program(const Transaction& installation, std::string name, ByteView content) {
    // Unlike the name of the backup this one is random and differs from run to run.
    const auto nonce = platform::random_bytes<16>();
    if (!nonce) return fail(nonce.error());
    StagedProgram program{.name = std::move(name), .staged = lifecycle::staged_name(*nonce), .backup = {}};
    // A program that isn't installed yet is no error. It gets no backup, which later means that
    // there is nothing to go back to.
    const auto old = setup::read_install_artifact(installation.install_dir / program.name);
    if (!old) return fail(old.error());
    if (*old) {
        program.backup = backup_name(installation.journal, program.name);
        // After a power cut whatever has this name takes the place of the program, so it gets it only as a whole.
        if (!exists(installation.install_dir / *program.backup)) {
            // The old content is written under the staged name first and then renamed. That frees
            // the staged name for the new program below, and a backup that exists already is
            // complete and isn't written again.
            const auto& folder = installation.install_folder;
            auto kept = write_beside(folder, program.staged, **old);
            if (kept) kept = platform::rename_in(folder, program.staged, *program.backup, true);
            if (!kept) return fail(kept.error());
        }
    }
    if (auto written = write_beside(installation.install_folder, program.staged, content); !written)
        return fail(written.error());
    return program;
}

// A program passes if it ends with exit code 0 within 30 s when asked for its version. Anything
// else is refused with a reason.
Result<> try_program(const Transaction& installation, const std::string& file, std::string_view program) {
    const auto refuse = [&](std::string_view why) {
        return fail(
            fmt::format("{} не запускается на этом компьютере; установка остановлена до изменений: {}", program, why));
    };
    // The output goes to a file without a name, so there is nothing to sweep up afterwards
    // whichever way the trial ends.
    const auto output = platform::create_nameless_file(installation.install_folder);
    if (!output) return fail(output.error());
    auto trial = platform::start({.program = installation.install_dir / file,
                                  .arguments = {"--version"},
                                  .environment = platform::own_environment(),
                                  .output = output->get(),
                                  .dies_with_us = true});
    if (!trial) return refuse(trial.error().text);
    if (!trial->wait(trial_limit)) {
        (void)trial->kill();
        return refuse("нет ответа");
    }
    if (trial->exit_code() == 0) return {};
    // What the program printed explains the refusal. At most 4096 bytes of it go into the message.
    const auto said = platform::read_file(*output, 4096);
    return refuse(said ? trim(as_text(*said)) : said.error().text);
}

Result<> try_old_programs(Transaction& installation) {
    // A window that doesn't open keeps nobody from this PC.
    const auto runs = [&](const StagedProgram& program) {
        // A program without a backup has nothing to try and counts as running.
        return !program.backup || program.name == product::client.name() ||
               try_program(installation, *program.backup, program.name);
    };
    if (std::ranges::all_of(installation.programs, runs)) return {};
    diag("прежние программы не запускаются, возврата к ним не будет");
    // Copies that did start go as well, since one that fails spoils the way back for the whole
    // set. The name is cleared before the file is removed, so no entry goes on naming a deleted
    // copy.
    for (auto& program : installation.programs)
        if (const auto copy = std::exchange(program.backup, {}))
            if (auto removed = platform::remove_in(installation.install_folder, *copy); !removed) return removed;
    return {};
}

Result<> put_in_place(const Transaction& installation, const StagedProgram& program) {
    const auto& folder = installation.install_folder;
    if (auto moved = platform::rename_in(folder, program.staged, program.name, true); !moved)
        return fail(fmt::format("атомарная замена {}: {}", program.name, moved.error().text), moved.error().code);
    // The rename changes the folder, not the file's content, so it is the folder that has to be
    // flushed for the exchange to survive a power cut.
    return platform::flush(folder);
}

void sweep_staged(const platform::Handle& install_folder, const std::vector<std::string>& kept) {
    const auto names = platform::names_in(install_folder);
    if (!names) return diag("каталог установки не прочитан: {}", names.error().text);
    for (const auto& name : *names) {
        // Names that aren't staged ones are left alone, which protects the installed programs. A
        // file that can't be removed is logged, and the sweep goes on with the next.
        if (!lifecycle::is_staged(name) || std::ranges::count(kept, name)) continue;
        if (const auto removed = platform::remove_in(install_folder, name); !removed)
            diag("хвост «staged до журнала» не выметен {}: {}", name, removed.error().text);
    }
}

}  // namespace qz::install
