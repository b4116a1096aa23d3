#include "text/phrases.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

namespace qz::text {
namespace {

constexpr Phrase phrases[] = {
#include "text/phrases/admin.inc"
#include "text/phrases/client.inc"
#include "text/phrases/service.inc"
};
constexpr Phrase messages[] = {
#include "text/phrases/messages.inc"
};

// What both languages must have in the same order: places for values, line breaks, and spaces at the ends.
std::string frame_of(std::string_view text) {
    std::string frame = text.starts_with(' ') ? " " : "";
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\n') frame += '\n';
        if (text[i] == '{') frame += text.substr(i, text.find('}', i) + 1 - i);
    }
    while (frame.contains("{tr}")) frame.replace(frame.find("{tr}"), 4, "{}");
    return text.ends_with(' ') ? frame + ' ' : frame;
}

TEST(Phrases, HaveOneEnglishFormThatFits) {
    std::set<std::string_view> seen;
    for (const auto& phrase : phrases) EXPECT_TRUE(seen.insert(phrase.russian).second) << phrase.russian;
    const auto check = [](const Phrase& phrase) {
        EXPECT_EQ(frame_of(phrase.english), frame_of(phrase.russian)) << phrase.russian;
        EXPECT_EQ(phrase.english.find_first_of("\xd0\xd1"), phrase.english.npos) << phrase.english;  // Cyrillic
    };
    for (const auto& phrase : phrases) check(phrase);
    for (const auto& message : messages) check(message);
}

}  // namespace
}  // namespace qz::text
