/*
 * Brings the newest release of one program from the update servers to the disk and reports
 * progress on the way. fetch_update decides whether there is anything to install, prepares the
 * staging folder and hands over to Download, which tries one server after another until a whole
 * file has arrived with the right hash. The file is then read back from disk, checked again and
 * remembered before its path is returned. File work runs on the pool and shares one Staged; each
 * job is awaited before the next, so its fields need no lock.
 */
#include "updates/download.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/all_of.h"
#include "base/version.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "link/frames.h"
#include "platform/errors.h"
#include "proto/sha256.h"
#include "state/staging.h"
#include "updates/history.h"

namespace qz::updates {

namespace wire = proto::wire;
using link::ControlLink;

namespace {

// The most that one request asks for. A release of 614400 bytes takes at least three: 262144,
// 262144 and 90112.
constexpr std::uint64_t piece_size = 256 * 1024;
constexpr auto progress_period = 250ms;

// What the threads of the pool work with; the last one that does lets go of it.
struct Staged {
    setup::update_staging::StagingLease lease;
    proto::UpdateManifest manifest;
    std::string name;
    platform::Handle file;  // while it is written
    // Grows with each piece as it arrives, so it covers the received bytes and not what the disk
    // kept.
    proto::Sha256 hash;
};
using Staging = std::shared_ptr<Staged>;

// Deletes what earlier downloads of the same program left.
Result<> clear(const platform::Handle& folder, std::uint8_t component) {
    const auto names = platform::names_in(folder);
    if (!names) return fail(names.error());
    for (const auto& name : *names) {
        // For "x-1.2.part" first is 2 and last is 5, which gives "1.2". Without a dash first wraps
        // round to 0; without ".part" last is npos, which the second test catches.
        const auto first = name.rfind('-') + 1, last = name.rfind(".part");
        const auto version = last > first && last != name.npos ? name.substr(first, last - first) : "";
        // The name is built again from the version and compared whole, so files of other programs
        // and names with anything extra are left alone.
        if (!parse_version(version) || name != package_name(component, version)) continue;
        const auto removed = platform::remove_in(folder, name);
        // A file that is already gone is as good as removed.
        if (!removed && removed.error().code != platform::missing)
            return fail(fmt::format("старый файл обновления не удалён {}: {}", name, removed.error().text));
    }
    return {};
}

// The lease comes first, because the folder to clear is reached through it. Clearing takes out any
// version of this program, including an unfinished file of the one about to be fetched.
Result<Staging> prepare(const platform::Path& state_dir, const proto::UpdateManifest& manifest) {
    auto lease = setup::update_staging::prepare(state_dir);
    if (!lease) return fail(lease.error());
    if (auto cleared = clear(lease->staging, manifest.component); !cleared) return fail(cleared.error());
    return std::make_shared<Staged>(std::move(*lease), manifest, package_name(manifest.component, manifest.version));
}

Result<> file_failure(const Result<>& done) {
    if (!done) return fail("файл обновления: " + done.error().text);
    return {};
}

// Runs anew for each server, so the hash must start from nothing; bytes of a broken try would
// spoil the sum. The full size is reserved here, and if that fails no piece is requested.
Result<> begin(Staged& staged) {
    auto file = platform::create_file(staged.lease.staging, staged.name, setup::acl::file_access(false));
    if (!file) return file_failure(fail(file.error()));
    staged.file = std::move(*file);
    staged.hash = {};
    return file_failure(platform::reserve(staged.file, staged.manifest.size));
}

// Flushes while the handle is still open, then closes it before comparing. A wrong sum leaves the
// file in place; fetch_from discards it.
Result<> finish(Staged& staged) {
    if (auto kept = platform::flush(staged.file); !kept) return file_failure(kept);
    staged.file = {};
    if (staged.hash.digest() != staged.manifest.sha256) return fail("контрольная сумма выпуска не совпала");
    return {};
}

// Closes the handle first, since an open one can keep the file from being deleted. The file may be
// missing if begin failed early. A failed removal is only logged, because the caller already has
// the error that matters.
void discard(Staged& staged) {
    staged.file = {};
    const auto removed = platform::remove_in(staged.lease.staging, staged.name);
    if (!removed && removed.error().code != platform::missing)
        diag("повреждённый файл обновления не выметен {}: {}", staged.name, removed.error().text);
}

// What the disk gives back.
Result<> check(const Staged& staged) {
    // Opened afresh, because finish has let go of the handle used for writing.
    const auto package = platform::open_file(staged.lease.staging, staged.name);
    return package ? prove(*package, staged.manifest) : file_failure(fail(package.error()));
}

// Holds the cluster by reference, so it must not outlive it. A try with one server never continues
// what another began: each starts at offset 0 with a new file.
class Download {
public:
    Download(const Origin& origin, const Cluster& cluster, Staging staged, std::function<void(std::uint64_t)> progress)
        : pool_(origin.pool), cluster_(cluster), staged_(std::move(staged)), progress_(std::move(progress)) {}

