// Messages typed by hand, for any message set:
//
//   ConsentMask 17 true 12          the message's name, then its fields in order
//   ChatSend "hello there"          a text with spaces in quotes; \" \\ and \n in it
//   Input ( PointerMove 100 200 )   a message inside a message, or a list, in brackets
//   GroupPut - name                 "-": an optional field that is absent
//   Hello 00ff true                 bytes as hexadecimal digits
#pragma once
#include <charconv>
#include <optional>
#include <string>
#include <string_view>

#include "proto/describe.h"

namespace qz::test {

class Words {
public:
    explicit Words(std::string_view line) : rest_(line) {}

    std::optional<std::string> next() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r"), rest_.size()));
        if (rest_.empty()) return {};
        std::string word;
        if (rest_[0] != '"') {
            word = rest_.substr(0, rest_.find_first_of(" \t\r"));
            rest_.remove_prefix(word.size());
            return word;
        }
        for (std::size_t i = 1; i < rest_.size(); ++i) {
            if (rest_[i] == '"') {
                rest_.remove_prefix(i + 1);
                return word;
            }
            if (rest_[i] == '\\' && ++i < rest_.size() && rest_[i] == 'n')
                word += '\n';
            else if (i < rest_.size())
                word += rest_[i];
        }
        return {};  // no closing quote
    }
    // Takes the next word if it is `word`.
    bool skip(std::string_view word) {
        Words ahead(*this);
        if (ahead.next() != word) return false;
        *this = ahead;
        return true;
    }
    std::string_view rest() const { return rest_; }

private:
    std::string_view rest_;
};

template <class T>
bool read_value(Words& in, T& value);

// A message with its name; false when the set has none of that name, or a field is wrong.
template <class... A>
bool read_message(Words& in, std::variant<A...>& message) {
    const auto name = in.next();
    bool done = false;
    const auto attempt = [&]<class M>(std::type_identity<M>) {
        if (name != proto::names::type_name<M>()) return false;
        if constexpr (!proto::compact::is_reserved<M>) done = read_value(in, message.template emplace<M>());
        return true;
    };
    return name && (attempt(std::type_identity<A>()) || ...) && done;
}

template <class T>
bool read_value(Words& in, T& value) {
    using namespace proto::compact;
    if constexpr (is_a<T, std::optional>) {
        return in.skip("-") || read_value(in, value.emplace());
    } else if constexpr (is_a<T, std::vector> && !std::same_as<T, Bytes>) {
        if (!in.skip("(")) return false;
        while (!in.skip(")"))
            if (!read_value(in, value.emplace_back())) return false;
        return true;
    } else if constexpr (proto::is_one_of<T>) {
        return read_message(in, static_cast<typename T::Variant&>(value));
    } else if constexpr (is_a<T, std::variant>) {
        return in.skip("(") && read_message(in, value) && in.skip(")");
    } else if constexpr (is_a<T, std::shared_ptr>) {
        auto inner = std::make_shared<std::remove_const_t<typename T::element_type>>();
        value = inner;
        return read_value(in, *inner);
    } else if constexpr (is_secret<T>) {
        return read_value(in, value.reveal());
    } else if constexpr (std::is_class_v<T> && std::is_aggregate_v<T> && !is_byte_array<T>) {
        bool whole = true;
        boost::pfr::for_each_field(value, [&](auto& field) { whole = whole && read_value(in, field); });
        return whole;
    } else {
        const auto word = in.next();
        if (!word) return false;
        const char *first = word->data(), *last = first + word->size();
        if constexpr (std::same_as<T, bool>) {
            value = word == "true";
            return value || word == "false";
        } else if constexpr (std::is_enum_v<T>) {
            std::uint32_t index = 0;
            const bool whole = std::from_chars(first, last, index).ptr == last && index < variant_count(T());
            value = T(index);
            return whole;
        } else if constexpr (std::integral<T>) {
            const auto [end, error] = std::from_chars(first, last, value);
            return end == last && error == std::errc();
        } else if constexpr (std::same_as<T, std::string>) {
            value = *word;
            return true;
        } else {
            Bytes bytes(word->size() / 2);
            for (std::size_t i = 0; i < bytes.size(); ++i)
                if (std::from_chars(first + 2 * i, first + 2 * i + 2, bytes[i], 16).ptr != first + 2 * i + 2)
                    return false;
            if constexpr (is_byte_array<T>) {
                if (bytes.size() != value.size()) return false;
                std::ranges::copy(bytes, value.begin());
            } else {
                value = std::move(bytes);
            }
            return word->size() % 2 == 0;
        }
    }
}

}  // namespace qz::test
