// The compact encoding of every structured message.
//
// A message is a plain struct with its fields in wire order; a choice between messages is a std::variant
// (enumeration in the encoding), its alternatives in index order. From these descriptions alone come
// writer and reader:
//
//   bool, std::uint8_t                one byte
//   other whole numbers               varint; signed ones zigzag first
//   ByteArray<N>                      the bytes
//   std::string, Bytes                varint length, bytes; texts are checked to be UTF-8
//   std::string_view, ByteView        the same; what is read lies in the bytes that were given
//   Secret<T>, SecretArray<N>         as the plain type
//   std::vector<T>                    varint count, elements
//   std::optional<T>                  0, or 1 and the value
//   SharedBytes                       as Bytes
//   std::shared_ptr<const T>          the value (messages that contain their own kind)
//   enum class                        varint index; variant_count(E) tells how many there are
#pragma once
#include <boost/pfr/core.hpp>
#include <concepts>
#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "base/secret.h"
#include "base/shared_bytes.h"
#include "proto/one_of.h"
#include "proto/pack.h"

namespace qz::proto {

namespace compact {

template <class T, template <class...> class Template>
constexpr bool is_a = false;
template <template <class...> class Template, class... A>
constexpr bool is_a<Template<A...>, Template> = true;
template <class T>
constexpr bool is_byte_array = false;
template <std::size_t N>
constexpr bool is_byte_array<ByteArray<N>> = true;
template <class T>
constexpr bool is_secret = is_a<T, Secret>;
template <std::size_t N>
constexpr bool is_secret<SecretArray<N>> = true;
template <class T>
constexpr bool is_reserved = false;
template <int index>
constexpr bool is_reserved<Reserved<index>> = true;

// As std::visit, which takes far longer to compile for large sets.
template <class V, class F>
void visit(const V& value, F&& f) {
    [&]<std::size_t... i>(std::index_sequence<i...>) {
        using Call = void (*)(const V&, F&);
        static constexpr Call calls[] = {[](const V& v, F& g) { g(*std::get_if<i>(&v)); }...};
        calls[value.index()](value, f);
    }(std::make_index_sequence<std::variant_size_v<V>>());
}

void put_varint(Bytes& out, std::uint64_t value);
void put_bytes(Bytes& out, ByteView value);

template <class T>
void put(Bytes& out, const T& value) {
    if constexpr (std::same_as<T, bool> || std::same_as<T, std::uint8_t>) {
        out.push_back(value);
    } else if constexpr (std::unsigned_integral<T>) {
        put_varint(out, value);
    } else if constexpr (std::signed_integral<T>) {
        static_assert(sizeof(T) > 1);
        using U = std::make_unsigned_t<T>;
        put_varint(out, U(U(U(value) << 1) ^ U(value >> (sizeof(T) * 8 - 1))));
    } else if constexpr (std::is_enum_v<T>) {
        put_varint(out, std::uint32_t(value));
    } else if constexpr (is_byte_array<T>) {
        append(out, value);
    } else if constexpr (std::same_as<T, std::string> || std::same_as<T, std::string_view>) {
        put_bytes(out, as_bytes(value));
    } else if constexpr (is_secret<T>) {
        put(out, value.reveal());
    } else if constexpr (std::same_as<T, Bytes> || std::same_as<T, ByteView>) {
        put_bytes(out, value);
    } else if constexpr (std::same_as<T, SharedBytes>) {
        put_bytes(out, *value);
    } else if constexpr (is_a<T, std::vector>) {
        put_varint(out, value.size());
        for (const auto& element : value) put(out, element);
    } else if constexpr (is_a<T, std::optional>) {
        out.push_back(value.has_value());
        if (value) put(out, *value);
    } else if constexpr (is_a<T, std::shared_ptr>) {
        put(out, *value);
    } else if constexpr (is_one_of<T>) {
        put(out, static_cast<const typename T::Variant&>(value));
    } else if constexpr (is_a<T, std::variant>) {
        put_varint(out, std::uint32_t(value.index()));
        visit(value, [&](const auto& alternative) { put(out, alternative); });
    } else if constexpr (!std::is_empty_v<T>) {
        boost::pfr::for_each_field(value, [&](const auto& field) { put(out, field); });
    }
}

struct Reader {
    ByteView rest;
    int depth = 0;
    const char* fault = nullptr;

    bool refuse(const char* why);
    bool refuse_end();
    bool refuse_index();

