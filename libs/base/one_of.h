#pragma once
#include <concepts>

namespace qz {

template <class T, class... Types>
concept one_of = (std::same_as<T, Types> || ...);

}  // namespace qz
