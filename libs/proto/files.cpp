#include "proto/files.h"

#include "base/text.h"
#include "proto/compact.h"

namespace qz::proto {

namespace {

constexpr std::string_view magic{"QZF2\x01\0", 6};
constexpr std::size_t max_packet = 1000;

bool valid_name(const std::string& name) { return !name.empty() && name.size() <= 80 && file_name(name) == name; }

}  // namespace

std::string file_name(std::string_view name) {
    if (const auto separator = name.find_last_of("/\\"); separator != name.npos) name.remove_prefix(separator + 1);
    std::string kept;
    for (const char c : name)
        if (!std::string_view("\0\"*:<>?|", 8).contains(c)) kept += c;

    std::string_view cleaned = first_chars(kept, 60);
    for (std::size_t before = std::string::npos; before != cleaned.size();) {
        before = cleaned.size();
        cleaned = trim(cleaned);
        while (cleaned.starts_with('.')) cleaned.remove_prefix(1);
        while (cleaned.ends_with('.')) cleaned.remove_suffix(1);
    }
    return std::string(cleaned.empty() ? "файл" : cleaned);
}

bool valid_file2(const File2Msg& message) {
    if (const auto* offer = std::get_if<file2::Offer>(&message))
        return valid_name(offer->name) && offer->size <= file2::max_size;
    if (const auto* offer = std::get_if<file2::FolderOffer>(&message))
        return valid_name(offer->name) && offer->size && offer->size <= file2::max_size &&
               offer->files <= file2::max_files;
    if (const auto* chunk = std::get_if<file2::Chunk>(&message))
        return !chunk->data.empty() && chunk->data.size() <= file2::max_chunk;
    if (const auto* failure = std::get_if<file2::Fail>(&message)) return failure->reason.size() <= 160;
    return true;
}

std::optional<Bytes> pack_file2(const File2Msg& message) {
    if (!valid_file2(message)) return {};
    Bytes packet(magic.begin(), magic.end());
    pack_to(packet, message);
    return packet;
}

std::optional<File2Msg> unpack_file2(ByteView packet) {
    if (packet.size() > max_packet || !as_text(packet).starts_with(magic)) return {};
    auto message = unpack<File2Msg>(packet.subspan(magic.size()));
    if (message && !valid_file2(*message)) message.reset();
    return message;
}

template void pack_to(Bytes&, const FileMsg&);
template std::optional<FileMsg> unpack(ByteView, const char**);

}  // namespace qz::proto
