// Every program carries its version in a note, where platform/program_version.h reads it.
#include <algorithm>
#include <cstdint>

#include "base/product.h"

namespace {

struct Note {
    std::uint32_t name_size = sizeof name, text_size = qz::product::version.size(), type = 1;
    char name[12] = "Q-Zandrel\0";
    char text[(qz::product::version.size() + 3) / 4 * 4]{};
};

[[gnu::section(".note.q-zandrel"), gnu::used]] constexpr auto note = [] {
    Note note;
    std::ranges::copy(qz::product::version, note.text);
    return note;
}();

}  // namespace
