#include "transfer/pull_job.h"

#include "transfer/remote_disk.h"

namespace qz::transfer {

constexpr auto answer_limit = 2s;  // to the probe: then the peer is taken for an older one

PullJob::PullJob(const Worker& worker, Peer peer, Report report, std::string path, std::uint32_t number, Instant now)
    : worker_(worker),
      peer_(std::move(peer)),
      report_(std::move(report)),
      number_(number),
      opening_(worker,
               [path = std::move(path)](const std::stop_token&) -> Result<Source> {
                   const auto local = from_peer_path(path);
                   if (!local && !path.empty()) return fail("путь не принят");
                   return as_person_here.run([&] { return open_plain_source(local.value_or(Path())); });
               }),
      asked_(now) {}

void PullJob::on_reply(const File2Msg& message, Instant now) {
    if (checked_) checked_->on_reply(message, now);
}

void PullJob::refused(std::string reason) {
    if (older_) older_->refused(std::move(reason));
}

void PullJob::cancel() {
    if (checked_) checked_->cancel();
    if (older_) older_->cancel();
}

Result<> PullJob::start(Instant now) {
    auto source = opening_.take();
    if (!source) return fail(source.error());
    source_ = std::move(*source);
    asked_ = now;
    auto job = CheckedSend::create(
        worker_, peer_.checked, report_, source_->name,
        [source = *source_](const std::stop_token& stop) -> Result<CheckedSend::Content> {
            const auto digest = hash_transfer(source.read, source.size, stop);
            if (!digest) return fail(digest.error());
            return CheckedSend::Content{source, *digest};
        },
        now);
    if (!job) return fail(job.error());
    checked_.emplace(std::move(*job));
    return {};
}

bool PullJob::step(Instant now) {
    if (opening_) {
        if (!opening_.ready()) return true;
        if (auto started = start(now); !started) {
            report_.notice(started.error().text);
            peer_.refuse(started.error().text);
            return false;
        }
    }
    if (checked_) {
        if (checked_->peer_ready() || now - asked_ < answer_limit) return checked_->step(now);
        checked_.reset();
    }
    if (!older_)
        older_.emplace(
            worker_, peer_.older, report_, [source = *source_]() -> Result<Source> { return source; },
            [number = number_](const Source& source) { return file_form(number, source); });
    return older_->step(now) == OlderSend::State::sending;
}

}  // namespace qz::transfer
