#include "transfer/checked/receive.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "channel/sentences.h"
#include "transfer/archive.h"
#include "transfer/source.h"

namespace qz::transfer {

using namespace proto::file2;

namespace {

constexpr auto silence_limit = 60s;  // between two chunks
constexpr auto given_up_after = 3s;  // a silence after which the peer may begin another file
constexpr auto reading_limit = 60s;  // until a file that was announced is offered, as older peers have it
constexpr std::size_t most_receipts = 64;
constexpr std::string_view cancelled = "передача отменена";

Fail failure(const Id& id, std::string_view reason) { return {id, std::string(first_bytes(reason, 160))}; }

}  // namespace

void CheckedReceiver::on_message(const File2Msg& message, Instant now) {
    std::visit([&](const auto& any) { on(any, now); }, message);
}

CheckedReceiver::Receipt* CheckedReceiver::receipt(const Id& id) {
    const auto found = std::ranges::find(receipts_, id, &Receipt::id);
    return found == receipts_.end() ? nullptr : &*found;
}

// The oldest that is settled gives way to it: only one at a time isn't.
CheckedReceiver::Receipt& CheckedReceiver::new_receipt(const Id& id, Announced file) {
    if (receipts_.size() == most_receipts)
        receipts_.erase(std::ranges::find_if(receipts_, [](const auto& known) { return known.final.has_value(); }));
    return receipts_.emplace_back(Receipt{id, std::move(file), {}, {}});
}

bool CheckedReceiver::expects_one(Instant now) const {
    const auto was_offered = [this](const Receipt& known) { return known.id == probed_->id; };
    return busy() ||
           (awaits_offer_ && now - probed_->at < reading_limit && std::ranges::none_of(receipts_, was_offered));
}

// The one that may be sent now, if it is this.
CheckedReceiver::Receipt* CheckedReceiver::arriving(const Id& id) {
    auto* known = receive_ && receive_->id == id ? receipt(id) : nullptr;
    return known && known->progress ? known : nullptr;
}

void CheckedReceiver::refuse(const Id& id, std::string_view reason) { reply_(failure(id, reason)); }

// The final answer of a transfer, unless it has one.
void CheckedReceiver::fail_transfer(const Id& id, std::string_view reason) {
    auto* known = receipt(id);
    if (!known) return refuse(id, reason);
    if (!known->final) {
        settle(*known, failure(id, reason));
        intake_.report.notice(fmt::format("Файл {}: {}", known->file.name, reason));
    }
    reply_(*known->final);
}

void CheckedReceiver::settle(Receipt& receipt, const Fail& failure) {
    receipt.final = failure;
    if (!receipt.progress) intake_.report.progress({receipt.file.name, 0, receipt.file.size, true, false, 0, 0});
    receipt.progress.reset();
}

void CheckedReceiver::on(const Probe& message, Instant now) {
    probed_ = {message.id, now};
    awaits_offer_ = true;
    reply_(Ready{message.id});
}

void CheckedReceiver::on(const Offer& message, Instant now) {
    on_offer(message.id, {message.name, message.size, message.sha256, {}}, now);
}
void CheckedReceiver::on(const FolderOffer& message, Instant now) {
    on_offer(message.id, {message.name, message.size, message.sha256, message.files}, now);
}

void CheckedReceiver::on_offer(const Id& id, Announced file, Instant now) {
    if (const auto* known = receipt(id)) {
        if (!known->file.name.empty() && known->file != file) return refuse(id, "идентичность передачи изменилась");
        if (known->final) return reply_(*known->final);
        if (arriving(id)) reply_(Have{id, receive_->chunks.done()});
        return;
    }
    const auto& accepted = new_receipt(id, std::move(file)).file;
    if (const auto* reason = refusal(accepted)) return fail_transfer(id, reason);
    // Whoever still sends repeats himself sooner. An older peer says only once that he has given up.
    if (receive_ && now - receive_->active >= given_up_after) {
        const auto last = receive_->id;
        receive_.reset();
        fail_transfer(last, cancelled);
    }
    auto place = intake_.place.take();
    if (!place) return fail_transfer(id, "другой файл ещё принимается");
    receive_.emplace(Receive{id, std::move(place), intake_.new_file(), {}, now});
}

const char* CheckedReceiver::refusal(const Announced& file) const {
    const auto terms = intake_.terms();
    // Of a folder the limit holds for each file in it.
    if (!terms.size || (!file.files && file.size > terms.size)) return size_refused;
    if (!gate_()) return "Передача файлов к этому ПК запрещена его владельцем";
    if (!probed_ || !terms.checked) return "файлы запрещены или нет Probe";
    if (!intake_.has_room(file.size)) return "квота приёма исчерпана";
    return nullptr;
}

// The peer goes on with what it may not send any more.
void CheckedReceiver::take_back(const Id& id, Instant now) {
    if (check_ && check_->id == id) return step_check(now);  // it may have been published already
    if (receive_ && receive_->id == id) receive_.reset();
    fail_transfer(id, "приём файлов отозван");
}

void CheckedReceiver::on(const Chunk& message, Instant now) {
    const auto& id = message.id;
    if (const auto* known = receipt(id); known && known->final) return reply_(*known->final);
    if (!intake_.terms().checked) return take_back(id, now);
    auto* known = arriving(id);
    if (!known) return;
    const auto size = known->file.size;
    if (message.offset > size || message.data.size() > size - message.offset) {
        receive_.reset();
        return fail_transfer(id, "кусок вне границ");
    }
    receive_->active = now;
    if (receive_->file.behind()) return;  // it will be sent again

    const auto taken = receive_->chunks.add(message.offset, message.data, [&](ByteView data) -> Result<> {
        if (!intake_.has_room(data.size())) return qz::fail("квота приёма исчерпана");
        intake_.received += data.size();
        receive_->file.append(data);
        return {};
    });
    if (!taken) {
        receive_.reset();
        return fail_transfer(id, taken.error().text);
    }
    known->progress->reached(receive_->chunks.done(), now);
    reply_(Ack{id, receive_->chunks.done()});
    if (auto parts = receive_->chunks.ahead(now); !parts.empty()) reply_(Ahead{id, std::move(parts)});
}

void CheckedReceiver::on(const Commit& message, Instant now) {
    const auto& id = message.id;
    if (const auto* known = receipt(id); known && known->final) return reply_(*known->final);
    if (!intake_.terms().checked) return take_back(id, now);
    const auto* known = arriving(id);
    if (!known) return;
    if (receive_->chunks.done() < known->file.size) return reply_(Ack{id, receive_->chunks.done()});
    start_check(now);
}

void CheckedReceiver::start_check(Instant now) {
    const auto check = [file = receipt(receive_->id)->file, folder = intake_.folder, limit = intake_.terms().size](
                           Staged& staged, const Digest& sha256, const Stop& stop) -> Result<Path> {
        if (sha256 != file.sha256) return qz::fail("SHA-256 не совпал");
        if (!file.files) return staged.publish(file.name, stop);

        auto unpacked = Staged::folder(folder);
        if (!unpacked) return qz::fail(unpacked.error());
        if (auto done = unpack_folder(staged.handle(), unpacked->handle(), {*file.files, limit}, stop); !done)
            return qz::fail(done.error());
        Staged(std::move(staged));  // else it would be flushed with the folder
        return unpacked->publish(file.name, stop);
    };
    check_.emplace(Check{receive_->id, std::move(receive_->place), now, std::move(receive_->file).finish(check)});
    receive_.reset();
}

void CheckedReceiver::on(const Cancel& message, Instant now) {
    const auto& id = message.id;
    if (check_) step_check(now);  // it may have been published already
    const auto* known = receipt(id);
    if (!known) new_receipt(id, {}).final = failure(id, cancelled);
    if (!known || known->final) return;
    if (receive_ && receive_->id == id) receive_.reset();
    if (check_ && check_->id == id) check_.reset();
    fail_transfer(id, cancelled);
}

void CheckedReceiver::step(Instant now) {
    if (receive_) step_receive(now);
    if (check_) step_check(now);
}

void CheckedReceiver::step_receive(Instant now) {
    const auto id = receive_->id;
    auto& known = *receipt(id);
    const auto state = receive_->file.state();
    if (!intake_.terms().checked || now - receive_->active >= silence_limit) {
        receive_.reset();
        fail_transfer(id, "приём отозван или истёк срок");
    } else if (!state) {
        receive_.reset();
        fail_transfer(id, known.progress ? state.error().text : "частичный файл не создан");
    } else if (!known.progress && receive_->file.created()) {
        known.progress.emplace(intake_.report, known.file.name, known.file.size, now);
        reply_(Have{id, 0});
    }
}

void CheckedReceiver::step_check(Instant now) {
    const auto id = check_->id;
    auto& known = *receipt(id);
    if (check_->published.ready()) {
        const auto published = check_->published.take();
        check_.reset();
        intake_.report.log(published ? published->filename().string() : known.file.name, known.file.size,
                           published.has_value());
        if (!published) return fail_transfer(id, published.error().text);
        known.progress->succeeded();
        intake_.report.notice(std::string(sentence::file_lies) + published->string());
        known.final = Published{id, known.file.size, known.file.sha256};
        reply_(*known.final);
    } else if (!intake_.terms().checked || now - check_->started >= check_limit(known.file.size)) {
        check_.reset();
        fail_transfer(id, "проверка отозвана или истёк срок");
    }
}

void CheckedReceiver::end() {
    if (check_) step_check(Clock::now());  // it may have been published already
    const auto end = [&](auto& running) {
        if (!running) return;
        const auto id = running->id;
        running.reset();
        fail_transfer(id, session_closed);
    };
    end(receive_);
    end(check_);
}

void CheckedReceiver::revoke() {
    const auto end = [&](auto& running) {
        if (!running) return;
        settle(*receipt(running->id), failure(running->id, "приём отозван сменой политики размера"));
        running.reset();
    };
    end(receive_);
    end(check_);
}

}  // namespace qz::transfer
