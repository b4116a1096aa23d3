// Where the pointer is and what it looks like.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>

#include "base/bytes.h"

namespace qz::platform {

struct CursorShape {
    int width = 0, height = 0;
    int hot_x = 0, hot_y = 0;
    Bytes pixels;  // blue, green, red, alpha (not premultiplied); top row first
};

// Used by one thread.
class CursorWatch {
public:
    CursorWatch();
    ~CursorWatch();

    struct Pointer {
        int x = 0, y = 0;         // on the whole desktop
        std::uint32_t shape = 0;  // another number means another look
    };
    std::optional<Pointer> pointer();  // nothing without a display
    std::optional<CursorShape> shape();

    class Source {  // as that of a ScreenWatch
    public:
        virtual ~Source() = default;
        virtual std::optional<Pointer> pointer() = 0;
        virtual std::optional<CursorShape> shape() = 0;
    };

private:
    std::unique_ptr<Source> source_;
};

}  // namespace qz::platform
