#include "updates/ready_update.h"

#include <fmt/format.h>

#include "diag/log.h"
#include "lifecycle/install/programs.h"
#include "proto/sha256.h"
#include "records/json.h"
#include "state/staging.h"

namespace qz::updates {

namespace {

constexpr std::uint64_t block = 256 * 1024;

records::RecordFile record_file(std::uint8_t component) {
    return {fmt::format("update-ready-{}.v1.json", component_name(component)), "запись отложенного обновления", "v1",
            8192};
}

void forget_record(const platform::Path& state_dir, std::uint8_t component) {
    std::error_code missing;
    std::filesystem::remove(state_dir / record_file(component).name, missing);
}

Result<> check(const platform::Path& state_dir, const ReadyUpdate& update, std::uint8_t component) {
    if (update.manifest.component != component) return fail("запись другого компонента");
    const auto lease = setup::update_staging::prepare(state_dir, false);
    if (!lease) return fail(lease.error());
    const auto name = package_name(component, update.manifest.version);
    if (update.path != lease->folder / name) return fail("пакет вышел за пределы каталога обновлений");
    const auto package = platform::open_file(lease->staging, name);
    return package ? prove(*package, update.manifest) : fail(package.error());
}

}  // namespace

std::string_view component_name(std::uint8_t component) { return component == 2 ? "admin" : "client"; }

std::string package_name(std::uint8_t component, std::string_view version) {
    return fmt::format("q-zandrel-{}-{}.part", component_name(component), version);
}

Result<> prove(const platform::Handle& package, const proto::UpdateManifest& manifest,
               const std::function<Result<>(ByteView)>& copy) {
    const auto found = platform::info_of(package);
    if (!found) return fail("файл обновления: " + found.error().text);
    if (found->kind != platform::FileKind::file) return fail("небезопасный тип объекта обновления");
    if (found->size != manifest.size) return fail("размер файла обновления не совпал");
    proto::Sha256 hash;
    Bytes program;
    for (std::uint64_t from = 0; from < manifest.size; from += block) {
        const auto piece = platform::read_file(package, std::min(block, manifest.size - from), from);
        if (!piece) return fail("файл обновления: " + piece.error().text);
        hash.add(*piece);
        append(program, *piece);
        if (const auto copied = copy ? copy(*piece) : Result<>(); !copied) return copied;
    }
    if (hash.digest() != manifest.sha256) return fail("контрольная сумма обновления не совпала");
    // Whoever has the servers' key must not run programs here.
    if (!install::is_released(program)) return fail("обновление не подписано ключом выпуска");
    return {};
}

std::unexpected<Error> unproven(std::string_view why) {
    return fail(
        fmt::format("Обновление остановлено при проверке пакета и защищённого пути. Установка не запускалась. "
                    "Передайте диагностические сведения поддержке. Диагностика: {}",
                    why));
}

void keep(const platform::Path& state_dir, const ReadyUpdate& update) {
    const auto kept = records::write_record(state_dir, record_file(update.manifest.component), update);
    if (!kept) diag("{}", kept.error().text);
}

void forget(const platform::Path& state_dir, const ReadyUpdate& update) {
    forget_record(state_dir, update.manifest.component);
    std::error_code missing;
    std::filesystem::remove(update.path, missing);
}

std::optional<ReadyUpdate> restore(const platform::Path& state_dir, std::uint8_t component) {
    auto update = records::read_record<ReadyUpdate>(state_dir, record_file(component));
    if (update && !*update) return std::nullopt;
    const auto sound = update ? check(state_dir, **update, component) : fail(update.error());
    if (sound) return std::move(*update);
    diag("отложенное обновление не принято: {}", sound.error().text);
    forget_record(state_dir, component);
    return std::nullopt;
}

}  // namespace qz::updates
