#include "proto/clipboard.h"

#include <algorithm>

#include "base/text.h"
#include "proto/compact.h"
#include "proto/sha256.h"

namespace qz::proto {

namespace {

constexpr std::size_t text_part_size = 600, max_text = 8000, max_text_parts = 16;
constexpr std::size_t image_part_size = 1000, max_image_parts = 16'778;
constexpr std::size_t longest_bitmap = 1000, answer_every = 8;
constexpr std::string_view image_magic = "QIMG", text_magic = "QTX2";

struct TextPart {
    std::uint32_t id;
    std::uint16_t index;
    std::uint16_t count;
    std::string_view text;
};
struct ImagePart {
    std::uint32_t id;
    std::uint16_t index;
    std::uint16_t count;
    ByteView data;
};

template <class T>
Bytes pack_after(std::string_view magic, const T& message) {
    Bytes out(magic.begin(), magic.end());
    pack_to(out, message);
    return out;
}
template <class T>
std::optional<T> unpack_after(std::string_view magic, ByteView payload) {
    if (!as_text(payload).starts_with(magic)) return {};
    return unpack<T>(payload.subspan(magic.size()));
}

std::size_t pieces_of(std::size_t size, std::size_t piece) { return (size + piece - 1) / piece; }
ByteView piece_at(ByteView whole, std::size_t index, std::size_t size) {
    const auto rest = whole.subspan(index * size);
    return rest.first(std::min(size, rest.size()));
}

}  // namespace

std::optional<Bytes> PartAssembly::push(std::uint32_t id, std::uint16_t index, std::uint16_t count, ByteView data) {
    if (id != id_ || slots_.size() != count) {
        id_ = id;
        slots_.assign(count, {});
        filled_ = first_missing_ = 0;
    }
    auto& slot = slots_[index];
    if (slot) return {};
    slot.emplace(data.begin(), data.end());
    if (++filled_ < count) {
        while (slots_[first_missing_]) ++first_missing_;
        return {};
    }

    Bytes whole;
    for (const auto& part : slots_) append(whole, *part);
    slots_.clear();
    return whole;
}

std::vector<Bytes> text_parts(std::uint32_t id, std::string_view text) {
    text = first_bytes(text, max_text);
    std::vector<std::string_view> pieces;
    while (!text.empty()) {
        pieces.push_back(first_bytes(text, text_part_size));
        text.remove_prefix(pieces.back().size());
    }
    std::vector<Bytes> parts;
    for (const auto piece : pieces)
        parts.push_back(pack(TextPart{id, std::uint16_t(parts.size()), std::uint16_t(pieces.size()), piece}));
    return parts;
}

std::optional<std::string> TextAssembly::push(ByteView payload) {
    const auto part = unpack<TextPart>(payload);
    if (!part || part->count > max_text_parts || part->index >= part->count) return {};
    if (part->id && (part->id & ~secret_text) < (parts_.id() & ~secret_text)) return {};
    const auto whole = parts_.push(part->id, part->index, part->count, as_bytes(part->text));
    if (!whole) return {};
    return std::string(as_text(*whole));
}

std::size_t image_part_count(std::size_t image_size) { return pieces_of(image_size, image_part_size); }

Bytes image_part(std::uint32_t id, std::size_t index, ByteView image) {
    return pack_after(image_magic, ImagePart{id, std::uint16_t(index), std::uint16_t(image_part_count(image.size())),
                                             piece_at(image, index, image_part_size)});
}

Bytes image_held(const ImageHeld& held) {
    return pack_after(image_magic, ImagePart{held.id, held.first, 0, held.bitmap});
}

std::optional<ImageHeld> parse_image_held(ByteView payload) {
    const auto part = unpack_after<ImagePart>(image_magic, payload);
    if (!part || part->count) return {};
    return ImageHeld{part->id, part->index, {part->data.begin(), part->data.end()}};
}

std::optional<Bytes> ImageAssembly::push(ByteView payload) {
    count_ = 0;
    const auto part = unpack_after<ImagePart>(image_magic, payload);
    if (!part || part->count > max_image_parts || part->index >= part->count || part->data.size() > image_part_size ||
        part->id < parts_.id())
        return {};
    id_ = part->id;
    count_ = part->count;
    if (id_ == whole_) return {};
    auto image = parts_.push(part->id, part->index, part->count, part->data);
    if (image) whole_ = id_;
    return image;
}

std::optional<ImageHeld> ImageAssembly::answer() {
    if (!count_) return {};
    if (id_ == whole_) return ImageHeld{id_, count_, {}};
    const auto& slots = parts_.slots();
    const auto first = parts_.first_missing(), end = std::min(slots.size(), first + 8 * longest_bitmap);
    ImageHeld held{id_, std::uint16_t(first), {}};
    for (auto i = first; i < end; ++i) {
        if (!slots[i]) continue;
        held.bitmap.resize((i - first) / 8 + 1);
        held.bitmap.back() |= 1 << (i - first) % 8;
    }
    if (held.bitmap.empty() && ++unanswered_ < answer_every) return {};
    unanswered_ = 0;
    return held;
}

Bytes clip_text2_frame(const ClipText2& message) { return pack_after(text_magic, message); }
std::optional<ClipText2> parse_clip_text2(ByteView payload) { return unpack_after<ClipText2>(text_magic, payload); }

std::optional<ClipText2Assembly> ClipText2Assembly::open(const clip_text::Start& start) {
    if (!start.size || start.size > clip_text::max_size) return {};
    ClipText2Assembly assembly;
    assembly.start_ = start;
    assembly.text_.resize(start.size);
    assembly.missing_ = pieces_of(start.size, clip_text::piece_size);
    assembly.bitmap_.resize(pieces_of(assembly.missing_, 8));
    return assembly;
}

bool ClipText2Assembly::piece(const clip_text::Piece& piece) {
    const std::size_t begin = piece.index * clip_text::piece_size;
    if (piece.id != start_.id || begin >= text_.size() ||
        piece.data.size() != std::min(text_.size() - begin, clip_text::piece_size))
        return false;
    auto& held = bitmap_[piece.index / 8];
    const std::uint8_t bit = 1 << piece.index % 8;
    if (held & bit) return true;
    held |= bit;
    --missing_;
    std::ranges::copy(piece.data, text_.begin() + begin);
    return true;
}

std::optional<std::string> ClipText2Assembly::finish() const {
    if (missing_ || sha256(text_) != start_.sha256 || !is_utf8(as_text(text_))) return {};
    return std::string(as_text(text_));
}

}  // namespace qz::proto
