#include "transfer/chunk_order.h"

#include <algorithm>

namespace qz::transfer {

constexpr std::size_t most_ahead = 8 << 20, most_chunks_ahead = 10'485, most_parts = 64;
constexpr unsigned signs_of_loss = 3;
constexpr auto tell_every = 10ms;

Result<> ChunkOrder::add(std::uint64_t offset, ByteView data, const std::function<Result<>(ByteView)>& next) {
    ++news_;
    if (offset + data.size() <= done_) return {};
    if (offset < done_) return fail("кусок перекрывает записанный префикс");
    if (offset > done_) return keep(offset, data);

    if (auto taken = next(data); !taken) return taken;
    done_ += data.size();
    while (!ahead_.empty() && ahead_.begin()->first <= done_) {
        const auto chunk = ahead_.extract(ahead_.begin());
        if (chunk.key() < done_) return fail("кусок перекрывает pending");
        ahead_size_ -= chunk.mapped().size();
        if (auto taken = next(chunk.mapped()); !taken) return taken;
        done_ += chunk.mapped().size();
    }
    return {};
}

Result<> ChunkOrder::keep(std::uint64_t offset, ByteView data) {
    const auto after = ahead_.lower_bound(offset);
    if (after != ahead_.end() && after->first == offset) {
        if (std::ranges::equal(after->second, data)) return {};
        return fail("содержимое повтора изменилось");
    }
    const bool reaches_next = after != ahead_.end() && after->first < offset + data.size();
    const bool in_previous =
        after != ahead_.begin() && std::prev(after)->first + std::prev(after)->second.size() > offset;
    if (reaches_next || in_previous) return fail("куски перекрываются");
    if (ahead_size_ + data.size() > most_ahead || ahead_.size() == most_chunks_ahead) return {};
    ahead_.emplace_hint(after, offset, Bytes(data.begin(), data.end()));
    ahead_size_ += data.size();
    return {};
}

std::vector<proto::Part> ChunkOrder::ahead(Instant now) {
    if (ahead_.empty()) news_ = 0;
    if (news_ < signs_of_loss || now - told_ < tell_every) return {};
    news_ = 0;
    told_ = now;
    std::vector<proto::Part> parts;
    for (const auto& [offset, chunk] : ahead_) {
        if (parts.empty() || parts.back().to < offset) {
            if (parts.size() == most_parts) break;
            parts.push_back({offset, offset});
        }
        parts.back().to += chunk.size();
    }
    return parts;
}

}  // namespace qz::transfer
