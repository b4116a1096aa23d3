// What people read. Texts are written in Russian where they are used; phrases/ has their English.
#pragma once
#include <fmt/format.h>

#include <initializer_list>
#include <string>
#include <string_view>

#include "base/result.h"

namespace qz::text {

enum class Language { russian, english };

Language language();                            // this person's choice, read once; Russian without one
Result<> set_language(Language language);       // at once for this program, for others when they start
void follow_system();                           // this program speaks the system's language, or the terminal's, instead
std::string_view tr(std::string_view russian);  // the text itself when there is no English; allocates nothing

std::string fill(std::string_view shown, std::initializer_list<std::string> values);

// tr with the values in the places of its "{}". These know no formats: the caller writes out anything special.
template <class... Values>
std::string format(std::string_view russian, const Values&... values) {
    return fill(tr(russian), {fmt::to_string(values)...});
}

// For what comes in Russian with its values in it, such as the service's messages.
std::string tr_message(std::string_view russian);

}  // namespace qz::text
