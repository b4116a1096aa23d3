// Bytes that nobody copies on their way: any number of holders read them, and they last as long as one of these does.
#pragma once
#include <memory>

#include "base/bytes.h"

namespace qz {

class SharedBytes {
public:
    SharedBytes() = default;
    SharedBytes(std::shared_ptr<const Bytes> bytes) : owner_(bytes), bytes_(bytes ? ByteView(*bytes) : ByteView()) {}
    SharedBytes(std::shared_ptr<Bytes> bytes) : SharedBytes(std::shared_ptr<const Bytes>(std::move(bytes))) {}
    SharedBytes(std::shared_ptr<const void> owner, ByteView bytes) : owner_(std::move(owner)), bytes_(bytes) {}

    explicit operator bool() const { return owner_ != nullptr; }
    const ByteView& operator*() const { return bytes_; }
    const ByteView* operator->() const { return &bytes_; }

private:
    std::shared_ptr<const void> owner_;
    ByteView bytes_;
};

}  // namespace qz
