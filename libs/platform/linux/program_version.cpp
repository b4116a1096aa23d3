#include "platform/program_version.h"

#include <elf.h>

#include <cstdio>

#include "base/product.h"
#include "platform/files.h"

namespace qz::platform {
namespace {

constexpr std::string_view owner("Q-Zandrel\0\0", 12);
constexpr std::size_t most_segments = 64, largest_notes = 65536;

template <class T>
std::optional<T> take(ByteView from) {
    if (from.size() < sizeof(T)) return std::nullopt;
    T value;
    std::memcpy(&value, from.data(), sizeof value);
    return value;
}

// Name and text of a note each fill up to four bytes.
std::optional<std::string> find_version(ByteView notes) {
    while (const auto head = take<Elf64_Nhdr>(notes)) {
        notes = notes.subspan(sizeof *head);
        const std::size_t name = (std::size_t(head->n_namesz) + 3) & ~3, text = (std::size_t(head->n_descsz) + 3) & ~3;
        if (name + text > notes.size()) break;
        if (as_text(notes.first(name)) == owner) return std::string(as_text(notes.subspan(name, head->n_descsz)));
        notes = notes.subspan(name + text);
    }
    return std::nullopt;
}

}  // namespace

std::optional<std::string> program_version(const Path& program) {
    const auto file = open_plain_file(program);
    if (!file) return std::nullopt;
    const auto part = [&](std::uint64_t from, std::size_t size) {
        return read_file(*file, size, from).value_or(Bytes());
    };
    const auto head = take<Elf64_Ehdr>(part(0, sizeof(Elf64_Ehdr)));
    if (!head || !as_text(head->e_ident).starts_with(ELFMAG) || head->e_ident[EI_CLASS] != ELFCLASS64 ||
        head->e_phentsize != sizeof(Elf64_Phdr))
        return std::nullopt;
    const auto segments = part(head->e_phoff, std::min<std::size_t>(head->e_phnum, most_segments) * sizeof(Elf64_Phdr));
    for (ByteView rest = segments; const auto segment = take<Elf64_Phdr>(rest); rest = rest.subspan(sizeof *segment))
        if (segment->p_type == PT_NOTE)
            if (auto version = find_version(part(segment->p_offset, std::min(segment->p_filesz, largest_notes))))
                return version;
    return std::nullopt;
}

bool tells_version(int count, char** words) {
    if (count != 2 || std::string_view(words[1]) != "--version") return false;
    std::puts(product::version.data());
    return true;
}

}  // namespace qz::platform
