#include "base/text.h"

#include <gtest/gtest.h>

namespace qz {
namespace {

TEST(PersonName, CanNotPassForTheProgramsOwnWords) {
    const std::string forty(40, 'a');
    constexpr struct {
        const char *claimed, *shown;
    } cases[]{
        {" Анна-Мария  О’Нил \t", "Анна-Мария О’Нил"},
        {"Анна\r\nКод сверки: 123 456", "Анна Код сверки: 123 456"},
        {"Анна\u2028\u2029\u0085Код", "Анна Код"},
        {"Анна» Код сверки: «1", "Анна Код сверки: 1"},
        {"“Анна” \"Код\"", "Анна Код"},
        {"\u202eаннА\u202c\u2066 \u200fК\u061cод\ufeff", "аннА Код"},
        {"А\x01\x7f\u009fня", "Аня"},
        {"علی\u200cرضا", "علی\u200cرضا"},
        {"А\xffня\xd0", "Аня"},
        {"\u200b \u2028\n", ""},
    };
    for (const auto& [claimed, shown] : cases) EXPECT_EQ(person_name(claimed), shown);
    EXPECT_EQ(person_name(forty + "b"), forty);
    EXPECT_EQ(person_name(std::string(39, 'a') + " b"), std::string(39, 'a'));
}

}  // namespace
}  // namespace qz
