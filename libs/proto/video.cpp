#include "proto/video.h"

#include <algorithm>
#include <mutex>

#include "proto/compact.h"
#include "proto/errors.h"

namespace qz::proto {

template void pack_to(Bytes&, const VideoChunk&);
template std::optional<VideoChunk> unpack(ByteView, const char**);

namespace {

constexpr std::size_t max_chunk_header = 64;  // of an encoded chunk, so also of a parity piece
constexpr std::size_t max_chunk_size = chunk_data_size + max_chunk_header;
constexpr std::size_t max_parity_size = max_chunk_size + 32;

bool well_formed(const VideoChunk& chunk) {
    return !chunk.data.empty() && chunk.data.size() <= chunk_data_size && chunk.count <= max_chunks &&
           chunk.index < chunk.count && (chunk.index + 1 == chunk.count || chunk.data.size() == chunk_data_size);
}

void mix(Bytes& into, ByteView bytes) {
    if (into.size() < bytes.size()) into.resize(bytes.size());
    for (std::size_t i = 0; i < bytes.size(); ++i) into[i] ^= bytes[i];
}

// Frame numbers wrap around.
std::int32_t steps_ahead(std::uint32_t au, std::uint32_t of) { return std::int32_t(au - of); }

}  // namespace

Result<> video_chunks_blob(const FrameHeader& frame, ByteView data, Bytes& out) {
    if (data.empty()) return qz::fail("пустой кадр видео");
    if (data.size() > max_chunks * chunk_data_size) return fail(frame_too_large);
    const auto count = std::uint16_t((data.size() + chunk_data_size - 1) / chunk_data_size);
    out.reserve(out.size() + data.size() + count * (4 + max_chunk_header));
    for (std::uint16_t index = 0; index < count; ++index) {
        const std::size_t start = out.size();
        append_le(out, std::uint32_t());
        const auto rest = data.subspan(index * chunk_data_size);
        pack_to(out, VideoChunk{frame, index, count, rest.first(std::min(rest.size(), chunk_data_size))});
        store_le(&out[start], std::uint32_t(out.size() - start - 4));
    }
    return {};
}

std::vector<ByteView> blob_chunks(ByteView blob) {
    std::vector<ByteView> chunks;
    while (blob.size() >= 4) {
        const auto size = load_le<std::uint32_t>(blob.data());
        blob = blob.subspan(4);
        if (size > blob.size()) break;
        chunks.push_back(blob.first(size));
        blob = blob.subspan(size);
    }
    return chunks;
}

Bytes fec_encode(std::uint32_t au, std::uint16_t group, std::uint16_t groups, std::span<const ByteView> chunks) {
    FecChunk piece{au, group, groups, {}, {}};
    for (const auto chunk : chunks) {
        piece.lengths.push_back(std::uint16_t(chunk.size()));
        mix(piece.parity, chunk);
    }
    return pack(piece);
}

bool send_frame(std::span<const ByteView> chunks, bool key, const SendPiece& send) {
    const auto groups = std::uint16_t((chunks.size() + parity_group - 1) / parity_group);
    for (std::uint16_t group = 0; group < groups; ++group) {
        const auto rest = chunks.subspan(group * parity_group);
        const auto part = rest.first(std::min(rest.size(), parity_group));
        for (const auto chunk : part)
            if (!send(Channel::video, chunk)) return false;
        if (!key) continue;
        const auto first = unpack<VideoChunk>(part.front());
        if (!first || !send(Channel::parity, fec_encode(first->frame.au, group, groups, part))) return false;
    }
    return true;
}

bool send_frame_spread(std::span<const ByteView> chunks, bool rough, const SendPiece& send) {
    const auto first = chunks.empty() ? std::nullopt : unpack<VideoChunk>(chunks.front());
    if (!first) return false;
    const auto groups = (chunks.size() + parity_group - 1) / parity_group;
    // Neighbours are of different halves.
    for (const std::size_t place : {0, 4, 1, 5, 2, 6, 3, 7})
        for (std::size_t at = place; at < chunks.size(); at += parity_group)
            if (!send(Channel::video, chunks[at])) return false;
    // The half comes first: a group keeps only its last parity.
    for (const std::size_t covered : {parity_group / 2, parity_group})
        for (std::size_t group = 0; group < groups; ++group) {
            const auto rest = chunks.subspan(group * parity_group);
            if (covered < parity_group && (!rough || rest.size() <= covered)) continue;
            const auto parity = fec_encode(first->frame.au, std::uint16_t(group), std::uint16_t(groups),
                                           rest.first(std::min(rest.size(), covered)));
            if (!send(Channel::parity, parity)) return false;
        }
    return true;
}

struct VideoFrame::Pool {
    std::mutex mutex;
    Bytes spare;
};

VideoFrame::~VideoFrame() {
    if (!pool_) return;
    const std::lock_guard lock(pool_->mutex);
    pool_->spare = std::move(data);
}

VideoAssembly::VideoAssembly() : pool_(std::make_shared<VideoFrame::Pool>()) {}

VideoAssembly::Step VideoAssembly::push(ByteView piece, Instant now) {
    const auto chunk = piece.size() <= max_chunk_size ? unpack<VideoChunk>(piece) : std::nullopt;
    if (!chunk || !well_formed(*chunk)) return {false, {}};
    const int ahead = frame_ ? steps_ahead(chunk->frame.au, frame_->au) : 1;
    if (ahead > 0)
        begin(*chunk, now);
    else if (ahead < 0 || count_ == 0)
        return {true, {}};
    auto step = store(*chunk, now);
    if (step.valid && count_) return rebuild(std::uint16_t(chunk->index / parity_group), now);
    return step;
}

void VideoAssembly::begin(const VideoChunk& first, Instant now) {
    if (frame_ && (count_ || first.frame.au != frame_->au + 1)) gap_ = {count_ > 0, frame_->au, received_, count_};
    if (buffer_.empty()) {
        const std::lock_guard lock(pool_->mutex);
        buffer_ = std::move(pool_->spare);
    }
    frame_ = first.frame;
    begun_ = now;
    count_ = first.count;
    received_ = 0;
    buffer_.resize(count_ * chunk_data_size);
    lengths_.assign(count_, 0);
    parity_.clear();
}

VideoAssembly::Step VideoAssembly::store(const VideoChunk& chunk, Instant now) {
    if (chunk.frame != *frame_ || chunk.count != count_) return {false, {}};
    const auto place = buffer_.begin() + chunk.index * std::ptrdiff_t(chunk_data_size);
    auto& length = lengths_[chunk.index];
    if (length) return {std::equal(chunk.data.begin(), chunk.data.end(), place, place + length), {}};
    std::copy(chunk.data.begin(), chunk.data.end(), place);
    length = std::uint16_t(chunk.data.size());
    if (++received_ < count_) return {true, {}};

    buffer_.resize((count_ - 1) * chunk_data_size + lengths_.back());
    VideoFrame frame;
    frame.header = *frame_;
    frame.assembly_time = elapsed(begun_, now);
    frame.data = std::exchange(buffer_, {});
    frame.pool_ = pool_;
    count_ = received_ = 0;
    return {true, std::move(frame)};
}

VideoAssembly::Step VideoAssembly::push_fec(ByteView datagram, Instant now) {
    auto piece = datagram.size() <= max_parity_size ? unpack<FecChunk>(datagram) : std::nullopt;
    if (!piece || piece->group >= piece->groups || piece->lengths.empty() || piece->lengths.size() > parity_group ||
        std::ranges::min(piece->lengths) == 0 || std::ranges::max(piece->lengths) > max_chunk_size ||
        std::ranges::max(piece->lengths) != piece->parity.size())
        return {false, {}};
    const std::size_t end = piece->group * parity_group + piece->lengths.size();
    if (!frame_ || piece->au != frame_->au || end > count_) return {true, {}};
    const auto group = piece->group;
    parity_.insert_or_assign(group, std::move(*piece));
    return rebuild(group, now);
}

VideoAssembly::Step VideoAssembly::rebuild(std::uint16_t group, Instant now) {
    const auto found = parity_.find(group);
    if (found == parity_.end()) return {true, {}};
    const auto& piece = found->second;
    const std::size_t first = group * parity_group;
    const auto lengths = std::span(lengths_).subspan(first, piece.lengths.size());
    if (std::ranges::count(lengths, 0) > 1) return {true, {}};

    // One is missing or none: this is the piece's only use.
    const auto parity = std::move(parity_.extract(found).mapped());
    const auto gap = std::size_t(std::ranges::find(lengths, 0) - lengths.begin());
    if (gap == lengths.size()) return {true, {}};
    Bytes rebuilt = parity.parity;
    for (std::size_t i = 0; i < lengths.size(); ++i) {
        if (i == gap) continue;
        const ByteView data(&buffer_[(first + i) * chunk_data_size], lengths[i]);
        mix(rebuilt, pack(VideoChunk{*frame_, std::uint16_t(first + i), std::uint16_t(count_), data}));
    }
    rebuilt.resize(parity.lengths[gap]);
    const auto chunk = unpack<VideoChunk>(rebuilt);
    // A piece that gives anything but the missing chunk was made up.
    if (!chunk || !well_formed(*chunk) || chunk->frame != *frame_ || chunk->count != count_ ||
        chunk->index != first + gap)
        return {true, {}};
    return store(*chunk, now);
}

void AuLossObserver::observe(const FrameHeader& frame, std::uint16_t index, std::uint16_t count) {
    if (count > max_chunks || index >= count) return;
    const int ahead = frame_ ? steps_ahead(frame.au, frame_->au) : 1;
    if (ahead > 0) {
        if (seen_count_ < seen_.size()) ++lost;
        frame_ = frame;
        seen_.assign(count, false);
        seen_count_ = 0;
    }
    if (ahead < 0 || frame != *frame_ || count != seen_.size()) return;
    if (seen_[index]) {
        ++duplicates;
        return;
    }
    seen_[index] = true;
    if (++seen_count_ == count) ++complete;
}

}  // namespace qz::proto
