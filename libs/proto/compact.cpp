#include "proto/compact.h"

#include <utf8proc.h>

namespace qz::proto {

bool is_utf8(ByteView text) {
    while (!text.empty()) {
        utf8proc_int32_t point;
        const auto size = utf8proc_iterate(text.data(), std::min<std::size_t>(text.size(), 4), &point);
        if (size <= 0) return false;
        text = text.subspan(size);
    }
    return true;
}

}  // namespace qz::proto
