// q-clipboard-keeper: answers for what the service put into a person's clipboard, until somebody copies something else.
//
// The bytes come on the standard input; the arguments tell what is there: a size, then the names
// by which programs ask for these bytes, and so on. The other program is at the standard output.
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <list>

#include "base/text.h"
#include "display/linux/clipboard.h"
#include "platform/files.h"
#include "platform/program_version.h"

using namespace qz;
using namespace qz::platform;

namespace {

using Steady = std::chrono::steady_clock;

constexpr std::size_t piece_size = 256 * 1024;  // larger content goes in such pieces
constexpr auto patience = 5s;                   // with a program that stops taking them, once our copy is replaced
constexpr auto secret_stays = 45s;              // the program that it was copied from clears only its own clipboard

struct Offer {
    xcb_atom_t name;
    ByteView bytes;
};
struct Transfer {
    xcb_window_t window;
    xcb_atom_t property, type;
    ByteView rest;
};

class Keeper {
public:
    Keeper(ByteView content, int count, char** words) {
        if (!watch_.alive()) return;
        ByteView bytes;
        for (int i = 1; i < count; ++i) {
            if (const auto size = to_number<std::size_t>(words[i])) {
                if (*size > content.size()) return;
                bytes = content.first(*size);
                content = content.subspan(*size);
            } else {
                offers_.push_back({link_.atom(words[i]), bytes});
            }
        }
        window_ = xcb_generate_id(link_);
        xcb_create_window(link_, 0, window_, link_.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                          XCB_COPY_FROM_PARENT, 0, nullptr);
        copies_ = watch_.count();
    }
    bool ready() const { return window_ != 0; }

    // Makes the content the display's copy, unless there was another one since we were ready.
    bool take_over() {
        xcb_grab_server(link_);
        const bool first = watch_.count() == copies_;
        if (first) xcb_set_selection_owner(link_, window_, watch_.clipboard, XCB_CURRENT_TIME);
        xcb_ungrab_server(link_);
        return first && owns();
    }

    void serve() {
        auto progress = Steady::now();
        const auto secret_until = progress + secret_stays;
        bool secret = std::ranges::count(offers_, link_.atom(x11::secret_mark), &Offer::name) > 0;
        while (link_.alive() && !(replaced_ && (transfers_.empty() || Steady::now() > progress + patience))) {
            while (const auto event = watch_.next_event()) {
                handle(*event);
                progress = Steady::now();
            }
            if (secret && Steady::now() >= secret_until) {
                secret = false;
                empty();
            }
            link_.wait(replaced_ || secret ? 1000 : -1);
        }
    }

private:
    // Desktops bring back what was there when its program just goes, but keep an empty copy as well.
    void empty() {
        for (auto& offer : offers_) offer.bytes = {};
        xcb_grab_server(link_);
        if (owns()) xcb_set_selection_owner(link_, window_, watch_.clipboard, XCB_CURRENT_TIME);
        xcb_ungrab_server(link_);
        xcb_flush(link_);
    }

    bool owns() const {
        const auto owner =
            x11::answer(link_, xcb_get_selection_owner_reply, xcb_get_selection_owner(link_, watch_.clipboard));
        return owner && owner->owner == window_;
    }

    void handle(const xcb_generic_event_t& event) {
        switch (event.response_type & 0x7f) {
            case XCB_SELECTION_CLEAR:
                replaced_ = true;
                break;
            case XCB_SELECTION_REQUEST:
                answer(reinterpret_cast<const xcb_selection_request_event_t&>(event));
                break;
            case XCB_PROPERTY_NOTIFY:
                send_next(reinterpret_cast<const xcb_property_notify_event_t&>(event));
                break;
        }
    }

    void answer(const xcb_selection_request_event_t& request) {
        xcb_selection_notify_event_t answer{.response_type = XCB_SELECTION_NOTIFY,
                                            .time = request.time,
                                            .requestor = request.requestor,
                                            .selection = request.selection,
                                            .target = request.target,
                                            .property = request.property ? request.property : request.target};
        if (!put(request.requestor, answer.property, request.target)) answer.property = XCB_ATOM_NONE;
        char bytes[32] = {};  // of every event
        std::memcpy(bytes, &answer, sizeof answer);
        xcb_send_event(link_, 0, request.requestor, 0, bytes);
    }

    bool put(xcb_window_t window, xcb_atom_t property, xcb_atom_t target) {
        const auto targets = link_.atom("TARGETS");
        if (target == targets) {
            std::vector<xcb_atom_t> names{targets};
            for (const auto& offer : offers_) names.push_back(offer.name);
            xcb_change_property(link_, XCB_PROP_MODE_REPLACE, window, property, XCB_ATOM_ATOM, 32, names.size(),
                                names.data());
            return true;
        }
        const auto offer = std::ranges::find(offers_, target, &Offer::name);
        if (offer == offers_.end()) return false;
        if (offer->bytes.size() <= piece_size) {
            write(window, property, target, offer->bytes);
            return true;
        }
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE, size = offer->bytes.size();
        xcb_change_window_attributes(link_, window, XCB_CW_EVENT_MASK, &events);
        xcb_change_property(link_, XCB_PROP_MODE_REPLACE, window, property, link_.atom("INCR"), 32, 1, &size);
        transfers_.push_back({window, property, target, offer->bytes});
        return true;
    }

    // The other program has taken a piece; an empty one tells it that it has all.
    void send_next(const xcb_property_notify_event_t& change) {
        if (change.state != XCB_PROPERTY_DELETE) return;
        const auto transfer = std::ranges::find_if(
            transfers_, [&](const Transfer& t) { return t.window == change.window && t.property == change.atom; });
        if (transfer == transfers_.end()) return;
        const auto piece = transfer->rest.first(std::min(piece_size, transfer->rest.size()));
        write(transfer->window, transfer->property, transfer->type, piece);
        transfer->rest = transfer->rest.subspan(piece.size());
        if (piece.empty()) transfers_.erase(transfer);
    }

    void write(xcb_window_t window, xcb_atom_t property, xcb_atom_t type, ByteView bytes) {
        xcb_change_property(link_, XCB_PROP_MODE_REPLACE, window, property, type, 8, bytes.size(), bytes.data());
    }

    x11::CopyWatch watch_;
    const x11::Connection& link_ = watch_.link;
    xcb_window_t window_ = 0;
    std::uint32_t copies_ = 0;
    std::vector<Offer> offers_;
    std::list<Transfer> transfers_;
    bool replaced_ = false;
};

}  // namespace

int main(int count, char** words) {
    if (tells_version(count, words)) return 0;
    const auto content = read_file(Handle(STDIN_FILENO), 1 << 30).value_or(Bytes());
    Keeper keeper(content, count, words);
    const auto tell = [](x11::KeeperNews news) { return ::write(STDOUT_FILENO, &news, 1) == 1; };
    char go;
    if (!keeper.ready() || !tell(x11::KeeperNews::ready) || read(STDOUT_FILENO, &go, 1) != 1) return 1;
    if (!keeper.take_over()) return 1;
    tell(x11::KeeperNews::done);
    close(STDOUT_FILENO);
    close(STDERR_FILENO);
    keeper.serve();
    return 0;
}
