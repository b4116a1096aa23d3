#include "display/clipboard.h"

#include <poll.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstring>
#include <ranges>

#include "base/product.h"
#include "display/linux/clipboard.h"
#include "platform/errors.h"
#include "platform/processes.h"
#include "platform/random.h"
#include "records/trusted_files.h"

namespace qz::platform {
namespace {

using namespace std::chrono_literals;
using Steady = std::chrono::steady_clock;

constexpr auto patience = 1000ms;  // with a program that doesn't answer
constexpr auto longest = 4s;       // for one answer of a program that does: a large picture takes it a while

constexpr auto utf8_text = "UTF8_STRING", uri_list = "text/uri-list";
constexpr std::string_view file_scheme = "file://";

// A window program that was downloaded lies alone in its folder.
Path keeper_program() {
    const auto name = program_file_name(product::clipboard_keeper.name());
    const auto own = own_image().parent_path() / name;
    std::error_code ignored;
    return std::filesystem::exists(own, ignored) ? own : setup::install_dir() / name;
}

std::optional<Path> path_of(std::string_view uri) {
    if (!uri.starts_with(file_scheme)) return {};
    uri.remove_prefix(file_scheme.size());
    if (uri.starts_with("localhost/")) uri.remove_prefix(uri.find('/'));
    if (!uri.starts_with('/')) return {};
    std::string path;
    for (std::size_t i = 0; i < uri.size(); ++i) {
        unsigned byte;
        const auto* digits = uri.data() + i + 1;
        if (uri[i] == '%' && i + 2 < uri.size() &&
            std::from_chars(digits, digits + 2, byte, 16) == std::from_chars_result{digits + 2, {}}) {
            path += char(byte);
            i += 2;
        } else {
            path += uri[i];
        }
    }
    return path;
}

std::string uri_of(const Path& path) {
    std::string uri(file_scheme);
    for (const unsigned char c : path.string())
        if (c > ' ' && c < 0x7f && !std::strchr("\"#%<>?[\\]^`{|}", c))
            uri += char(c);
        else
            uri += '%', uri += "0123456789ABCDEF"[c >> 4], uri += "0123456789ABCDEF"[c & 15];
    return uri;
}

// One form of a copy: the names that programs ask for it by, and its bytes.
struct Form {
    std::vector<const char*> names;
    Bytes bytes;
};
std::vector<Form> forms_of(const ClipboardContent& content) {
    std::vector<Form> forms;
    const auto offer = [&](std::vector<const char*> names, ByteView bytes) {
        if (!bytes.empty()) forms.push_back({std::move(names), Bytes(bytes.begin(), bytes.end())});
    };
    const auto text = with_plain_lines(content.text);
    offer({utf8_text, "text/plain;charset=utf-8", "text/plain"}, as_bytes(text));
    std::string lines, marked = "copy";
    for (const auto& file : content.files) {
        const auto uri = uri_of(file);
        lines += uri + "\r\n";
        marked += "\n" + uri;
    }
    offer({uri_list}, as_bytes(lines));
    if (!lines.empty()) offer({"x-special/gnome-copied-files", "x-special/mate-copied-files"}, as_bytes(marked));
    offer({"image/bmp"}, content.bmp);
    offer({"image/png"}, content.png);
    if (content.secret) offer({x11::secret_mark}, as_bytes("secret"));
    return forms;
}

}  // namespace

namespace x11 {

CopyWatch::CopyWatch() : clipboard(link.alive() ? link.atom("CLIPBOARD") : XCB_ATOM_NONE) {
    const auto* fixes = link.alive() ? link.extension(&xcb_xfixes_id) : nullptr;
    if (!fixes) return;
    answer(link, xcb_xfixes_query_version_reply, xcb_xfixes_query_version(link, 5, 0));
    xcb_xfixes_select_selection_input(link, link.root(), clipboard,
                                      XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER |
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY |
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE);
    copy_event_ = fixes->first_event + XCB_XFIXES_SELECTION_NOTIFY;
}

Owned<xcb_generic_event_t> CopyWatch::next_event() {
    while (Owned<xcb_generic_event_t> event{xcb_poll_for_event(link)}) {
        if ((event->response_type & 0x7f) != copy_event_) return event;
        copies_ += by_a_person(reinterpret_cast<const xcb_xfixes_selection_notify_event_t&>(*event))
                       ? 1
                       : 2 * Clipboard::most_copies;
    }
    return {};
}

// Desktops have a program that keeps what was copied when the other one ends.
bool CopyWatch::by_a_person(const xcb_xfixes_selection_notify_event_t& event) const {
    if (event.subtype != XCB_XFIXES_SELECTION_EVENT_SET_SELECTION_OWNER) return false;
    const auto keeper =
        answer(link, xcb_get_selection_owner_reply, xcb_get_selection_owner(link, link.atom("CLIPBOARD_MANAGER")));
    const auto program = ~xcb_get_setup(link)->resource_id_mask;
    return !keeper || !keeper->owner || (keeper->owner & program) != (event.owner & program);
}

std::uint32_t CopyWatch::count() {
    answer(link, xcb_get_input_focus_reply, xcb_get_input_focus(link));
    while (next_event()) {
    }
    return copies_;
}

}  // namespace x11

struct Clipboard::Link {
    const std::string display = variable("DISPLAY").value_or("");
    x11::CopyWatch watch;
    const x11::Connection& x = watch.link;
    std::uint32_t start = 0;  // the number before the first copy
    bool silent = false;      // the program of the last copy did not answer
    bool hopeless = false;    // the program was too slow with a picture, and would be again
    std::optional<std::uint32_t> offered_at;
    std::vector<xcb_atom_t> offered;

