#include "lifecycle/install/trust_files.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/secret.h"
#include "diag/log.h"
#include "platform/errors.h"
#include "platform/processes.h"
#include "records/state_files.h"
#include "records/trusted_files.h"
#include "records/update_history.h"
#include "state/trust_files.h"

namespace qz::install {
namespace {

constexpr std::string_view device_key = "device.key";  // a new service may write it in a form of its own
constexpr std::uint64_t largest = 65536;
constexpr std::string_view copy_mark = ".rotated-";

// The copy of a replaced file. It tells which installation replaced it.
std::string copy_of(std::string_view name, const Transaction& installation) {
    return fmt::format("{}{}{}", name, copy_mark, installation.journal.created);
}

// What the old key signed would keep all updates away.
Result<> set_update_history_aside(const Transaction& installation) {
    const auto folder = platform::hold_folder(installation.state_dir);
    if (!folder) return fail(folder.error());
    for (const auto name : records::update_history_files)
        if (auto aside = platform::rename_in(*folder, std::string(name), copy_of(name, installation), true);
            !aside && aside.error().code != platform::missing)
            return aside;
    return {};
}

}  // namespace

Result<> check_trust_files(const platform::Path& state_dir, bool may_replace) {
    for (const auto& [name, content] : trust_files) {
        const auto path = state_dir / name;
        const auto present = setup::read_trusted_service_file(path, largest);
        if (!present) return fail(fmt::format("{}: чтение ключа доверия: {}", path.native(), present.error().text));
        if (*present && !std::ranges::equal(**present, content) && !may_replace)
            return fail(fmt::format(
                "{}: ключ доверия отличается от проверенного комплекта; установка остановлена. Для ротации "
                "требуется явный контролируемый перенос ключей; существующий файл не изменён. Если обе сборки ваши: "
                "sudo {} --install-service --rotate-trust",
                path.native(), platform::own_image().native()));
    }
    return {};
}

Result<> write_trust_files(const Transaction& installation) {
    // One that is there is of before the release on trial.
    if (const auto old_key = installation.state_dir / copy_of(device_key, installation); !exists(old_key)) {
        forget_old_key(installation.state_dir);
        auto key = setup::read_trusted_service_file(installation.state_dir / device_key, largest);
        if (!key) return fail(key.error());
        if (*key)
            if (auto kept = secure_state::write(old_key, SecretBytes(std::move(**key)).reveal()); !kept) return kept;
    }
    for (const auto& [file, content] : trust_files) {
        const std::string name(file);
        const auto path = installation.state_dir / name;
        auto old = setup::read_trusted_service_file(path, largest);
        if (!old) return fail(old.error());
        if (*old && std::ranges::equal(**old, content)) continue;
        if (*old) {
            const auto copy = installation.state_dir / copy_of(name, installation);
            if (auto kept = secure_state::write(copy, **old); !kept)
                return fail(fmt::format("{}: перенос старого ключа доверия: {}; существующий файл не изменён",
                                        path.native(), kept.error().text));
            diag("ротация ключей доверия: старый {} перенесён в {}", path.native(), copy.native());
            if (file == signing_key_file)
                if (auto done = set_update_history_aside(installation); !done) return done;
        }
        if (auto written = secure_state::write(path, content); !written)
            return fail(fmt::format("{}: файл доверия не создан: {}", path.native(), written.error().text));
    }
    return {};
}

Result<> restore_trust_files(const Transaction& last) {
    const auto folder = platform::hold_folder(last.state_dir);
    if (!folder) return fail(folder.error());
    std::vector names{device_key};
    std::ranges::transform(trust_files, std::back_inserter(names), &TrustFile::name);
    std::ranges::copy(records::update_history_files, std::back_inserter(names));
    for (const auto name : names) {
        const auto back = platform::rename_in(*folder, copy_of(name, last), std::string(name), true);
        if (!back && back.error().code != platform::missing)
            return fail(fmt::format("{} не возвращён: {}", name, back.error().text), back.error().code);
    }
    return {};
}

void forget_old_key(const platform::Path& state_dir) {
    const auto folder = platform::hold_folder(state_dir);
    const auto names = folder ? platform::names_in(*folder) : fail(folder.error());
    for (const auto& name : names.value_or(std::vector<std::string>()))
        if (name.starts_with(fmt::format("{}{}", device_key, copy_mark)))
            if (const auto removed = platform::remove_in(*folder, name); !removed)
                diag("{} остаётся: {}", name, removed.error().text);
}

}  // namespace qz::install
