#include "base/text.h"

#include <utf8proc.h>

#include <algorithm>
#include <array>

namespace qz {

namespace {

// The white space of Unicode, longest encodings first.
constexpr std::array<std::string_view, 25> spaces = {
    "\u1680", "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007",
    "\u2008", "\u2009", "\u200a", "\u2028", "\u2029", "\u202f", "\u205f", "\u3000", "\u0085",
    "\u00a0", " ",      "\t",     "\n",     "\v",     "\f",     "\r"};

// How long the next character is; not positive, and `point` -1, when it is none.
utf8proc_ssize_t next_point(std::string_view text, utf8proc_int32_t& point) {
    return utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(text.data()),
                            std::min<std::size_t>(text.size(), 4), &point);
}

constexpr bool continues(char byte) { return (byte & 0xc0) == 0x80; }

}  // namespace

bool is_utf8(std::string_view text) {
    while (!text.empty()) {
        if (std::uint8_t(text[0]) < 0x80) {
            text.remove_prefix(1);
            continue;
        }
        utf8proc_int32_t point;
        const auto size = next_point(text, point);
        if (size <= 0) return false;
        text.remove_prefix(size);
    }
    return true;
}

std::string_view trim(std::string_view text) {
    const auto cut = [&](auto touches, auto remove) {
        for (;;) {
            const auto space = std::ranges::find_if(spaces, touches);
            if (space == spaces.end()) return;
            remove(space->size());
        }
    };
    cut([&](auto space) { return text.starts_with(space); }, [&](auto size) { text.remove_prefix(size); });
    cut([&](auto space) { return text.ends_with(space); }, [&](auto size) { text.remove_suffix(size); });
    return text;
}

std::string without_controls(std::string_view text, std::string_view instead) {
    std::string kept;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = std::uint8_t(text[i]);
        // U+0080 to U+009F take two bytes
        const bool high = byte == 0xc2 && i + 1 < text.size() && std::uint8_t(text[i + 1]) < 0xa0;
        if (high) ++i;
        if (high || byte < 0x20 || byte == 0x7f)
            kept += instead;
        else
            kept += text[i];
    }
    return kept;
}

std::string person_name(std::string_view claimed) {
    constexpr std::size_t longest = 40;
    constexpr std::u32string_view joiners = U"\u200c\u200d",  // some scripts are spelled with them
        quotes = U"\"«»“”„‟";
    std::string name;
    for (utf8proc_int32_t point; !claimed.empty();) {
        const auto size = next_point(claimed, point);
        if (size <= 0) {
            claimed.remove_prefix(1);
            continue;
        }
        const auto letter = claimed.substr(0, std::size_t(size));
        claimed.remove_prefix(letter.size());
        const auto category = utf8proc_category(point);
        const bool unseen = category == UTF8PROC_CATEGORY_CC || category == UTF8PROC_CATEGORY_CF;
        if (std::ranges::find(spaces, letter) != spaces.end()) {
            if (!name.empty() && !name.ends_with(' ')) name += ' ';
        } else if (joiners.contains(char32_t(point)) || (!unseen && !quotes.contains(char32_t(point)))) {
            name += letter;
        }
    }
    return std::string(trim(first_chars(name, longest)));
}

std::string to_utf8(std::string text) {
    utf8proc_int32_t point;
    for (std::size_t at = 0; at < text.size();) {
        const auto size = next_point(std::string_view(text).substr(at), point);
        if (size <= 0) text.replace(at, 1, "\uFFFD");
        at += size > 0 ? std::size_t(size) : 3;
    }
    return text;
}

std::string lower_case(std::string_view text) {
    std::string lower;
    for (utf8proc_int32_t point; !text.empty();) {
        const auto size = next_point(text, point);
        if (size <= 0) break;
        utf8proc_uint8_t letter[4];
        lower.append(reinterpret_cast<const char*>(letter), utf8proc_encode_char(utf8proc_tolower(point), letter));
        text.remove_prefix(size);
    }
    return lower;
}

std::string_view first_chars(std::string_view text, std::size_t count) {
    for (std::size_t i = 0; i < text.size(); ++i)
        if (!continues(text[i]) && count-- == 0) return text.substr(0, i);
    return text;
}

bool longer_than(std::string_view text, std::size_t chars) { return first_chars(text, chars).size() < text.size(); }

std::string_view first_bytes(std::string_view text, std::size_t size) {
    if (text.size() <= size) return text;
    while (size && continues(text[size])) --size;
    return text.substr(0, size);
}

std::string_view next_line(std::string_view& text) {
    const auto end = text.find('\n');
    auto line = text.substr(0, end);
    text = end == text.npos ? std::string_view() : text.substr(end + 1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

}  // namespace qz
