#include "channel/picture_ring.h"

#include <algorithm>
#include <atomic>

#include "platform/random.h"

namespace qz::ring {

namespace {

struct Header {
    std::uint64_t magic;
    std::uint32_t slots, size;
    std::uint8_t reserved[48];
};
struct Slot {
    std::uint64_t sequence;
    std::uint32_t width, height, length, alt;
    std::uint8_t reserved[8];
};
static_assert(sizeof(Header) == 64 && sizeof(Slot) == 32);

constexpr std::uint64_t magic = 0x515a4652414d4531;  // "QZFRAME1"
constexpr int read_tries = 200'000;
constexpr std::size_t piece = 4096;

constexpr std::size_t slot_offset(std::uint32_t slot, std::uint32_t size) {
    return sizeof(Header) + slot * (std::size_t(size) + sizeof(Slot));
}

std::atomic_ref<std::uint64_t> sequence_of(const Slot* slot) {
    return std::atomic_ref(const_cast<std::uint64_t&>(slot->sequence));
}

}  // namespace

Result<Writer> Writer::create(std::uint32_t reader) {
    const auto id = platform::random_bytes<16>();
    if (!id) return fail(id.error());
    std::string name = "Global\\QzFrame-" + to_hex(*id);
    auto memory = platform::SharedMemory::create(name, slot_offset(slot_count, slot_size), reader);
    if (!memory) return fail("CreateFileMapping кадров: " + memory.error().text, memory.error().code);
    if (!memory->reserve(0, sizeof(Header))) return fail("CreateFileMapping кадров");
    const Header header{magic, slot_count, slot_size, {}};
    std::memcpy(memory->writable().data(), &header, sizeof header);
    return Writer(std::move(name), std::move(*memory));
}

bool Writer::takes(std::size_t bytes) {
    if (bytes <= reserved_) return true;
    if (bytes > slot_size) return false;
    for (std::uint32_t slot = 0; slot < slot_count; ++slot)
        if (!memory_.reserve(slot_offset(slot, slot_size), sizeof(Slot) + bytes)) return false;
    reserved_ = bytes;
    return true;
}

Place Writer::write(const event::Picture& picture, bool alt, Rows changed) {
    const std::uint32_t index = written_++ % slot_count;
    std::uint8_t* at = memory_.writable().data() + slot_offset(index, slot_size);
    Slot* slot = reinterpret_cast<Slot*>(at);
    const auto sequence = sequence_of(slot);
    const std::uint64_t before = sequence.load(std::memory_order_relaxed);
    sequence.store(before + 1, std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_release);
    for (auto& stale : stale_) stale = stale.with(changed);
    const std::size_t size = picture.pixels->size(), row = std::size_t(picture.width) * 4;
    const bool same = !alt && !slot->alt && slot->width == picture.width && slot->height == picture.height;
    const auto rows = std::exchange(stale_[index], {});
    const auto first = same ? std::min(rows.first * row, size) : 0;
    const auto end = same && rows.end < picture.height ? std::min(rows.end * row, size) : size;
    slot->width = picture.width;
    slot->height = picture.height;
    slot->length = std::uint32_t(picture.pixels->size());
    slot->alt = alt;
    // Mostly a slot holds nearly the same already, and reading is cheaper than writing.
    for (auto from = first; from < end; from += piece) {
        const auto* pixels = picture.pixels->data() + from;
        const auto length = std::min(piece, end - from);
        if (std::memcmp(at + sizeof(Slot) + from, pixels, length))
            std::memcpy(at + sizeof(Slot) + from, pixels, length);
    }
    sequence.store(before + 2, std::memory_order_release);
    return {std::uint16_t(index), before + 2};
}

Result<Reader> Reader::open(const std::string& name, std::uint32_t slots, std::uint32_t size) {
    auto memory = platform::SharedMemory::open(name, slot_offset(slots, size));
    if (!memory) return fail("OpenFileMapping кадров: " + memory.error().text, memory.error().code);
    Header header;
    std::memcpy(&header, memory->bytes().data(), sizeof header);
    if (header.magic != magic || header.slots != slots || header.size != size)
        return fail("кадровый mapping имеет другую раскладку");
    return Reader(std::move(*memory), slots, size);
}

std::optional<ServiceEvent> Reader::read(Place place) {
    if (place.slot >= slots_) return {};
    const std::uint8_t* at = memory_.bytes().data() + slot_offset(place.slot, size_);
    const Slot* slot = reinterpret_cast<const Slot*>(at);
    const auto sequence = sequence_of(slot);
    for (int i = 0; i < read_tries; ++i) {
        const std::uint64_t before = sequence.load(std::memory_order_acquire);
        if (before < place.sequence || before % 2) {
            __builtin_ia32_pause();
            continue;
        }
        const std::uint32_t length = slot->length;
        if (length > size_) return {};
        const std::uint8_t* pixels = at + sizeof(Slot);
        const auto copy = buffers_.take();
        copy->assign(pixels, pixels + length);
        event::Picture picture{slot->width, slot->height, copy};
        const bool alt = slot->alt != 0;
        std::atomic_thread_fence(std::memory_order_acquire);
        if (sequence.load(std::memory_order_relaxed) != before) continue;
        if (alt) return event::FrameAlt{std::move(picture)};
        return event::Frame{std::move(picture)};
    }
    return {};
}

}  // namespace qz::ring
