// Errors are values: an operation that can fail returns a Result, and no exception leaves a library.
#pragma once
#include <expected>
#include <string>
#include <utility>

namespace qz {

// What went wrong: the text that a user may see, and the number that rules branch on.
// 1 to 19999 are the operating system's (platform/errors.h); libraries number theirs above that.
struct Error {
    std::string text;
    int code = 0;

    bool operator==(const Error&) const = default;
};

template <class T = void>
using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(std::string text, int code = 0) {
    return std::unexpected(Error{std::move(text), code});
}
inline std::unexpected<Error> fail(Error error) { return std::unexpected(std::move(error)); }

}  // namespace qz
