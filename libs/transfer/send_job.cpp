#include "transfer/send_job.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "platform/random.h"
#include "transfer/archive.h"

namespace qz::transfer {

using namespace proto::file2;

namespace {

constexpr auto repeat_after = 400ms;     // a question without an answer
constexpr auto answer_limit = 10s;       // to the probe, to the offer, and between two confirmations
constexpr auto prepare_limit = 60s;      // for packing and reading the source
constexpr auto publication_limit = 70s;  // the peer may check for 60 s
constexpr auto rewind_after = 500ms;     // without progress everything unconfirmed is sent again
constexpr unsigned signs_of_loss = 3;    // confirmations of nothing new, after which one piece is sent again
constexpr std::uint64_t first_window = 65536, window_growth = 65536, largest_window = 4 << 20, smallest_window = 16384;
constexpr std::size_t read_size = 51200;  // at each step at most

}  // namespace

Result<std::string> check_outgoing_file(const Path& path) {
    const std::string last = path.has_filename() ? path.filename() : path.parent_path().filename();
    auto name = proto::file_name(is_utf8(last) ? last : "");
    if (name.size() > 80) return fail("слишком длинное имя файла");
    return name;
}

Result<SendJob> SendJob::create(const Worker& worker, Peer peer, Report report, std::string name, Prepare prepare,
                                Instant now) {
    const auto id = platform::random_bytes<16>();
    if (!id) return fail(id.error());
    return SendJob(worker, std::move(peer), std::move(report), std::move(name), *id, std::move(prepare), now);
}

SendJob::SendJob(const Worker& worker, Peer peer, Report report, std::string name, const Id& id, Prepare prepare,
                 Instant now)
    : worker_(worker),
      peer_(std::move(peer)),
      report_(std::move(report)),
      name_(std::move(name)),
      id_(id),
      preparing_(worker, std::move(prepare)),
      window_(first_window),
      started_(now),
      progressed_(now),
      rewound_(now) {}

void SendJob::on_reply(const File2Msg& message) {
    if (std::visit([](const auto& any) { return any.id; }, message) != id_) return;
    if (std::holds_alternative<Ready>(message)) answers_.ready = true;
    if (const auto* have = std::get_if<Have>(&message); have && answers_.ready) answers_.have = have->bytes;
    if (const auto* ack = std::get_if<Ack>(&message)) {
        if (ack->bytes == acked_) ++repeated_acks_;
        answers_.ack = ack->bytes;
    }
    if (std::holds_alternative<Published>(message) || std::holds_alternative<Fail>(message)) answers_.final = message;
}

bool SendJob::step(Instant now) {
    const auto done = advance(now);
    if (done && *done == Step::go_on) return true;
    // Once the peer was asked to publish, the outcome is up to it.
    if (!done && !confirmed_) peer_.send(Cancel{id_});
    end(done.has_value());
    report_.notice(done ? fmt::format("Файл ушёл: {}", name_) : fmt::format("Файл {}: {}", name_, done.error().text));
    return false;
}

void SendJob::cancel() {
    peer_.send(Cancel{id_});
    end(false);
}

void SendJob::end(bool ok) {
    const auto size = content_ ? content_->source.size : 0;
    if (!progress_) report_.progress({name_, 0, 0, true, false, 0, 0});
    if (progress_ && ok) progress_->succeeded();
    progress_.reset();
    report_.log(name_, size, ok);
}

Result<SendJob::Step> SendJob::advance(Instant now) {
    if (const auto final = std::exchange(answers_.final, {})) {
        if (const auto* failure = std::get_if<Fail>(&*final)) return fail(failure->reason);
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
    if (accepted_ && acked_ == content_->source.size) return ask_for_publication(now);

    if (!content_) {
        if (!preparing_.ready() && now - started_ >= prepare_limit) return fail("истёк срок чтения SHA исходника");
        if (!preparing_.ready()) return Step::go_on;
        if (auto taken = take_source(now); !taken) return fail(taken.error());
    }
    if (reading_.ready()) {
        const auto block = reading_.take();
        if (!block) return fail(block.error());
        if (reading_at_ == next_)
            send_pieces(*block);
        else if (reading_at_ == acked_)
            send_lost(*block);
    }
    if (now - progressed_ >= answer_limit)
        return fail(accepted_ ? "подтверждения байтов не получены" : "ответ Have не получен");
    if (!accepted_) {
        offer(now);
        return Step::go_on;
    }
    if (now - std::max(progressed_, rewound_) >= rewind_after) {
        next_ = acked_;
        rewound_ = now;
        window_ = std::max(window_ / 2, smallest_window);
    }
    if (!reading_) read_on();
    return Step::go_on;
}

// A question is asked at once, and again after a while.
bool SendJob::due(Instant now) {
    if (asked_ && now - *asked_ < repeat_after) return false;
    asked_ = now;
    return true;
}

Result<> SendJob::take_answers(Instant now) {
    if (const auto have = std::exchange(answers_.have, {})) {
        if (!offered_ || *have > furthest_) return fail("Have вне фактически отправленных байтов");
        if (!accepted_ || *have > acked_) progressed_ = now;
        accepted_ = true;
        acked_ = std::max(acked_, *have);
        next_ = std::max(next_, acked_);
    }
    const auto ack = std::exchange(answers_.ack, {});
    if (ack && accepted_ && *ack > acked_ && *ack <= furthest_) {
        acked_ = *ack;
        next_ = std::max(next_, acked_);
        // What else was lost before that point shows now.
        repeated_acks_ = acked_ < lost_until_ ? signs_of_loss : 0;
        progressed_ = now;
        window_ = std::min(window_ + window_growth, largest_window);
        progress_->reached(acked_, now);
    }
    return {};
}

Result<SendJob::Step> SendJob::ask_for_publication(Instant now) {
    if (!confirmed_) {
        confirmed_ = now;
        asked_.reset();
    }
    if (now - *confirmed_ >= publication_limit) return fail("публикация не подтверждена: результат неизвестен");
    if (due(now) && peer_.send(Commit{id_})) committed_ = true;
    return Step::go_on;
}

Result<> SendJob::take_source(Instant now) {
    auto content = preparing_.take();
    if (!content) return fail(content.error());
    content_ = std::move(*content);
    progress_.emplace(report_, name_, content_->source.size, now);
    progressed_ = now;
    asked_.reset();
    return {};
}

void SendJob::offer(Instant now) {
    if (!due(now)) return;
    const auto& [source, sha256, files] = *content_;
    if (files ? peer_.send(FolderOffer{id_, name_, *files, source.size, sha256})
              : peer_.send(Offer{id_, name_, source.size, sha256}))
        offered_ = true;
}

// What finds no room is read again later.
void SendJob::send_pieces(const Bytes& block) {
    auto room = peer_.room();
    for (ByteView rest = block; !rest.empty() && room; --room) {
        const auto piece = rest.first(std::min(rest.size(), max_chunk));
        if (!peer_.send(Chunk{id_, next_, Bytes(piece.begin(), piece.end())})) return;
        next_ += piece.size();
        furthest_ = std::max(furthest_, next_);
        rest = rest.subspan(piece.size());
    }
}

// Pieces behind this one have arrived.
void SendJob::send_lost(const Bytes& block) {
    const auto piece = ByteView(block).first(std::min(block.size(), max_chunk));
    if (peer_.room()) peer_.send(Chunk{id_, acked_, Bytes(piece.begin(), piece.end())});
}

void SendJob::read_on() {
    if (repeated_acks_ >= signs_of_loss) {
        repeated_acks_ = 0;
        if (acked_ >= lost_until_) lost_until_ = furthest_;
        return read(acked_, std::min<std::uint64_t>(max_chunk, content_->source.size - acked_));
    }
    const auto left = content_->source.size - next_;
    const auto under_way = next_ - acked_;
    if (!left || under_way >= window_) return;
    std::size_t size = std::min({left, window_ - under_way, std::uint64_t(read_size)});
    if (size < left) size -= size % max_chunk;
    if (!size) return;
    read(next_, size);
}

void SendJob::read(std::uint64_t from, std::size_t size) {
    reading_at_ = from;
    reading_ = {worker_, [read = content_->source.read, from, size](const std::stop_token&) -> Result<Bytes> {
                    auto block = read(from, size);
                    if (block && block->size() < size) return fail("размер исходника изменился");
                    return block;
                }};
}

namespace {

Result<SendJob::Content> pack(const Path& folder, const FileRights& rights, const Path& staging,
                              const std::stop_token& stop) {
    const auto held = platform::make_folders(staging);
    if (!held) return fail(held.error());
    auto archive = platform::create_nameless_file(*held);
    if (!archive) return fail(archive.error());
    const auto files = rights.run([&] { return pack_folder(folder, *archive, stop); });
    if (!files) return fail(files.error());
    const auto info = platform::info_of(*archive);
    if (!info) return fail(info.error());
    const auto file = std::make_shared<const platform::Handle>(std::move(*archive));
    return SendJob::Content{{folder.filename(), info->size, reader_of(file)}, {}, *files};
}

Result<SendJob::Content> open(const Path& path, const FileRights& rights) {
    auto source = rights.run([&] { return open_source(path); });
    if (!source) return fail(source.error());
    return SendJob::Content{std::move(*source), {}};
}

}  // namespace

SendJob::Prepare prepare_path(Path path, FileRights rights, Path staging) {
    return [=](const std::stop_token& stop) -> Result<SendJob::Content> {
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
