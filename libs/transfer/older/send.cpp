#include "transfer/older/send.h"

#include <fmt/format.h>

#include <algorithm>

#include "proto/disk.h"
#include "transfer/remote_disk.h"

namespace qz::transfer {

namespace {

constexpr auto repeat_start = 200ms;                        // without an answer
constexpr auto confirm_limit = 600ms;                       // later the receiver is taken for an older one
constexpr auto standstill_limit = 10s, laying_limit = 60s;  // before and after the end
constexpr std::size_t pieces_a_turn = 32;
constexpr auto turn_period = 40ms;
constexpr Clock::duration refusal_limit = 2s;   // how long after the end a refusal is awaited
constexpr Clock::duration brief_limit = 500ms;  // the wait for one who never said a word: the end goes twice
constexpr auto repeat_end = 400ms;              // the receiver needs the end to publish the file, and one may get lost
constexpr std::size_t upload_piece = 600;
constexpr int most_tries = 3;

}  // namespace

OlderForm file_form(std::uint32_t number, const Source& source) {
    using namespace proto::file;
    return {.numbered = true,
            .piece_size = max_chunk,
            .start = proto::pack<proto::FileMsg>(Offer{number, source.name, std::uint32_t(source.size)}),
            .piece =
                [number](std::uint32_t offset, ByteView piece) {
                    return proto::pack<proto::FileMsg>(Chunk{number, offset, Bytes(piece.begin(), piece.end())});
                },
            .end = proto::pack<proto::FileMsg>(End{number}),
            .cancel = proto::disk_abort(source.name)};
}

OlderForm upload_form(const std::string& remote_folder, const Source& source) {
    using namespace proto::disk;
    return {.piece_size = upload_piece,
            .start = proto::disk_aim(remote_folder, source.name, source.size),
            .piece =
                [](std::uint32_t offset, ByteView piece) {
                    return proto::pack<proto::DiskMsg>(Data{offset, Bytes(piece.begin(), piece.end())});
                },
            .end = proto::pack<proto::DiskMsg>(Done{}),
            .cancel = proto::pack<proto::DiskMsg>(Cancel{})};
}

OlderSend::OlderSend(const Worker& worker, Peer peer, const Report& report, Open open, Form form)
    : worker_(worker),
      peer_(std::move(peer)),
      report_(report),
      make_form_(std::move(form)),
      opening_(worker, [open = std::move(open)](const Stop&) { return open(); }) {}

OlderSend::State OlderSend::step(Instant now) {
    if (!refusal_ && !flow_ && turn_ && now - *turn_ < turn_period) return State::sending;
    turn_ = now;
    const auto state = advance(now);
    if (state && *state == State::sending) return *state;
    if (state) {
        progress_->succeeded();
    } else {
        failure_ = state.error().text;
        if (!refusal_) {
            report_.notice(source_ ? fmt::format("Файл {}: {}", source_->name, failure_) : failure_);
            cancel();
        }
        progress_.reset();
    }
    if (source_) report_.log(source_->name, source_->size, state.has_value());
    return state.value_or(State::failed);
}

void OlderSend::excuse(Clock::duration away) {
    if (!turn_) return;  // nothing has begun yet
    started_ += away;
    moved_ += away;
    if (heard_) *heard_ += away;
    if (ended_) *ended_ += away;
}

void OlderSend::cancel() {
    if (progress_ && form_.cancel && peer_.cancel) peer_.cancel(*form_.cancel);
    progress_.reset();
}

Result<OlderSend::State> OlderSend::advance(Instant now) {
    if (refusal_) return fail(*refusal_);
    if (laid_down_) return State::sent;
    if (opening_ && !opening_.ready()) {
        if (moved_ == Instant()) moved_ = now;
        if (now - moved_ >= standstill_limit) return fail("файл не открылся");
        return State::sending;
    }
    if (opening_) {
        auto source = opening_.take();
        if (!source) return fail(source.error());
        form_ = make_form_(source_.emplace(std::move(*source)));
        moved_ = now;
    }
    const bool under_way = !ended_ || (flow_ && !flow_->done());
    const bool unread = flow_ ? flow_->waits_for_disk() : reading_ && !reading_.ready();
    if (under_way && now - moved_ >= standstill_limit)
        return fail(unread ? "файл не прочитался" : flow_ ? "подтверждения байтов не получены" : "файл не ушёл");
    if (!progress_) {
        if (form_.start && !peer_.room()) return State::sending;
        if (!form_.start || !peer_.send(*form_.start)) return fail("файл не начался");
        progress_.emplace(report_, source_->name, source_->size, now);
        started_ = start_sent_ = moved_ = now;
    }
    if (flow_) return send_confirmed(now);
    if (!silent_ && !sent_ && may_confirm(now)) return State::sending;
    if (form_.count && !before_) {
        before_ = form_.count();
        if (!before_) return State::sending;
        moved_ = now;
    }
    if (reading_.ready()) {
        auto block = reading_.take();
        if (!block) return fail("файл не прочитался");
        block_ = std::move(*block);
        block_done_ = 0;
    }
    const auto before = sent_;
    if (auto done = send_pieces(now); !done) return fail(done.error());
    // The end goes in a turn of its own, so that it doesn't overtake the last pieces.
    if (sent_ == source_->size) return sent_ == before ? finish(now) : State::sending;
    if (block_done_ == block_.size() && !reading_) read_on();
    return State::sending;
}

// Asks again meanwhile. The time counts from the peer's first sign of life after the start: while the road is away,
// nobody answers.
bool OlderSend::may_confirm(Instant now) {
    if (now - start_sent_ < repeat_start) return true;
    if (!heard_ && peer_.heard() >= started_ + repeat_start) heard_ = now;
    if (heard_ && now - *heard_ >= confirm_limit) return false;
    if (peer_.send(*form_.start)) start_sent_ = now;
    return true;
}

void OlderSend::confirmed(const proto::disk::Have& answer, Instant now) {
    if (!progress_) return;
    if (!flow_ && answer.bytes) {  // about the file before, since nothing was said about the start of this one
        if (ended_ && !form_.numbered) refused("файл не начался");
        return;
    }
    if (answer.name != source_->name) return;
    laid_down_ = laid_down_ || (ended_ && answer.bytes == source_->size);
    on_bytes(answer.bytes, now);
}

void OlderSend::confirmed(const proto::disk::Ack& answer, Instant now) {
    if (progress_ && answer.name == source_->name) on_bytes(answer.bytes, now);
}

void OlderSend::confirmed(const proto::disk::Ahead& answer, Instant now) {
    if (flow_ && answer.name == source_->name) flow_->on_ahead(answer.parts, now);
}

void OlderSend::on_bytes(std::uint64_t bytes, Instant now) {
    // What went out before the first confirmation is confirmed, too.
    if (!flow_ || bytes > flow_->sent()) {
        if (bytes > sent_) return;
        flow_.emplace(worker_, *source_, form_.piece_size, bytes);
        moved_ = now;
    }
    const auto before = flow_->confirmed();
    flow_->on_confirmed(bytes, now);
    if (flow_->confirmed() > before) moved_ = now;
}

Result<OlderSend::State> OlderSend::send_confirmed(Instant now) {
    progress_->reached(flow_->confirmed(), now);
    if (flow_->done()) return finish(now);
    const auto done = flow_->step(
        peer_.room(),
        [&](std::uint64_t offset, ByteView piece) { return peer_.send(form_.piece(std::uint32_t(offset), piece)); },
        now);
    if (!done) return fail("файл не прочитался");
    return State::sending;
}

Result<> OlderSend::send_pieces(Instant now) {
    for (auto room = peer_.room(); room && block_done_ < block_.size(); --room) {
        const auto piece = ByteView(block_).subspan(block_done_);
        const auto size = std::min(piece.size(), form_.piece_size);
        if (!peer_.send(form_.piece(std::uint32_t(sent_), piece.first(size)))) return fail("файл не ушёл");
        block_done_ += size;
        sent_ += size;
        moved_ = now;
    }
    progress_->reached(sent_, now);
    return {};
}

void OlderSend::read_on() {
    const auto size = std::min<std::uint64_t>(source_->size - sent_, pieces_a_turn * form_.piece_size);
    reading_ = {worker_, [read = source_->read, from = sent_, size](const Stop&) -> Result<Bytes> {
                    auto block = read(from, size);
                    if (block && block->size() < size) return fail("файл стал короче");
                    return block;
                }};
}

Result<OlderSend::State> OlderSend::finish(Instant now) {
    // Silence says something only while the peer is there.
    const bool may_refuse = ended_ && !flow_ && peer_.heard() >= *ended_;
    if (may_refuse && now - *ended_ >= (silent_ ? brief_limit : refusal_limit)) return look_for_it(now);
    if (ended_ && now - *ended_ >= laying_limit) return fail("публикация не подтверждена: результат неизвестен");
    if ((!ended_ || now - end_sent_ >= repeat_end) && peer_.room() && peer_.send(form_.end)) {
        end_sent_ = now;
        if (!ended_) ended_ = now;
    }
    return State::sending;
}

// Who has lost a piece may have dropped it without a word.
Result<OlderSend::State> OlderSend::look_for_it(Instant now) {
    if (!form_.count) return State::sent;
    const auto found = form_.count();
    if (!found) return State::sending;
    if (found->files > before_->files || !found->all || !before_->all) return State::sent;
    if (tries_++ == most_tries) return fail("не дошёл");
    if (!peer_.send(*form_.start)) return fail("файл не ушёл");
    started_ = start_sent_ = moved_ = now;
    heard_.reset();
    sent_ = block_done_ = 0;
    block_.clear();
    ended_.reset();
    progress_->reached(0, now);
    return State::sending;
}

OlderSend put_job(const Worker& worker, OlderSend::Peer peer, const Report& report, const PutFile& file,
                  ListFolder list) {
    const auto open = [file]() -> Result<Source> {
        if (!is_peer_path(file.remote_folder)) return fail("Сначала откройте папку");
        auto source = file.rights.run([&] { return open_plain_source(file.local_file); });
        if (source && !upload_form(file.remote_folder, *source).start) return fail("имя не принято");
        return source;
    };
    const auto form = [folder = file.remote_folder, list = std::move(list)](const Source& source) {
        auto form = upload_form(folder, source);
        form.count = [list, size = source.size]() -> std::optional<OlderForm::Found> {
            const auto found = list();
            if (!found) return {};
            const auto& rows = found->rows;
            const auto files =
                std::ranges::count_if(rows, [&](const auto& row) { return !row.dir && row.size == size; });
            return OlderForm::Found{std::size_t(files), rows.size() < most_rows};
        };
        return form;
    };
    return {worker, std::move(peer), report, open, form};
}

}  // namespace qz::transfer
