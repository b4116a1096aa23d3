#include "command_line.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cstdint>

#include "base/bytes.h"

namespace q_service {
namespace {

// SipHash-1-3 under the key zero.
std::uint64_t hash(std::string text) {
    std::uint64_t a = 0x736f6d6570736575, b = 0x646f72616e646f6d, c = 0x6c7967656e657261, d = 0x7465646279746573;
    const auto mix = [&] {
        a += b, c += d, b = std::rotl(b, 13) ^ a, d = std::rotl(d, 16) ^ c, a = std::rotl(a, 32);
        c += b, a += d, b = std::rotl(b, 17) ^ c, d = std::rotl(d, 21) ^ a, c = std::rotl(c, 32);
    };
    const auto size = std::uint8_t(text.size());
    text.resize(text.size() / 8 * 8 + 8);
    text.back() = char(size);
    for (std::size_t at = 0; at < text.size(); at += 8) {
        const auto block = qz::load_le<std::uint64_t>(qz::as_bytes(text).data() + at);
        d ^= block;
        mix();
        a ^= block;
    }
    c ^= 0xff;
    for (int round = 0; round < 3; ++round) mix();
    return a ^ b ^ c ^ d;
}

}  // namespace

Command choose(std::span<const std::string> arguments) {
    const auto has = [&](std::string_view word) { return std::ranges::find(arguments, word) != arguments.end(); };
    if (!arguments.empty() && arguments[0] == "--clipboard")
        return {Mode::clipboard_helper, arguments.size() > 1 ? arguments[1] : ""};
    if (const auto word = std::ranges::find(arguments, "--desktop");
        word != arguments.end() && word + 1 != arguments.end())
        return {Mode::desktop_helper, word[1]};

    const bool install = has("install"), remove = has("remove");
    if (install && !remove) return {.mode = Mode::install};
    if (remove && !install) return {Mode::remove, "", has("--quiet")};
    return {.mode = has("--console") ? Mode::console : Mode::service};
}

std::string console_name(std::string state_folder) {
    for (char& c : state_folder)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return fmt::format("Q-Zandrel-Service-Console-{:x}", hash(state_folder + '\xff'));
}

}  // namespace q_service