    Task<Result<>> run() {
        std::vector<Task<Result<ControlLink>>> attempts;
        for (const auto& node : cluster_.list.nodes) attempts.push_back(connect(cluster_, node));
        // The one that answered first comes first.
        auto links = co_await all_of(std::move(attempts));
        std::vector<std::string> failures;
        bool reached = false;
        for (auto& link : links) {
            // A connection that failed goes the same way as a failed download, so its reason joins
            // the list in the final message.
            const auto done = link ? co_await fetch_from(*link) : fail(link.error());
            if (done) co_return done;
            // One open link is enough to say that the release couldn't be loaded, rather than that
            // the servers can't be reached.
            reached |= link.has_value();
            failures.push_back(done.error().text);
            link = fail("");  // closes it
        }
        const auto what = reached ? std::string("выпуск не загружен с серверов обновлений")
                                  : fmt::format("{} недоступны", sentence::update_servers);
        co_return fail(fmt::format("{}: {}", what, fmt::join(failures, "; ")));
    }

private:
    Task<Result<>> fetch_from(const ControlLink& node) {
        const auto offer = co_await release_at(node, cluster_.key, staged_->manifest.component);
        // Asked again of this very server, since it may lag behind the one that offered the
        // release or be ahead of it. A different manifest ends the try before any file is created.
        if (!offer) co_return fail(offer.error());
        if (!*offer || (*offer)->manifest != staged_->manifest)
            co_return fail("зеркало ещё не содержит выбранный выпуск");
        auto done = co_await pool_.run([staged = staged_] { return begin(*staged); });
        if (done) done = co_await receive(node);
        if (done) done = co_await pool_.run([staged = staged_] { return finish(*staged); });
        // Covers a failure in begin, receive or finish alike, so the next server finds no remains
        // under the same name.
        if (!done) co_await pool_.run([staged = staged_] { discard(*staged); });
        co_return done;
    }

    Task<Result<>> receive(const ControlLink& node) {
        const auto& manifest = staged_->manifest;
        for (std::uint64_t offset = 0; offset < manifest.size;) {
            progress_(offset);
            // The minimum is at most 262144, so the cast to 32 bits loses nothing.
            const auto wanted = std::uint32_t(std::min(manifest.size - offset, piece_size));
            auto reply = co_await node.call(wire::UpdateChunkReq{manifest.component, manifest.version, offset, wanted});
            if (!reply) co_return fail(reply.error());
            if (const auto* failure = std::get_if<wire::Failure>(&*reply)) co_return fail(failure->reason);
            auto* piece = std::get_if<wire::UpdateChunk>(&*reply);
            if (!piece) co_return link::unexpected(*reply);
            // An empty piece would keep the loop at the same offset for ever, and one that is too
            // long could run past the size in the manifest. A shorter piece is fine: the next
            // request goes on from where it ended.
            if (piece->offset != offset || piece->body.empty() || piece->body.size() > wanted)
                co_return fail("кусок выпуска не тот");
            // The offset moves on before the body is moved into the job below, after which its
            // size could no longer be relied on.
            offset += piece->body.size();
            // Awaited before the next request, so pieces enter the hash and the file in order. The
            // job owns the body and a share of Staged, and needs nothing from this coroutine while
            // it runs.
            const auto written = co_await pool_.run([staged = staged_, body = std::move(piece->body)] {
                staged->hash.add(body);
                return file_failure(platform::write_file(staged->file, body));
            });
            if (!written) co_return written;
        }
        progress_(manifest.size);
        co_return Result<>();
    }

