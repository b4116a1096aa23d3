// Passwords and keys: wiped when they go, and never printed.
#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"

namespace qz {

void wipe(void* data, std::size_t size);
inline void wipe(std::string& text) {
    text.resize(text.capacity());
    wipe(text.data(), text.size());
    text.clear();
}
inline void wipe(Bytes& bytes) {
    bytes.resize(bytes.capacity());
    wipe(bytes.data(), bytes.size());
    bytes.clear();
}

// A text or a byte string that is secret. Copies are explicit (clone), so that each one is meant. A short text lies
// inside the string object, where a move leaves it behind: hence each source is wiped.
template <class Storage>
class Secret {
public:
    Secret() = default;
    explicit Secret(Storage value) : value_(std::move(value)) { wipe(value); }
    Secret(Secret&& other) noexcept { take(other); }
    Secret& operator=(Secret&& other) noexcept {
        if (this != &other) {
            clear();
            take(other);
        }
        return *this;
    }
    ~Secret() { clear(); }

    Secret clone() const { return Secret(Storage(value_)); }
    const Storage& reveal() const { return value_; }
    Storage& reveal() { return value_; }
    bool empty() const { return value_.empty(); }
    void clear() { wipe(value_); }

private:
    void take(Secret& other) noexcept {
        value_ = std::move(other.value_);
        other.clear();
    }
    Storage value_;
};
using SecretText = Secret<std::string>;
using SecretBytes = Secret<Bytes>;

// A key of fixed size.
template <std::size_t N>
class SecretArray {
public:
    SecretArray() = default;
    explicit SecretArray(const ByteArray<N>& value) : value_(value) {}
    SecretArray(const SecretArray&) = default;
    SecretArray& operator=(const SecretArray&) = default;
    ~SecretArray() { wipe(value_.data(), N); }

    const ByteArray<N>& reveal() const { return value_; }
    ByteArray<N>& reveal() { return value_; }

private:
    ByteArray<N> value_{};
};
using Key32 = SecretArray<32>;

}  // namespace qz