    bool take(std::size_t size, ByteView& part);
    bool take_length(ByteView& part);  // the length lies in front
    bool take_text(ByteView& part);    // the same, and UTF-8
    bool take_flag(bool& flag, const char* fault);
    bool varint(std::uint64_t& value, int width);
    template <std::unsigned_integral T>
    bool varint(T& value) {
        std::uint64_t wide;
        if (!varint(wide, std::numeric_limits<T>::digits)) return false;
        value = T(wide);
        return true;
    }
};

// Messages that contain their own kind may do so this often.
inline constexpr int max_depth = 8;

template <class T>
bool get(Reader& in, T& value);

template <class V, std::size_t index>
bool get_alternative(Reader& in, V& value) {
    using T = std::variant_alternative_t<index, V>;
    if constexpr (is_reserved<T>) {
        return in.refuse_index();
    } else {
        return get(in, value.template emplace<index>());
    }
}

template <class V>
bool get_variant(Reader& in, V& value) {
    std::uint32_t index;
    if (!in.varint(index)) return false;
    if (index >= std::variant_size_v<V>) return in.refuse_index();
    static constexpr auto readers = []<std::size_t... i>(std::index_sequence<i...>) {
        return std::array{&get_alternative<V, i>...};
    }(std::make_index_sequence<std::variant_size_v<V>>());
    return readers[index](in, value);
}

template <class T>
bool get(Reader& in, T& value) {
    ByteView part;
    if constexpr (std::same_as<T, bool>) {
        return in.take_flag(value, "Found a bool that wasn't 0 or 1");
    } else if constexpr (std::same_as<T, std::uint8_t>) {
        if (!in.take(1, part)) return false;
        value = part[0];
        return true;
    } else if constexpr (std::unsigned_integral<T>) {
        return in.varint(value);
    } else if constexpr (std::signed_integral<T>) {
        std::make_unsigned_t<T> zigzag;
        if (!in.varint(zigzag)) return false;
        value = T(T(zigzag >> 1) ^ -T(zigzag & 1));
        return true;
    } else if constexpr (std::is_enum_v<T>) {
        std::uint32_t index;
        if (!in.varint(index)) return false;
        if (index >= variant_count(T())) return in.refuse_index();
        value = T(index);
        return true;
    } else if constexpr (is_byte_array<T>) {
        if (!in.take(value.size(), part)) return false;
        std::copy(part.begin(), part.end(), value.begin());
        return true;
    } else if constexpr (std::same_as<T, std::string> || std::same_as<T, std::string_view>) {
        if (!in.take_text(part)) return false;
        value = as_text(part);
        return true;
    } else if constexpr (is_secret<T>) {
        return get(in, value.reveal());
    } else if constexpr (std::same_as<T, ByteView>) {
        return in.take_length(value);
    } else if constexpr (std::same_as<T, Bytes>) {
        if (!in.take_length(part)) return false;
        value.assign(part.begin(), part.end());
        return true;
    } else if constexpr (std::same_as<T, SharedBytes>) {
        if (!in.take_length(part)) return false;
        value = std::make_shared<Bytes>(part.begin(), part.end());
        return true;
    } else if constexpr (is_a<T, std::vector>) {
        std::uint64_t count;
        if (!in.varint(count)) return false;
        if (count > in.rest.size()) return in.refuse_end();
        // No memory is reserved for elements that only the count announces.
        value.clear();
        while (count--)
            if (!get(in, value.emplace_back())) return false;
        return true;
    } else if constexpr (is_a<T, std::optional>) {
        value.reset();
        bool present;
        if (!in.take_flag(present, "Found an Option discriminant that wasn't 0 or 1")) return false;
        return !present || get(in, value.emplace());
    } else if constexpr (is_a<T, std::shared_ptr>) {
        if (in.depth == max_depth) return in.refuse_index();
        ++in.depth;
        auto inner = std::make_shared<std::remove_const_t<typename T::element_type>>();
        const bool whole = get(in, *inner);
        --in.depth;
        value = std::move(inner);
        return whole;
    } else if constexpr (is_one_of<T>) {
        return get_variant(in, static_cast<typename T::Variant&>(value));
    } else if constexpr (is_a<T, std::variant>) {
        return get_variant(in, value);
    } else if constexpr (std::is_empty_v<T>) {
        return true;
    } else {
        bool whole = true;
        boost::pfr::for_each_field(value, [&](auto& field) { whole = whole && get(in, field); });
        return whole;
    }
}

}  // namespace compact

template <class T>
void pack_to(Bytes& out, const T& message) {
    compact::put(out, message);
}

template <class T>
std::optional<T> unpack(ByteView bytes, const char** fault) {
    compact::Reader in{bytes};
    std::optional<T> message(std::in_place);
    if (!compact::get(in, *message)) {
        message.reset();
        if (fault) *fault = in.fault;
    }
    return message;
}

template <class Set>
OneOf<Set>::OneOf() = default;
template <class Set>
OneOf<Set>::OneOf(OneOf&&) noexcept = default;
template <class Set>
OneOf<Set>& OneOf<Set>::operator=(OneOf&&) noexcept = default;
template <class Set>
OneOf<Set>::~OneOf() = default;

template <class Set>
OneOf<Set>::OneOf(std::uint32_t index, void* message) {
    static constexpr auto moves = []<std::size_t... i>(std::index_sequence<i...>) {
        return std::array{+[](Variant& to, void* from) {
            to.template emplace<i>(std::move(*static_cast<std::variant_alternative_t<i, Variant>*>(from)));
        }...};
    }(std::make_index_sequence<std::variant_size_v<Variant>>());
    moves[index](*this, message);
}

}  // namespace qz::proto
