// The clipboard of the display that the environment names.
//
// What a person copies stays with the program it was copied in, which others ask for it. So a write starts a program
// of its own, q-clipboard-keeper, that answers for us until somebody copies something else, also when we have ended.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/places.h"

namespace qz::platform {

// One copy, in every form that it is offered in; a form that is empty isn't offered.
struct ClipboardContent {
    std::string text;
    std::vector<Path> files;
    Bytes bmp, png;       // whole picture files
    bool secret = false;  // asks programs that keep copies to leave this one out
};

// How a text lies on the clipboards of this system: for a terminal CR LF would be two line ends.
std::string with_plain_lines(std::string_view text);

// The display that the environment named when this was made, and after that has gone the one that it names then. Used
// by one thread at a time; every call is limited in time.
class Clipboard {
public:
    Clipboard();
    ~Clipboard();
    Clipboard(const Clipboard&) = delete;

    // Grows by one with each copy by anybody. It jumps by more than most_copies where nobody need have copied: when a
    // program ends or another one keeps its copy, and for each new Clipboard. 0 without a display.
    std::uint32_t change();
    static constexpr std::uint32_t most_copies = 4096;

    // What is there, unless it is larger than `most` bytes. Nothing too when its program doesn't answer; the number of
    // the change then moves on, so that the caller tries again.
    std::optional<std::string> text(std::size_t most);  // files that were copied have no text, whatever their names say
    std::optional<std::vector<Path>> files(std::size_t most);
    // A picture that can't be had is empty: it is larger, or takes its program too long.
    std::optional<Bytes> bmp(std::size_t most);
    std::optional<Bytes> png(std::size_t most);
    bool secret();  // whether its program says so, as password managers do

    enum class Write {
        done,
        busy,      // not possible now
        outdated,  // somebody has copied since, or it is no longer wanted; the clipboard is as it was
    };
    // Replaces what is there as long as nobody has copied since change() gave `change`.
    Result<Write> write(const ClipboardContent& content, std::uint32_t change, const std::function<bool()>& wanted);

private:
    struct Link;
    Link* link();  // null without a display
    std::unique_ptr<Link> link_;
};

}  // namespace qz::platform
