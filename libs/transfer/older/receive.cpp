#include "transfer/older/receive.h"

#include <fmt/chrono.h>

#include "base/local_time.h"
#include "base/text.h"
#include "channel/sentences.h"
#include "platform/random.h"

namespace qz::transfer {

namespace {

constexpr std::size_t most_offers = 64;  // of older peers in one session
constexpr int confirm_every = 16;        // pieces

constexpr std::string_view not_written = "Файл не записался";
constexpr char session_full[] = "предел приёма файлов за сеанс исчерпан";

// Why a file of this size can't come; null when it can.
const char* refusal(Intake& intake, std::uint64_t size) {
    if (!size || size > intake.terms().size) return size_refused;
    if (intake.has_room(size)) return nullptr;
    intake.tell_limit();
    return session_full;
}

// Nobody else can make it first.
std::string new_folder() {
    return fmt::format("{:%Y-%m-%d_%H-%M-%S}-{}", local_time(),
                       to_hex(platform::random_bytes<4>().value_or(ByteArray<4>())));
}

}  // namespace

Result<> Arrival::add(Intake& intake, std::uint64_t offset, ByteView piece, Instant now) {
    if (auto state = file.state(); !state) return state;
    if (!intake.terms().files) return fail("приём файлов отозван");
    if (piece.empty() || offset > progress.size() || piece.size() > progress.size() - offset)
        return fail("кусок вне границ");
    auto added = chunks.add(offset, piece, [&](ByteView next) -> Result<> {
        if (!intake.has_room(next.size())) {
            intake.tell_limit();
            return fail(session_full);
        }
        intake.received += next.size();
        file.append(next);
        return {};
    });
    progress.reached(done(), now);
    return added;
}

std::optional<proto::disk::Ahead> Arrival::ahead(Instant now) {
    auto parts = chunks.ahead(now);
    if (parts.empty()) return {};
    return proto::disk::Ahead{progress.name(), std::move(parts)};
}

Publishing::Publishing(Arrival arrival, bool keep)
    : progress_(std::move(arrival.progress)),
      path_(std::move(arrival.file).finish([name = progress_.name(), keep](Staged& staged, const auto&, const Stop&) {
          auto path = staged.publish(name);
          if (!path && keep) staged.keep();
          return path;
      })) {}

Result<Path> Publishing::take(const Intake& intake) {
    auto path = path_.take();
    if (path) progress_.succeeded();
    intake.report.log(path ? path->filename().string() : name(), size(), path.has_value());
    return path;
}

// Uploads

void OlderUploadReceiver::drop(std::string_view reason) {
    intake_.report.log(arrival_->progress.name(), arrival_->progress.size(), false);
    arrival_.reset();
    intake_.report.notice(std::string(not_written));
    reply_(proto::disk_fail(reason));
}

void OlderUploadReceiver::on(const proto::disk::Aim& message, Instant now) {
    // Asked again: the answer was lost.
    if (arrival_ && !arrival_->done() && arrival_->progress.name() == proto::file_name(message.name) &&
        arrival_->progress.size() == message.size && folder_ == message.folder)
        return answer(arrival_->ack());
    arrival_.reset();
    settled_ = false;
    laid_down_.reset();
    folder_ = message.folder;
    if (!intake_.terms().files) return answer(proto::disk::Deny{});
    if (const auto* why = refusal(intake_, message.size)) return reply_(proto::disk_fail(why));
    auto rights = intake_.rights();
    rights.of_person_here = true;  // never this service's own
    arrival_.emplace(intake_, IncomingFile(intake_.worker, find_place_(message.folder), rights),
                     proto::file_name(message.name), message.size, now);
    answer(proto::disk::Have{arrival_->progress.name(), 0});
}

void OlderUploadReceiver::on(const proto::disk::Data& message, Instant now) {
    if (!arrival_ || arrival_->file.behind()) return;
    if (auto added = arrival_->add(intake_, message.offset, message.bytes, now); !added)
        return drop(added.error().text);
    answer(arrival_->ack());
    if (auto ahead = arrival_->ahead(now)) answer(*ahead);
}

void OlderUploadReceiver::on(const proto::disk::Done&) {
    if (arrival_ && arrival_->whole()) {
        publishing_.emplace_back(std::move(*arrival_));
        arrival_.reset();
        settled_ = true;
    } else if (arrival_) {
        drop(not_written);
    } else if (laid_down_) {
        answer(*laid_down_);
    } else if (!settled_) {
        reply_(proto::disk_fail(not_written));  // its start was lost, or the answer to that
    }
}

void OlderUploadReceiver::step() {
    if (arrival_)
        if (auto state = arrival_->file.state(); !state) drop(state.error().text);
    for (; !publishing_.empty() && publishing_.front().ready(); publishing_.pop_front()) {
        auto& file = publishing_.front();
        const auto path = file.take(intake_);
        intake_.report.notice(path ? std::string(sentence::file_lies) + path->string() : std::string(not_written));
        // An answer would be taken for one about the upload that has begun since.
        if (!settled_ || publishing_.size() > 1) continue;
        settled_ = path.has_value();
        if (path)
            answer(laid_down_.emplace(file.name(), file.size()));
        else
            reply_(proto::disk_fail(path.error().text));
    }
}

// The old file channel

void OlderFileReceiver::on(const proto::file::Offer& message, Instant now) {
    start(message.id, message.name, message.size, false, now);
}
void OlderFileReceiver::on(const proto::file::ShelfOffer& message, Instant now) {
    start(message.id, message.name, message.size, true, now);
}

void OlderFileReceiver::start(std::uint32_t id, const std::string& name, std::uint64_t size, bool for_clipboard,
                              Instant now) {
    if (arrival_ && id_ == id && arrival_->progress.name() == proto::file_name(name))
        return confirm_(arrival_->ack());  // asked again: the answer was lost
    arrival_.reset();
    if (settled_ == id) settled_.reset();  // else an end of that file may still come, and means nothing for this one
    laid_down_.reset();
    id_ = id;
    for_clipboard_ = for_clipboard;
    if (!intake_.terms().files) return reply_(proto::file::Deny{});
    if (const auto* why = refusal(intake_, size)) return refuse(why);
    if (for_clipboard && folder_.empty()) {
        folder_ = new_folder();
        shelf_ = new_shelf_();
    }
    arrival_.emplace(intake_, intake_.new_file(for_clipboard ? folder_ : ""), proto::file_name(name), size, now);
    confirm_(proto::disk::Have{arrival_->progress.name(), 0});
}

// A Deny says no reason.
void OlderFileReceiver::refuse(std::string_view reason) const {
    confirm_(proto::disk::Fail{std::string(first_chars(reason, 80))});
    reply_(proto::file::Deny{});
}

void OlderFileReceiver::drop(std::string_view reason) {
    arrival_.reset();
    intake_.report.notice(std::string(reason));
    refuse(reason);
}

void OlderFileReceiver::on(const proto::file::Chunk& message, Instant now) {
    if (!arrival_ || message.id != id_ || arrival_->file.behind()) return;
    if (auto added = arrival_->add(intake_, message.offset, message.data, now); !added) return drop(added.error().text);
    confirm_(arrival_->ack());
    if (auto ahead = arrival_->ahead(now)) confirm_(*ahead);
}

void OlderFileReceiver::on(const proto::file::End& message) {
    if (message.id == settled_) {
        if (laid_down_) confirm_(*laid_down_);
        return;
    }
    if (message.id == id_ && arrival_ && arrival_->whole()) {
        publishing_.push_back({id_, Publishing(std::move(*arrival_)), for_clipboard_});
        arrival_.reset();
        settled_ = id_;
        laid_down_.reset();
        return;
    }
    // A part of it was lost, or its start, or the answer to that.
    if (arrival_) return drop(not_written);
    reply_(proto::file::Deny{});
}

void OlderFileReceiver::on(const proto::disk::Abort& message) {
    const auto name = proto::file_name(message.name);
    if (!arrival_ || arrival_->progress.name() != name) return;
    arrival_.reset();
    intake_.report.notice(fmt::format("Передача отменена второй стороной: {}", name));
}

void OlderFileReceiver::step() {
    if (arrival_)
        if (auto state = arrival_->file.state(); !state) drop(state.error().text);
    while (!publishing_.empty() && publishing_.front().file.ready()) {
        auto& [id, file, for_clipboard] = publishing_.front();
        const auto path = file.take(intake_);
        if (path) {
            const proto::disk::Have have{file.name(), file.size()};
            if (settled_ == id) laid_down_ = have;
            confirm_(have);
        }
        intake_.report.notice(path ? (for_clipboard ? "Буфер: " : std::string(sentence::file_lies)) + path->string()
                                   : path.error().text);
        if (path && for_clipboard) on_shelf_.push_back(*path);
        if (!path) {
            refuse(path.error().text);
            if (settled_ == id) settled_.reset();
        }
        publishing_.pop_front();
    }
    if (shelf_done_ && publishing_.empty()) {
        shelf_done_ = false;
        const auto folder = std::exchange(folder_, {});
        if (!on_shelf_.empty())
            shelf_(std::exchange(on_shelf_, {}));
        else if (!folder.empty())  // what was to lie there hasn't come
            intake_.worker([folder = intake_.folder / folder] {
                std::error_code ignored;
                std::filesystem::remove(folder, ignored);
            });
    }
}

// Offers of older peers

void OlderOfferReceiver::answer(const std::optional<Bytes>& payload) const {
    if (payload) reply_(*payload);
}

bool OlderOfferReceiver::arrives(const std::string& name) const {
    return arrival_ && arrival_->progress.name() == proto::file_name(name);
}

void OlderOfferReceiver::on(const proto::disk::FileStart& message, Instant now) {
    const auto name = proto::file_name(message.name);
    if (arrives(name)) {
        if (message.size == arrival_->progress.size()) return answer(proto::disk_have(name, arrival_->done()));
        return reply_(proto::disk_fail("размер передаваемого файла изменился"));
    }
    auto place = intake_.place.take();
    if (!place) return reply_(proto::disk_fail("другой файл ещё принимается"));
    if (names_.size() == most_offers || names_.contains(name))
        return reply_(proto::disk_fail("старый протокол: повтор имени; нужен новый сеанс"));
    if (!intake_.terms().files) return reply_(proto::pack<proto::DiskMsg>(proto::disk::Deny{}));
    if (refusal(intake_, message.size)) return reply_(proto::disk_fail("файл не принят"));

    names_.insert(name);
    place_ = std::move(place);
    unconfirmed_ = 0;
    intake_.report.notice("Старый протокол: приём с нуля без проверки SHA и commit-подтверждения");
    arrival_.emplace(intake_, intake_.new_file(), name, message.size, now);
    answer(proto::disk_have(name, 0));
}

void OlderOfferReceiver::on(const proto::disk::FileData& message, Instant now) {
    if (!arrives(message.name) || arrival_->file.behind()) return;
    const auto before = arrival_->done();
    if (auto added = arrival_->add(intake_, message.offset, message.bytes, now); !added) return drop();
    // What came in order is confirmed now and then, all else at once.
    if (message.offset == before && ++unconfirmed_ < confirm_every) return;
    unconfirmed_ = 0;
    answer(proto::disk_ack(message.name, arrival_->done()));
}

void OlderOfferReceiver::on(const proto::disk::FileEnd& message) {
    if (!arrives(message.name) || !arrival_->whole()) return;
    publishing_.emplace(std::move(*arrival_), true);
    arrival_.reset();
}

void OlderOfferReceiver::on(const proto::disk::Abort& message) {
    if (!arrives(message.name)) return;
    revoke();
    intake_.report.notice(fmt::format("Передача отменена второй стороной: {}", proto::file_name(message.name)));
}

void OlderOfferReceiver::revoke() {
    arrival_.reset();
    place_.reset();
}

void OlderOfferReceiver::drop() {
    const auto name = arrival_->progress.name();
    revoke();
    intake_.report.notice("Кусок файла не принят");
    answer(proto::disk_abort(name));
}

void OlderOfferReceiver::step() {
    if (arrival_ && !arrival_->file.state()) drop();
    if (!publishing_ || !publishing_->ready()) return;
    const auto path = publishing_->take(intake_);
    const auto name = publishing_->name();
    const auto size = publishing_->size();
    publishing_.reset();
    place_.reset();
    intake_.report.notice(path ? std::string(sentence::file_lies) + path->string() : std::string(not_written));
    if (path) return answer(proto::disk_ack(name, size));
    reply_(proto::disk_fail("файл не опубликован; частичный файл сохранён"));
    answer(proto::disk_abort(name));
}

}  // namespace qz::transfer
