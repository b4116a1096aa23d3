#include "transfer/checked/send.h"

#include <fmt/format.h>

#include "base/text.h"
#include "platform/random.h"
#include "transfer/archive.h"

namespace qz::transfer {

using namespace proto::file2;

namespace {

constexpr auto repeat_after = 400ms;   // a question without an answer
constexpr auto answer_limit = 10s;     // to the probe, to the offer, and between two confirmations
constexpr auto prepare_limit = 60s;    // for packing and reading the source, while neither gets on
constexpr auto later_than_peer = 10s;  // with the question whether it was published

}  // namespace

Result<CheckedSend> CheckedSend::create(const Worker& worker, Peer peer, Report report, std::string name,
                                        Prepare prepare, Instant now) {
    const auto id = platform::random_bytes<16>();
    if (!id) return fail(id.error());
    return CheckedSend(worker, std::move(peer), std::move(report), std::move(name), *id, std::move(prepare), now);
}

CheckedSend::CheckedSend(const Worker& worker, Peer peer, Report report, std::string name, const Id& id,
                         Prepare prepare, Instant now)
    : worker_(worker),
      peer_(std::move(peer)),
      report_(std::move(report)),
      name_(std::move(name)),
      id_(id),
      preparing_(worker, std::move(prepare)),
      started_(now),
      progressed_(now) {}

void CheckedSend::on_reply(const File2Msg& message, Instant now) {
    if (std::visit([](const auto& any) { return any.id; }, message) != id_) return;
    if (std::holds_alternative<Ready>(message)) answers_.ready = true;
    if (const auto* have = std::get_if<Have>(&message); have && answers_.ready) answers_.have = have->bytes;
    if (const auto* ack = std::get_if<Ack>(&message); ack && accepted_) confirm(ack->bytes, now);
    if (const auto* ahead = std::get_if<Ahead>(&message); ahead && accepted_) flow_->on_ahead(ahead->parts, now);
    if (std::holds_alternative<Published>(message) || std::holds_alternative<Fail>(message)) answers_.final = message;
}

bool CheckedSend::step(Instant now) {
    const auto done = advance(now);
    if (done && *done == Step::go_on) return true;
    // Once the peer was asked to publish, the outcome is up to it.
    if (!done && !confirmed_) peer_.send(Cancel{id_});
    end(done.has_value());
    if (!done && !peer_told_) failure_ = done.error().text;
    report_.notice(done ? fmt::format("Файл ушёл: {}", name_) : fmt::format("Файл {}: {}", name_, done.error().text));
    return false;
}

void CheckedSend::excuse(Clock::duration away) {
    started_ += away;
    progressed_ += away;
    if (confirmed_) *confirmed_ += away;
}

void CheckedSend::cancel() {
    peer_.send(Cancel{id_});
    end(false);
}

void CheckedSend::end(bool ok) {
    const auto size = content_ ? content_->source.size : 0;
    if (!progress_) report_.progress({name_, 0, 0, true, false, 0, 0});
    if (progress_ && ok) progress_->succeeded();
    progress_.reset();
    report_.log(name_, size, ok);
}

Result<CheckedSend::Step> CheckedSend::advance(Instant now) {
    if (const auto final = std::exchange(answers_.final, {})) {
        if (const auto* failure = std::get_if<Fail>(&*final)) {
            peer_told_ = !failure->reason.contains("SHA-256") || !content_ || !content_->source.changed();
            return fail(peer_told_ ? without_controls(failure->reason, " ") : "файл менялся, пока передавался");
        }
        const auto& published = std::get<Published>(*final);
        if (committed_ && published.size == content_->source.size && published.sha256 == content_->sha256)
            return Step::done;
    }
    if (!answers_.ready) {
        if (now - started_ >= answer_limit)
            return fail("File2 не поддерживается или Ready потерян; файл не предлагался");
        if (due(now)) peer_.send(Probe{id_});
        return Step::go_on;
    }
    if (auto taken = take_answers(now); !taken) return fail(taken.error());
    if (accepted_ && flow_->done()) return ask_for_publication(now);

    if (!content_) {
        if (preparing_.gets_on()) progressed_ = now;
        if (!preparing_.ready() && now - progressed_ >= prepare_limit) return fail("истёк срок чтения SHA исходника");
        if (!preparing_.ready()) return Step::go_on;
        if (auto taken = take_source(now); !taken) return fail(taken.error());
    }
    if (!place_) place_ = peer_.place();
    if (!place_) {
        progressed_ = now;
        return Step::go_on;
    }
    if (now - progressed_ >= answer_limit) {
        if (flow_->waits_for_disk()) return fail("файл не прочитался");
        return fail(accepted_ ? "подтверждения байтов не получены" : "ответ Have не получен");
    }
    if (!accepted_) {
        offer(now);
        return Step::go_on;
    }
    const auto sent = flow_->step(
        peer_.room(),
        [&](std::uint64_t offset, ByteView piece) {
            return peer_.send(Chunk{id_, offset, Bytes(piece.begin(), piece.end())});
        },
        now);
    if (!sent) return fail(sent.error());
    return Step::go_on;
}

// A question is asked at once, and again after a while.
bool CheckedSend::due(Instant now) {
    if (asked_ && now - *asked_ < repeat_after) return false;
    asked_ = now;
    return true;
}

Result<> CheckedSend::take_answers(Instant now) {
    const auto have = std::exchange(answers_.have, {});
    if (!have) return {};
    if (!offered_ || *have > flow_->sent()) return fail("Have вне фактически отправленных байтов");
    if (!std::exchange(accepted_, true)) progressed_ = now;
    confirm(*have, now);
    return {};
}

void CheckedSend::confirm(std::uint64_t bytes, Instant now) {
    const auto before = flow_->confirmed();
    flow_->on_confirmed(bytes, now);
    if (flow_->confirmed() == before) return;
    progressed_ = now;
    progress_->reached(flow_->confirmed(), now);
}

Result<CheckedSend::Step> CheckedSend::ask_for_publication(Instant now) {
    if (!confirmed_) {
        confirmed_ = now;
        asked_.reset();
    }
    if (now - *confirmed_ >= check_limit(content_->source.size) + later_than_peer)
        return fail("публикация не подтверждена: результат неизвестен");
    if (due(now) && peer_.send(Commit{id_})) committed_ = true;
    return Step::go_on;
}

Result<> CheckedSend::take_source(Instant now) {
    auto content = preparing_.take();
    if (!content) return fail(content.error());
    content_ = std::move(*content);
    progress_.emplace(report_, name_, content_->source.size, now);
    flow_.emplace(worker_, content_->source, max_chunk);
    progressed_ = now;
    asked_.reset();
    return {};
}

void CheckedSend::offer(Instant now) {
    if (!due(now)) return;
    const auto& [source, sha256, files] = *content_;
    if (files ? peer_.send(FolderOffer{id_, name_, *files, source.size, sha256})
              : peer_.send(Offer{id_, name_, source.size, sha256}))
        offered_ = true;
}

namespace {

Result<CheckedSend::Content> pack(const Path& folder, const FileRights& rights, const Path& staging, const Stop& stop) {
    const auto held = platform::make_folders(staging);
    if (!held) return fail(held.error());
    auto archive = platform::create_nameless_file(*held);
    if (!archive) return fail(archive.error());
    const auto files = rights.run([&] { return pack_folder(folder, *archive, stop); });
    if (!files) return fail(files.error());
    const auto info = platform::info_of(*archive);
    if (!info) return fail(info.error());
    const auto file = std::make_shared<const platform::Handle>(std::move(*archive));
    return CheckedSend::Content{{folder.filename(), info->size, reader_of(file)}, {}, *files};
}

Result<CheckedSend::Content> open(const Path& path, const FileRights& rights) {
    auto source = rights.run([&] { return open_source(path); });
    if (!source) return fail(source.error());
    return CheckedSend::Content{std::move(*source), {}};
}

}  // namespace

CheckedSend::Prepare prepare_path(Path path, FileRights rights, Path staging) {
    return [=](const Stop& stop) -> Result<CheckedSend::Content> {
        const auto is_folder = rights.run([&]() -> Result<bool> {
            std::error_code ignored;
            return std::filesystem::is_directory(path, ignored);
        });
        if (!is_folder) return fail(is_folder.error());
        auto content = *is_folder ? pack(path, rights, staging, stop) : open(path, rights);
        if (!content) return content;
        const auto digest = hash_transfer(content->source.read, content->source.size, stop);
        if (!digest) return fail(digest.error());
        content->sha256 = *digest;
        return content;
    };
}

}  // namespace qz::transfer
