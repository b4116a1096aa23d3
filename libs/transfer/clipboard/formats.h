// Reading the clipboard into plain values and writing one back, within the limits of what travels to a peer.
#pragma once
#include "platform/clipboard.h"
#include "transfer/clipboard/value.h"

namespace qz::clip {

inline constexpr std::size_t max_text = 1'048'576, max_files = 20;

// Nothing when there is none, or a larger one.
std::optional<std::string> read_text(platform::Clipboard& clipboard);                // trimmed
std::optional<std::vector<std::string>> read_files(platform::Clipboard& clipboard);  // existing files, no folders
std::optional<Bytes> read_image(platform::Clipboard& clipboard);                     // a DIB

// Replaces what is there, as Clipboard::write does. Refuses what doesn't keep the limits.
using Applied = platform::Clipboard::Write;
Applied apply(platform::Clipboard& clipboard, const Value& value, std::uint32_t change,
              const std::function<bool()>& wanted);

}  // namespace qz::clip
