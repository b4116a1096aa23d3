// Reading the clipboard into plain values and writing one back, within the limits of what travels to a peer.
#pragma once
#include "display/clipboard.h"
#include "transfer/clipboard/value.h"

namespace qz::clip {

// What a peer may send. For images see dib.h.
inline constexpr std::size_t max_text = 1'048'576, max_files = 20;
// Of a longer text that is copied here: enough to tell that some is missing.
inline constexpr std::size_t most_text_read = max_text + 100;

// Nothing when there is none, or a larger one.
std::optional<Text> read_text(platform::Clipboard& clipboard);    // its beginning alone if it is long
std::optional<Files> read_files(platform::Clipboard& clipboard);  // one too many at most
std::optional<Image> read_image(platform::Clipboard& clipboard);  // empty when it is too large

// Those of what is written here, or comes from a peer to be.
bool keeps_limits(const Value& value);

enum class Applied {
    applied,
    busy,     // not possible now
    stale,    // somebody has copied since, or it is no longer wanted
    refused,  // it doesn't keep the limits, or never can be written
};
constexpr std::uint32_t variant_count(Applied) { return 4; }

// Replaces what is there as long as nobody has copied since the clipboard's change() gave `change`.
Applied apply(platform::Clipboard& clipboard, const Value& value, std::uint32_t change,
              const std::function<bool()>& wanted);

}  // namespace qz::clip
