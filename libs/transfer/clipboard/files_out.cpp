#include "transfer/clipboard/files_out.h"

#include <algorithm>

#include "platform/sessions.h"

namespace qz::clip {
namespace {

using namespace proto::file;

constexpr std::size_t at_once = 32;
constexpr std::size_t block_size = 8 * at_once * max_chunk;
constexpr int done_every = 5;  // steps

}  // namespace

FilesOut::FilesOut(transfer::Worker worker, std::vector<std::string> paths, std::function<std::uint32_t()> next_number)
    : worker_(std::move(worker)), paths_(std::move(paths)), next_number_(std::move(next_number)) {}

bool FilesOut::step(const Road& road) {
    if (!road.room) return true;
    if (file_) return send_pieces(road);
    if (opening_) return !opening_.ready() || offer(road);
    if (next_ == paths_.size()) {
        // Without it the files stay off the peer's clipboard, and one may get lost.
        if (any_offered_ && done_steps_ % done_every == 0) road.send(ShelfDone{});
        return any_offered_ && done_steps_++ < 2 * done_every;
    }
    opening_ = {worker_, [path = paths_[next_++]](const std::stop_token&) -> Result<transfer::Source> {
                    const auto console = platform::console_session();
                    if (!console || !console->user) return fail("нет консольного сеанса");
                    return transfer::FileRights{.of_user = console->user}.run(
                        [&] { return transfer::open_plain_source(path); });
                }};
    return true;
}

bool FilesOut::offer(const Road& road) {
    auto source = opening_.take();
    if (!source) return true;
    file_ = std::move(*source);
    number_ = next_number_();
    sent_ = 0;
    if (!road.send(ShelfOffer{number_, file_->name, std::uint32_t(file_->size)})) return false;
    any_offered_ = true;
    road.offered(file_->name, file_->size);
    return true;
}

bool FilesOut::send_pieces(const Road& road) {
    if (sent_ == file_->size) {
        if (std::exchange(ended_, !ended_)) file_.reset();  // the end goes twice
        return road.send(End{number_});
    }
    if (block_.empty()) {
        if (!reading_) {
            reading_ = {worker_,
                        [read = file_->read, from = sent_, size = file_->size - sent_](const std::stop_token&) {
                            return read(from, std::min<std::uint64_t>(size, block_size));
                        }};
        }
        if (!reading_.ready()) return true;
        auto block = reading_.take();
        if (!block || block->empty()) {
            // Cut short meanwhile. Without its end the peer drops it.
            file_.reset();
            return true;
        }
        block_ = std::move(*block);
    }
    ByteView rest = block_;
    for (auto room = std::min(road.room, at_once); room && !rest.empty(); --room) {
        const auto piece = rest.first(std::min(max_chunk, rest.size()));
        if (!road.send(Chunk{number_, std::uint32_t(sent_), {piece.begin(), piece.end()}})) return false;
        sent_ += piece.size();
        rest = rest.subspan(piece.size());
    }
    block_ = {rest.begin(), rest.end()};
    return true;
}

}  // namespace qz::clip
