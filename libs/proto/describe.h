// Messages as text for people, made from the names of their types and fields.
#pragma once
#include <fmt/format.h>

#include <span>

#include "proto/compact.h"

namespace qz::proto {

namespace names {

// The compiler writes the name of a template argument into the function's own.
template <class T>
constexpr std::string_view type_name() {
    std::string_view name = __PRETTY_FUNCTION__;
    name.remove_suffix(1);
    return name.substr(name.find_last_of(": ") + 1);
}
template <const auto* field>
constexpr std::string_view pointer_name() {
    std::string_view name = __PRETTY_FUNCTION__;
    name.remove_suffix(1);
    return name.substr(name.rfind('.') + 1);
}
template <class T>
struct Sample {
    static const T value;  // never defined: only the addresses of its fields have names
};
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wundefined-var-template"
template <class T, std::size_t... i>
constexpr auto field_names(std::index_sequence<i...>) {
    return std::array{pointer_name<&boost::pfr::get<i>(Sample<T>::value)>()...};
}
#pragma clang diagnostic pop

}  // namespace names

// Plain functions keep the code for large message sets small.
struct Description {
    std::string text;
    bool brief = false;  // of bytes only their number

    [[gnu::noinline]] void add(std::string_view more) { text += more; }
    [[gnu::noinline]] void number(std::int64_t value) { text += fmt::to_string(value); }
    [[gnu::noinline]] void number(std::uint64_t value) { text += fmt::to_string(value); }
    [[gnu::noinline]] void quoted(std::string_view value) {
        text += '"';
        for (const char c : value) {
            if (c == '"' || c == '\\')
                (text += '\\') += c;
            else if (c == '\n')
                text += "\\n";
            else if (c == '\r')
                text += "\\r";
            else if (c == '\t')
                text += "\\t";
            else if (std::uint8_t(c) < 0x20 || c == 0x7f)
                text += fmt::format("\\u{{{:x}}}", std::uint8_t(c));
            else
                text += c;
        }
        text += '"';
    }

    template <class T>
    void value(const T& from) {
        if constexpr (compact::is_secret<T>) {
            add("…");
        } else if constexpr (std::same_as<T, bool>) {
            add(from ? "true" : "false");
        } else if constexpr (std::unsigned_integral<T>) {
            number(std::uint64_t(from));
        } else if constexpr (std::signed_integral<T>) {
            number(std::int64_t(from));
        } else if constexpr (std::same_as<T, std::string>) {
            quoted(from);
        } else if constexpr (compact::is_byte_array<T> || std::same_as<T, Bytes>) {
            bytes(from);
        } else if constexpr (std::same_as<T, SharedBytes>) {
            bytes(*from);
        } else if constexpr (compact::is_a<T, std::shared_ptr>) {
            value(*from);
        } else if constexpr (is_one_of<T>) {
            value(static_cast<const typename T::Variant&>(from));
        } else if constexpr (compact::is_a<T, std::variant>) {
            compact::visit(from, [&](const auto& kind) { record(kind); });
        } else if constexpr (compact::is_a<T, std::vector>) {
            list(std::span(from));
        } else if constexpr (compact::is_a<T, std::optional>) {
            if (!from) return add("None");
            add("Some(");
            value(*from);
            add(")");
        } else {
            record(from);
        }
    }
    void bytes(ByteView from) {
        if (brief)
            add(fmt::format("<{} bytes>", from.size()));
        else
            list(from);
    }
    template <class T>
    void list(std::span<const T> elements) {
        const char* before = "[";
        for (const auto& element : elements) {
            add(std::exchange(before, ", "));
            value(element);
        }
        add(elements.empty() ? "[]" : "]");
    }
    template <class T>
    void record(const T& from) {
        add(names::type_name<T>());
        if constexpr (!std::is_empty_v<T>) {
            static constexpr auto fields =
                names::field_names<T>(std::make_index_sequence<boost::pfr::tuple_size_v<T>>());
            boost::pfr::for_each_field(from, [&](const auto& field, std::size_t index) {
                add(index ? ", " : " { ");
                add(fields[index]);
                add(": ");
                value(field);
            });
            add(" }");
        }
    }
};

// For any message, with the number of bytes in place of long byte strings.
template <class T>
std::string describe_briefly(const T& message) {
    Description description{{}, true};
    description.value(message);
    return std::move(description.text);
}

}  // namespace qz::proto
