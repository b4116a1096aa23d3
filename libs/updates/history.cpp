#include "updates/history.h"

#include "base/version.h"
#include "records/state_files.h"
#include "records/trusted_files.h"
#include "records/update_history.h"

namespace qz::updates {

namespace {

constexpr std::uint64_t largest_manifest = 1024;  // bytes, packed

platform::Path history_file(const Origin& origin, std::uint8_t component) {
    return origin.state_dir / records::update_history_files[component - 1];
}

}  // namespace

Task<Result<std::optional<SignedManifest>>> latest_update(const Origin& origin, const Cluster& cluster,
                                                          std::uint8_t component) {
    const auto stored = co_await origin.pool.run([file = history_file(origin, component)] {
        return setup::read_service_file_or_quarantine(file, largest_manifest);
    });
    if (!stored) co_return fail(stored.error());
    std::optional<proto::UpdateManifest> known;
    if (*stored && !(*stored)->empty()) {
        auto opened = proto::open_update_manifest(cluster.key, **stored);
        if (!opened) co_return fail(opened.error());
        if (opened->component != component) co_return fail("история обновлений другого компонента");
        known = std::move(*opened);
    }

    auto latest = co_await latest_release(cluster, component);
    if (!latest) co_return fail(latest.error());
    if (!*latest) {
        if (known) co_return fail("зеркала не содержат уже известный выпуск");
        co_return std::nullopt;
    }
    const auto& manifest = (*latest)->manifest;
    if (known && manifest != known && !is_newer(manifest.version, known->version))
        co_return fail("зеркала откатывают или подменяют уже известный выпуск");
    co_return std::move(*latest);
}

Task<Result<>> remember(const Origin& origin, SignedManifest release) {
    const auto kept =
        co_await origin.pool.run([file = history_file(origin, release.manifest.component),
                                  packed = std::move(release.packed)] { return secure_state::write(file, packed); });
    if (!kept) co_return fail("история обновлений не сохранена: " + kept.error().text);
    co_return Result<>();
}

}  // namespace qz::updates
