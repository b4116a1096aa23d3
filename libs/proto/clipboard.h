// The clipboard between the two PCs of a session (channel 5). Three kinds of payload share the channel:
//   image part             begins with "QIMG"
//   clipboard text frame   begins with "QTX2"; checked by its digest, lost pieces are sent again
//   text part              anything else; at most 8000 bytes of text
#pragma once
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "proto/pack.h"

namespace qz::proto {

// Puts a text or an image together from its numbered parts, in any order. A part of another one drops what is held.
class PartAssembly {
public:
    // `index` is below `count`.
    std::optional<Bytes> push(std::uint32_t id, std::uint16_t index, std::uint16_t count, ByteView data);

    std::uint32_t id() const { return id_; }
    // Until it is whole:
    const std::vector<std::optional<Bytes>>& slots() const { return slots_; }
    std::size_t first_missing() const { return first_missing_; }

private:
    std::uint32_t id_ = 0;
    std::vector<std::optional<Bytes>> slots_;
    std::size_t filled_ = 0, first_missing_ = 0;
};

// Text and image parts are numbered together, in the order in which they were copied. This bit in the number of a text,
// also of frames, says that its program calls it a secret; to older peers that is a number like any other.
inline constexpr std::uint32_t secret_text = 1u << 31;

// Text parts, of at most 8000 bytes of text; none come out of an empty one.
std::vector<Bytes> text_parts(std::uint32_t id, std::string_view text);

class TextAssembly {
public:
    // The text, once it is whole. What was copied before the newest one comes too late; a number of 0 says nothing.
    std::optional<std::string> push(ByteView payload);
    std::uint32_t id() const { return parts_.id(); }

private:
    PartAssembly parts_;
};

// Image parts: PNG bytes, at most 16 MiB.
std::size_t image_part_count(std::size_t image_size);
Bytes image_part(std::uint32_t id, std::size_t index, ByteView image);

// What a peer holds of an image: all parts before `first`, and those of the bitmap that begins there, least significant
// bit first. It travels as an image part with a count of 0, which older peers pass over.
struct ImageHeld {
    std::uint32_t id;
    std::uint16_t first;
    Bytes bitmap;
};
Bytes image_held(const ImageHeld& held);
// About no image: what the peer has copied doesn't lie here any more, and what does isn't for him.
inline constexpr ImageHeld copy_gone{};
// About no image: the copied files of the peer have come, and replaced nothing here. Older peers don't say it.
inline constexpr ImageHeld files_kept_off{.id = 0xFFFFFFFF, .first = 0, .bitmap = {}};
std::optional<ImageHeld> parse_image_held(ByteView payload);

class ImageAssembly {
public:
    std::optional<Bytes> push(ByteView payload);  // the image, once it is whole; parts of older ones come too late
    std::uint32_t id() const { return id_; }      // of the last payload
    // The answer that the last payload calls for: to every part after a gap, else to every few.
    std::optional<ImageHeld> answer();

private:
    PartAssembly parts_;
    std::optional<std::uint32_t> whole_;  // the last image that was; its parts may come again
    std::uint32_t id_ = 0;
    std::uint16_t count_ = 0;  // of the last payload; 0 when it was no part
    std::size_t unanswered_ = 0;
};

// Clipboard text frames.
namespace clip_text {

inline constexpr std::size_t max_size = 1'048'576;
inline constexpr std::size_t piece_size = 1000;

struct Start {
    std::uint32_t id;
    std::uint32_t size;
    ByteArray<32> sha256;
};
struct Piece {
    std::uint32_t id;
    std::uint16_t index;
    Bytes data;  // piece_size bytes; the last piece holds the rest
};
struct Received {
    std::uint32_t id;
    Bytes bitmap;  // a bit for each piece held, least significant first
};

}  // namespace clip_text

using ClipText2 = std::variant<clip_text::Start, clip_text::Piece, clip_text::Received>;

Bytes clip_text2_frame(const ClipText2& message);
std::optional<ClipText2> parse_clip_text2(ByteView payload);

class ClipText2Assembly {
public:
    // Nothing when the size is 0 or above max_size.
    static std::optional<ClipText2Assembly> open(const clip_text::Start& start);

    bool piece(const clip_text::Piece& piece);  // false: refused, it doesn't fit this text
    bool whole() const { return !missing_; }
    std::optional<std::string> finish() const;  // nothing while pieces are missing, or when the digest differs

    std::uint32_t id() const { return start_.id; }
    const Bytes& bitmap() const { return bitmap_; }

private:
    clip_text::Start start_{};
    Bytes text_;
    Bytes bitmap_;
    std::size_t missing_ = 0;
};

}  // namespace qz::proto
