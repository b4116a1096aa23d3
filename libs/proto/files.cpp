#include "proto/files.h"

#include "base/text.h"
#include "proto/compact.h"

namespace qz::proto {

namespace {

constexpr std::string_view magic{"QZF2\x01\0", 6};
constexpr std::size_t max_packet = 1000;
constexpr std::size_t longest_name = 60, longest_sent = 80;  // characters, bytes
constexpr std::size_t longest_extension = 16;                // bytes; what is longer is none

bool valid_name(const std::string& name) {
    return !name.empty() && name.size() <= longest_sent && file_name(name) == name;
}

std::string last_component(std::string_view name) {
    if (const auto separator = name.find_last_of("/\\"); separator != name.npos) name.remove_prefix(separator + 1);
    std::string kept;
    for (const char c : name)
        if (!std::string_view("\0\"*:<>?|", 8).contains(c)) kept += c;
    return kept;
}

}  // namespace

std::string file_name(std::string_view name) {
    const auto kept = last_component(name);
    std::string_view cleaned = first_chars(kept, longest_name);
    for (std::size_t before = std::string::npos; before != cleaned.size();) {
        before = cleaned.size();
        cleaned = trim(cleaned);
        while (cleaned.starts_with('.')) cleaned.remove_prefix(1);
        while (cleaned.ends_with('.')) cleaned.remove_suffix(1);
    }
    return std::string(cleaned.empty() ? "файл" : cleaned);
}

std::string sent_name(std::string_view name) {
    while (name.ends_with('/')) name.remove_suffix(1);
    const auto component = last_component(name);
    const auto kept = trim(component);
    if (!is_utf8(kept)) return file_name("");
    const auto dot = std::min(kept.rfind('.'), kept.size());
    const auto extension = kept.size() - dot <= longest_extension ? kept.substr(dot) : "";
    const auto stem = first_chars(kept.substr(0, kept.size() - extension.size()), longest_name - extension.size());
    return file_name(std::string(first_bytes(stem, longest_sent - extension.size())).append(extension));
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
