// What a widget shows. The type keeps apart what the program says and what people wrote:
//
//     label(ui, "Журналы")                            a text of the program, shown in the person's language
//     label(ui, filled("Подключается {}", name))      the same with values in the places of its "{}"
//     label(ui, of_service(status))                   the same when it comes from the service
//     label(ui, as_is(name))                          names, chat, files, lists: never translated
#pragma once
#include <QString>
#include <string_view>

#include "text/text.h"

namespace qz::ui {

inline QString to_qt(std::string_view text) { return QString::fromUtf8(text.data(), qsizetype(text.size())); }

// In a line with other texts: one that is read from right to left doesn't turn them round.
inline std::string isolated(std::string_view text) { return "\u2068" + std::string(text) + "\u2069"; }

class Text {
public:
    Text() = default;
    Text(const char* russian) : Text(russian, text::tr(russian)) {}
    Text(std::string_view source, std::string_view shown) : shown_(to_qt(shown)), source_(source) {}

    const QString& shown() const { return shown_; }
    // What it was made of: stays the same in another language and with other values.
    std::string_view source() const { return source_; }
    bool empty() const { return shown_.isEmpty(); }

private:
    QString shown_;
    std::string source_;
};

inline Text as_is(std::string_view text) { return {text, text}; }

// What the service says: a text of the program that comes with its values in it.
inline Text of_service(std::string_view russian) { return {russian, text::tr_message(russian)}; }

template <class... Values>
Text filled(const char* russian, const Values&... values) {
    return {russian, text::format(russian, values...)};
}

}  // namespace qz::ui
