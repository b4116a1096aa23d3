// A large set of messages: `Set::Variant`, a std::variant, to be used as one (std::get_if, std::visit ...).
//
// With a hundred alternatives it takes ten seconds to compile how a variant is made, moved and destroyed. OneOf
// compiles that once: the set's header says `extern template class OneOf<Set>;`, its .cpp `template class OneOf<Set>;`.
#pragma once
#include <concepts>
#include <cstdint>
#include <type_traits>
#include <variant>

namespace qz::proto {

// Where a variant's alternative stands, without making the variant.
template <class T, class V>
struct IndexIn;
template <class T, class... A>
    requires(std::same_as<T, A> || ...)
struct IndexIn<T, std::variant<A...>> {
    static constexpr std::uint32_t value = [] {
        std::uint32_t index = 0;
        (void)((std::same_as<T, A> || (++index, false)) || ...);
        return index;
    }();
};

template <class Set>
class OneOf : public Set::Variant {
public:
    using Variant = typename Set::Variant;

    template <class T>
        requires requires { IndexIn<T, typename Set::Variant>::value; }
    OneOf(T message) : OneOf(IndexIn<T, Variant>::value, &message) {}
    OneOf();
    OneOf(OneOf&&) noexcept;
    OneOf& operator=(OneOf&&) noexcept;
    ~OneOf();

private:
    OneOf(std::uint32_t index, void* message);  // moves the message in
};

template <class T>
constexpr bool is_one_of = false;
template <class Set>
constexpr bool is_one_of<OneOf<Set>> = true;

}  // namespace qz::proto