    // The event that `wanted` accepts; null when the program at the other end keeps us waiting.
    template <class F>
    x11::Owned<xcb_generic_event_t> await(Steady::time_point limit, F wanted) {
        for (;;) {
            while (auto event = watch.next_event())
                if (wanted(*event)) return event;
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(limit - Steady::now());
            if (left <= 0ms || !x.alive()) {
                silent = true;
                return {};
            }
            x.wait(int(left.count()));
        }
    }

    // Has the copy's program write it in the form `target`.
    std::optional<Bytes> convert(xcb_atom_t target, std::size_t most) {
        if (silent) return {};
        // A window of its own, so that no late answer to an earlier question is taken for this one's.
        const xcb_window_t window = xcb_generate_id(x);
        const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_create_window(x, 0, window, x.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT,
                          XCB_CW_EVENT_MASK, &events);
        xcb_convert_selection(x, window, watch.clipboard, target, target, XCB_CURRENT_TIME);
        auto bytes = take_answer(window, target, most);
        xcb_destroy_window(x, window);
        return bytes;
    }

    std::optional<Bytes> take_answer(xcb_window_t window, xcb_atom_t property, std::size_t most) {
        const auto limit = Steady::now() + (property == x.atom("TARGETS") ? Steady::duration(patience) : longest);
        const auto answer = await(limit, [&](const xcb_generic_event_t& event) {
            return (event.response_type & 0x7f) == XCB_SELECTION_NOTIFY &&
                   reinterpret_cast<const xcb_selection_notify_event_t&>(event).requestor == window;
        });
        if (!answer || !reinterpret_cast<xcb_selection_notify_event_t&>(*answer).property) return {};

        const auto take = [&](Bytes& to) {
            const auto part = x11::answer(x, xcb_get_property_reply,
                                          xcb_get_property(x, 1, window, property, XCB_GET_PROPERTY_TYPE_ANY, 0,
                                                           std::uint32_t((most - to.size()) / 4 + 1)));
            if (!part || part->bytes_after) return xcb_atom_t(XCB_ATOM_NONE);
            const auto* start = static_cast<const std::uint8_t*>(xcb_get_property_value(part.get()));
            append(to, {start, std::size_t(xcb_get_property_value_length(part.get()))});
            return to.size() <= most ? part->type : xcb_atom_t(XCB_ATOM_NONE);
        };
        Bytes bytes;
        auto type = take(bytes);
        if (!type) return {};
        if (type != x.atom("INCR")) return bytes;

        // Piece by piece: each follows when we have taken the one before, and an empty one ends it.
        for (bytes.clear();;) {
            const auto piece = await(limit, [&](const xcb_generic_event_t& event) {
                const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(event);
                return (event.response_type & 0x7f) == XCB_PROPERTY_NOTIFY && change.window == window &&
                       change.atom == property && change.state == XCB_PROPERTY_NEW_VALUE;
            });
            const auto before = bytes.size();
            if (!piece || !take(bytes)) return {};
            if (bytes.size() == before) return bytes;
        }
    }

