#include "transfer/pull_job.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "transfer/remote_disk.h"

namespace qz::transfer {

constexpr std::size_t longest_name = 30;  // the peer takes 80 characters
constexpr auto answer_limit = 2s;         // to the probe: then the peer is taken for an older one
constexpr auto opening_limit = 7s;        // the specialist waits a little longer

PullJob::PullJob(const Worker& worker, Peer peer, Report report, std::string path, std::uint32_t number, Instant now)
    : worker_(worker),
      peer_(std::move(peer)),
      report_(std::move(report)),
      number_(number),
      opening_(worker,
               [path = std::move(path)](const Stop&) -> Result<Source> {
                   const auto local = from_peer_path(path);
                   if (!local && !path.empty()) return fail("путь не принят");
                   return as_person_here.run([&] { return open_plain_source(local.value_or(Path())); });
               }),
      asked_(now) {}

void PullJob::on_reply(const File2Msg& message, Instant now) {
    if (checked_) checked_->on_reply(message, now);
}

void PullJob::refused(std::string reason) {
    refused_ = true;
    if (older_) older_->refused(std::move(reason));
}

void PullJob::excuse(Clock::duration away) {
    asked_ += away;
    if (checked_) checked_->excuse(away);
    if (older_) older_->excuse(away);
}

void PullJob::cancel() {
    if (!offered()) peer_.refuse("передача отменена");
    if (checked_) checked_->cancel();
    if (older_) older_->cancel();
}

Result<> PullJob::start(Instant now) {
    auto source = opening_.take();
    if (!source) return fail(source.error());
    source_ = std::move(*source);
    // A log may grow meanwhile: what it had goes.
    source_->read = [read = source_->read, size = source_->size](std::uint64_t from, std::size_t most) {
        return read(from, std::min<std::uint64_t>(most, size - std::min(from, size)));
    };
    asked_ = now;
    auto job = CheckedSend::create(
        worker_, peer_.checked, report_, source_->name,
        [source = *source_](const Stop& stop) -> Result<CheckedSend::Content> {
            const auto digest = hash_transfer(source.read, source.size, stop);
            if (!digest) return fail(digest.error());
            return CheckedSend::Content{source, *digest};
        },
        now);
    if (!job) return fail(job.error());
    checked_.emplace(std::move(*job));
    return {};
}

bool PullJob::step(Instant now, bool older_free) {
    if (opening_) {
        if (!opening_.ready() && now - asked_ < opening_limit) return true;
        if (auto started = opening_.ready() ? start(now) : fail("файл не открылся"); !started) {
            report_.notice(started.error().text);
            peer_.refuse(started.error().text);
            return false;
        }
    }
    if (checked_) {
        if (checked_->peer_ready() || now - asked_ < answer_limit) {
            const bool goes_on = checked_->step(now);
            if (!goes_on) tell(checked_->failure());
            return goes_on;
        }
        checked_.reset();
    }
    if (!older_ && !older_free) return true;
    if (!older_)
        older_.emplace(
            worker_, peer_.older, report_, [source = *source_]() -> Result<Source> { return source; },
            [number = number_](const Source& source) { return file_form(number, source); });
    const auto state = older_->step(now);
    if (state == OlderSend::State::failed && !refused_) tell(older_->failure());
    return state == OlderSend::State::sending;
}

void PullJob::tell(const std::string& failure) {
    if (!failure.empty()) peer_.refuse(fmt::format("{}: {}", first_chars(source_->name, longest_name), failure));
}

}  // namespace qz::transfer