    Pool& pool_;
    const Cluster& cluster_;
    const Staging staged_;
    const std::function<void(std::uint64_t)> progress_;
};

}  // namespace

// A success without a value means that nothing needs installing. Each failure from the version
// check on carries the manifest and says when another try makes sense.
Task<std::expected<std::optional<ReadyUpdate>, Failure>> fetch_update(
    const Origin& origin, const Cluster& cluster, std::uint8_t component, const Installed& installed,
    const std::function<void(const event::UpdateNotice&)>& tell) {
    auto release = co_await latest_update(origin, cluster, component);
    if (!release) co_return std::unexpected(Failure{release.error().text});
    event::UpdateNotice notice = no_offer(component, installed);
    if (!*release || installed.covers((*release)->manifest.version)) {
        tell(notice);
        co_return std::nullopt;
    }
    // A copy, because the release itself is moved into remember near the end.
    const auto manifest = (*release)->manifest;
    const auto failed = [&](std::string text, auto again) {
        return std::unexpected(Failure{std::move(text), manifest, again});
    };
    // What is installed neither covers the release nor counts as older than it, so there is
    // nothing this update could apply to.
    if (!installed.older_than(manifest.version))
        co_return failed(
            "Установленный компонент не найден или манифест не соответствует компоненту; установка не запускалась",
            Failure::another_night);

    const auto staged =
        co_await origin.pool.run([folder = origin.state_dir, manifest] { return prepare(folder, manifest); });
    if (!staged)
        co_return failed(
            fmt::format("Не удалось безопасно подготовить обновление. Установка не запускалась. Передайте "
                        "диагностические сведения поддержке; повторная проверка не исправляет права каталога. "
                        "Диагностика: {}",
                        staged.error().text),
            Failure::another_night);

    notice.offered = manifest.version;
    notice.size = manifest.size;
    Instant told;
    const auto tell_progress = [&](auto state, std::uint64_t percent) {
        // A new state is told at once; within a state both another percent and 250 ms are needed.
        // A step from 10 to 11 after 100 ms is dropped and not stored, so the next call still
        // compares with 10.
        if (state == notice.state && (percent == notice.progress || elapsed(told) < progress_period)) return;
        notice.state = state;
        notice.progress = std::uint8_t(percent);
        told = Clock::now();
        tell(notice);
    };
    tell_progress(event::UpdateNotice::downloading, 0);
    Download download(origin, cluster, *staged, [&](std::uint64_t done) {
        // Multiplying first keeps the integer division useful: 262144 of 614400 gives 42, not 0.
        // When another server starts over, the percent falls back.
        tell_progress(event::UpdateNotice::downloading, done * 100 / manifest.size);
    });
    if (const auto done = co_await download.run(); !done) co_return failed(done.error().text, Failure::soon);
    tell_progress(event::UpdateNotice::checking, 100);

    // Check and removal share one job, so a file that fails is gone before the failure is
    // reported.
    const auto proven = co_await origin.pool.run([staged = *staged] {
        auto proven = check(*staged);
        if (!proven) discard(*staged);
        return proven;
    });
    if (!proven) co_return failed(unproven(proven.error().text).error().text, Failure::never);
    // The update counts as ready only once it has been remembered. If that fails, the file stays
    // until the next prepare for this program clears it.
    if (const auto kept = co_await remember(origin, std::move(**release)); !kept)
        co_return failed(kept.error().text, Failure::soon);
    co_return ReadyUpdate{manifest, (*staged)->lease.folder / (*staged)->name};
}

}  // namespace qz::updates