    bool offers(const char* name) {
        const auto now = watch.count();
        if (std::exchange(offered_at, now) != now) {
            const auto atoms = convert(x.atom("TARGETS"), 65536).value_or(Bytes());
            offered.clear();
            for (std::size_t at = 0; at + 4 <= atoms.size(); at += 4)
                offered.push_back(load_le<std::uint32_t>(&atoms[at]));
        }
        return std::ranges::find(offered, x.atom(name)) != offered.end();
    }
    std::optional<Bytes> read(const char* name, std::size_t most) {
        return offers(name) ? convert(x.atom(name), most) : std::nullopt;
    }
    std::optional<Bytes> read_picture(const char* name, std::size_t most) {
        if (silent || !offers(name)) return {};
        auto picture = convert(x.atom(name), most);
        hopeless = silent;
        return picture.value_or(Bytes());
    }
};

Clipboard::Clipboard() { link(); }
Clipboard::~Clipboard() = default;

Clipboard::Link* Clipboard::link() {
    if (!link_ || !link_->watch.alive()) {
        link_ = std::make_unique<Link>();
        if (const auto start = random_bytes<4>()) link_->start = load_le<std::uint32_t>(start->data());
    }
    return link_->watch.alive() ? link_.get() : nullptr;
}

std::uint32_t Clipboard::change() {
    auto* link = this->link();
    if (!link) return 0;
    if (std::exchange(link->silent, false) && !std::exchange(link->hopeless, false)) {
        link->start += 2 * most_copies;
        link->offered_at.reset();
    }
    const auto copies = link->watch.count();
    return link->watch.alive() ? std::max(link->start + copies, 1u) : 0;
}

std::string with_plain_lines(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i)
        if (text.substr(i, 2) != "\r\n") plain += text[i];
    return plain;
}

std::optional<std::string> Clipboard::text(std::size_t most) {
    if (auto copied = files(most); copied || !link()) return {};
    auto text = link_->read(utf8_text, most);
    if (!text) return {};
    return std::string(as_text(*text));
}

std::optional<std::vector<Path>> Clipboard::files(std::size_t most) {
    const auto list = link() ? link_->read(uri_list, most) : std::nullopt;
    if (!list) return {};
    std::vector<Path> files;
    for (const auto line : std::views::split(as_text(*list), '\n')) {
        std::string_view uri(line);
        if (uri.ends_with('\r')) uri.remove_suffix(1);
        if (auto path = path_of(uri)) files.push_back(std::move(*path));
    }
    if (files.empty()) return {};
    return files;
}

std::optional<Bytes> Clipboard::bmp(std::size_t most) {
    return link() ? link_->read_picture("image/bmp", most) : std::nullopt;
}
std::optional<Bytes> Clipboard::png(std::size_t most) {
    return link() ? link_->read_picture("image/png", most) : std::nullopt;
}
bool Clipboard::secret() { return link() && link_->offers(x11::secret_mark); }

Result<Clipboard::Write> Clipboard::write(const ClipboardContent& content, std::uint32_t change,
                                          const std::function<bool()>& wanted) {
    if (!link()) return Write::busy;
    const Handle file(memfd_create("clipboard", MFD_CLOEXEC));
    if (!file) return os_failure("memfd");
    Launch keeper{
        .program = keeper_program(), .environment = own_environment({"DISPLAY"}), .folder = "/", .input = file.get()};
    keeper.environment.push_back("DISPLAY=" + link_->display);
    for (const auto& [names, bytes] : forms_of(content)) {
        if (auto written = write_file(file, bytes); !written) return fail(written.error());
        keeper.arguments.push_back(std::to_string(bytes.size()));
        keeper.arguments.insert(keeper.arguments.end(), names.begin(), names.end());
    }

    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return os_failure("socketpair");
    const Handle ours(ends[0]);
    Handle theirs(ends[1]);
    keeper.output = theirs.get();
    if (auto started = start(keeper); !started) return fail(started.error());
    theirs = {};

    // It has heard of every copy since it was ready, and we of every one before.
    const auto hears = [&](x11::KeeperNews news) {
        pollfd answer{ours.get(), POLLIN, 0};
        char got = 0;
        return poll(&answer, 1, patience.count()) == 1 && recv(ours.get(), &got, 1, 0) == 1 && got == char(news);
    };
    if (!hears(x11::KeeperNews::ready)) return Write::busy;
    if (this->change() != change || !wanted()) return Write::outdated;
    const char go = char(x11::KeeperNews::go);
    if (send(ours.get(), &go, 1, MSG_NOSIGNAL) != 1) return Write::busy;
    return hears(x11::KeeperNews::done) ? Write::done : Write::outdated;
}

}  // namespace qz::platform
