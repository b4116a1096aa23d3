#include "display/capture.h"

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>

#include <atomic>
#include <bit>

#include "display/linux/curtain.h"
#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/watch.h"
#include "display/linux/sheet.h"
#include "display/linux/x11.h"
#include "platform/errors.h"

namespace qz::platform {
namespace {

constexpr std::size_t most_parts = 64;  // more changed rectangles than this are reported as the one around them

// The display server fills it by itself.
struct ServersSheet : Sheet {
    std::shared_ptr<std::uint8_t> unlike;  // what the server fills where its pixels are not those of a Picture
    xcb_shm_seg_t segment = 0;
};

// One colour of a display's pixels, as 8 bits.
class Channel {
public:
    explicit Channel(std::uint32_t mask) : mask_(mask), shift_(std::countr_zero(mask)) {
        const auto most = mask >> shift_;
        for (std::uint32_t value = 0; value <= most; ++value)
            levels_.push_back(std::uint8_t((value * 255 + most / 2) / most));
    }
    std::uint8_t of(std::uint32_t pixel) const { return levels_[(pixel & mask_) >> shift_]; }

private:
    std::uint32_t mask_;
    int shift_;
    std::vector<std::uint8_t> levels_;
};

const xcb_visualtype_t* visual_of(const x11::Connection& link, xcb_visualid_t id) {
    for (auto depth = xcb_screen_allowed_depths_iterator(link.screen()); depth.rem; xcb_depth_next(&depth))
        for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem; xcb_visualtype_next(&visual))
            if (visual.data->visual_id == id) return visual.data;
    return nullptr;
}

bool has_colours(const xcb_visualtype_t* visual) {
    return visual && visual->red_mask && visual->green_mask && visual->blue_mask;
}

// Bytes in a row of a picture, which is padded to 4.
std::size_t row_size(int depth, std::uint32_t width) { return depth > 16 ? width * 4 : (width * 2 + 3) / 4 * 4; }

// Displays of 15, 16 and 30 bits a pixel.
void in_8_bits(const std::uint8_t* pixels, int depth, const xcb_visualtype_t& visual, std::uint32_t width,
               std::uint32_t rows, std::uint8_t* out) {
    const Channel red(visual.red_mask), green(visual.green_mask), blue(visual.blue_mask);
    const auto convert = [&]<class Pixel>(Pixel) {
        for (std::size_t y = 0; y < rows; ++y, pixels += row_size(depth, width))
            for (std::size_t x = 0; x < width; ++x, out += 4) {
                const std::uint32_t pixel = load_le<Pixel>(pixels + x * sizeof(Pixel));
                out[0] = blue.of(pixel), out[1] = green.of(pixel), out[2] = red.of(pixel), out[3] = 0;
            }
    };
    depth > 16 ? convert(std::uint32_t()) : convert(std::uint16_t());
}

class DisplayWatch : public ScreenWatch::Source {
public:
    Result<> open(const Rect& wanted) {
        if (!link.alive()) return x11::no_display();
        area = wanted;
        auto* reports = link.extension(&xcb_damage_id);
        if (!reports || !link.extension(&xcb_xfixes_id) || !link.extension(&xcb_shm_id))
            return fail("экран не сообщает о переменах");
        if (depth() != 24) {
            unlike = visual_of(link, link.screen()->root_visual);
            if (!has_colours(unlike)) return no_picture();
        }
        damage_event = reports->first_event + XCB_DAMAGE_NOTIFY;
        x11::answer(link, xcb_damage_query_version_reply, xcb_damage_query_version(link, 1, 1));
        x11::answer(link, xcb_xfixes_query_version_reply, xcb_xfixes_query_version(link, 5, 0));

        region = xcb_generate_id(link);
        xcb_xfixes_create_region(link, region, 0, nullptr);
        damage = xcb_generate_id(link);
        // A new damage object starts with the whole screen in it.
        xcb_damage_create(link, damage, link.root(), XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
        curtain_event = x11::watch_curtain(link);
        look_for_curtain();
        changed.clear();
        auto size = x11::answer(link, xcb_get_geometry_reply, xcb_get_geometry(link, link.root()));
        if (!size || overlap({0, 0, size->width, size->height}, area) != area || area.empty()) return no_picture();
        return {};
    }

    Result<std::vector<Rect>> changes(std::chrono::milliseconds limit) override {
        using Steady = std::chrono::steady_clock;
        for (auto until = Steady::now() + limit;;) {
            if (auto taken = take_events(); !taken) return std::unexpected(taken.error());
            auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Steady::now());
            if (!changed.empty() || left.count() <= 0) return std::exchange(changed, {});
            link.wait(int(left.count()));
        }
    }

    void wait(Clock::duration limit, const Bell& bell) override {
        if (!take_events() || !changed.empty()) return;
        xcb_flush(link);
        bell.wait(limit, {xcb_get_file_descriptor(link)});
    }

    Result<Picture> picture(bool all) override {
        if (all) mark({0, 0, area.width, area.height});
        auto sheet = free_sheet();
        if (!sheet) return std::unexpected(sheet.error());
        static std::atomic<std::uint64_t> pictures = 0;
        Picture picture{(*sheet)->memory, std::uint32_t(area.width), std::uint32_t(area.height)};
        picture.number = ++pictures;
        picture.before = std::exchange(last, picture.number);
        picture.top = picture.height;
        for (bool covered = !under_curtain; covered != (under_curtain != nullptr);) {
            covered = under_curtain != nullptr;
            // What changes from now on is told with the next picture, whether or not this one has it.
            const auto [top, bottom] = std::exchange(fresh, {});
            picture.top = std::min(picture.top, top);
            picture.bottom = std::max(picture.bottom, bottom);
            if (auto done = refresh(**sheet); !done) return std::unexpected(done.error());
            // A curtain that rose meanwhile is in this picture.
            if (auto taken = take_events(); !taken) return std::unexpected(taken.error());
        }
        return picture;
    }

private:
    x11::Connection link;
    Rect area;
    xcb_damage_damage_t damage = 0;
    xcb_xfixes_region_t region = 0;
    std::uint8_t damage_event = 0, curtain_event = 0;
    std::unique_ptr<x11::UnderCurtain> under_curtain;  // while there is one
    std::vector<Rect> changed;                         // and not reported yet
    std::vector<ServersSheet> sheets;
    struct {
        std::uint32_t top = ~0u, bottom = 0;
    } fresh;                 // rows that changed since the last picture
    std::uint64_t last = 0;  // its number

    const xcb_visualtype_t* unlike = nullptr;  // of a display whose pixels have to be converted

    int depth() const { return link.screen()->root_depth; }
    std::size_t row() const { return row_size(depth(), area.width); }
    int stripes() const { return (area.height + stripe_rows - 1) / stripe_rows; }

    // Notes what the waiting events say; fails when the screen is no longer the same.
    Result<> take_events() {
        bool drawn = false;
        while (x11::Owned<xcb_generic_event_t> event{xcb_poll_for_event(link)}) {
            auto kind = event->response_type & 0x7f;
            if (kind == XCB_CONFIGURE_NOTIFY &&
                reinterpret_cast<xcb_configure_notify_event_t*>(event.get())->window == link.root())
                return no_picture();
            if (kind == curtain_event)
                look_for_curtain();
            else if (under_curtain)
                note(under_curtain->take(*event));
            else
                drawn |= kind == damage_event;
        }
        if (!link.alive()) return no_picture();
        return drawn ? note_drawn() : Result<>{};
    }

    // The order matters: first take the mark away, then ask what it covered, and only then read pixels; no change gets
    // lost between them.
    Result<> note_drawn() {
        xcb_damage_subtract(link, damage, XCB_NONE, region);
        auto drawn = x11::answer(link, xcb_xfixes_fetch_region_reply, xcb_xfixes_fetch_region(link, region));
        if (!drawn) return no_picture();
        auto* first = xcb_xfixes_fetch_region_rectangles(drawn.get());
        std::size_t count = xcb_xfixes_fetch_region_rectangles_length(drawn.get());
        if (count > most_parts) first = &drawn->extents, count = 1;
        for (std::size_t i = 0; i < count; ++i) note({first[i].x, first[i].y, first[i].width, first[i].height});
        return {};
    }

    void note(const Rect& part) {
        Rect seen = overlap(area, part);
        if (seen.empty()) return;
        seen.x -= area.x;
        seen.y -= area.y;
        changed.push_back(seen);
        mark(seen);
    }

    void look_for_curtain() {
        auto curtain = x11::curtain_window(link);
        const std::uint32_t events =
            XCB_EVENT_MASK_STRUCTURE_NOTIFY | (curtain ? XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY : 0);
        xcb_change_window_attributes(link, link.root(), XCB_CW_EVENT_MASK, &events);
        under_curtain = curtain ? std::make_unique<x11::UnderCurtain>(link, area, curtain) : nullptr;
        note(area);
    }

    void mark(const Rect& part) {
        fresh.top = std::min(fresh.top, std::uint32_t(part.y));
        fresh.bottom = std::max(fresh.bottom, std::uint32_t(part.bottom()));
        for (auto& sheet : sheets)
            for (int i = part.y / stripe_rows; i <= (part.bottom() - 1) / stripe_rows; ++i) sheet.stale[i] = true;
    }

    Result<ServersSheet*> free_sheet() {
        for (auto& sheet : sheets)
            if (sheet.free()) return &sheet;
        std::size_t size = row() * area.height;
        int file = memfd_create("screen", MFD_CLOEXEC);
        if (file < 0) return os_failure("память снимка");
        void* memory =
            ftruncate(file, size) ? MAP_FAILED : mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
        if (memory == MAP_FAILED) {
            auto failure = os_failure("память снимка");
            close(file);
            return failure;
        }
        ServersSheet sheet;
        sheet.memory = {static_cast<std::uint8_t*>(memory), [size](std::uint8_t* p) { munmap(p, size); }};
        sheet.segment = xcb_generate_id(link);
        x11::Owned<xcb_generic_error_t> refused{
            xcb_request_check(link, xcb_shm_attach_fd_checked(link, sheet.segment, file /* closes it */, 0))};
        if (refused || !link.alive()) return no_picture();
        if (unlike) {
            const auto pixels = std::make_shared<Bytes>(std::size_t(area.width) * area.height * 4);
            sheet.unlike = std::exchange(sheet.memory, {pixels, pixels->data()});
        }
        sheet.stale.assign(stripes(), true);
        sheets.push_back(std::move(sheet));
        return &sheets.back();
    }

    // Lets the server copy every stale stripe to its place; neighbours in one go.
    Result<> refresh(ServersSheet& sheet) {
        auto source = under_curtain ? under_curtain->picture() : link.root();
        int left = under_curtain ? 0 : area.x, up = under_curtain ? 0 : area.y;
        struct Asked {
            int top, rows;
            xcb_shm_get_image_cookie_t cookie;
        };
        std::vector<Asked> asked;
        for (int from = 0, to; from < stripes(); from = to + 1) {
            for (to = from; to < stripes() && sheet.stale[to]; ++to) sheet.stale[to] = false;
            if (to == from) continue;
            int top = from * stripe_rows, bottom = std::min(to * stripe_rows, area.height);
            asked.push_back({top, bottom - top,
                             xcb_shm_get_image(link, source, left, up + top, area.width, bottom - top, ~0u,
                                               XCB_IMAGE_FORMAT_Z_PIXMAP, sheet.segment, std::uint32_t(top * row()))});
        }
        bool all = true;
        for (auto [top, rows, cookie] : asked) {
            all &= x11::answer(link, xcb_shm_get_image_reply, cookie) != nullptr;
            if (unlike)
                in_8_bits(sheet.unlike.get() + top * row(), depth(), *unlike, area.width, rows,
                          sheet.memory.get() + std::size_t(top) * area.width * 4);
        }
        if (!all) return no_picture();
        return {};
    }
};

}  // namespace

bool gives_no_picture() {
    const auto link = x11::shared();
    return link && x11::is_guest(*link) && !gnome::draws_the_screen();
}

Result<std::unique_ptr<ScreenWatch>> ScreenWatch::open(const Rect& area) {
    std::unique_ptr<Source> source;
    if (gnome::draws_the_screen()) {
        auto opened = gnome::watch(area);
        if (!opened) return std::unexpected(opened.error());
        source = std::move(*opened);
    } else {
        auto display = std::make_unique<DisplayWatch>();
        if (auto opened = display->open(area); !opened) return std::unexpected(opened.error());
        source = std::move(display);
    }
    return std::unique_ptr<ScreenWatch>(new ScreenWatch(std::move(source)));
}

ScreenWatch::ScreenWatch(std::unique_ptr<Source> source) : source_(std::move(source)) {}
ScreenWatch::~ScreenWatch() = default;
Result<std::vector<Rect>> ScreenWatch::changes(std::chrono::milliseconds limit) { return source_->changes(limit); }
void ScreenWatch::wait(Clock::duration limit, const Bell& bell) { source_->wait(limit, bell); }
Result<Picture> ScreenWatch::picture(bool all) { return source_->picture(all); }

Result<Picture> read_screen(const Rect& area) {
    if (gnome::draws_the_screen()) {
        auto watch = gnome::watch(area);
        return watch ? (*watch)->picture(true) : std::unexpected(watch.error());
    }
    auto link = x11::shared();
    if (!link) return x11::no_display();
    if (area.empty() || x11::curtain_window(*link)) return no_picture();  // a curtain would be all that is seen
    std::shared_ptr<xcb_get_image_reply_t> image = x11::answer(
        *link, xcb_get_image_reply,
        xcb_get_image(*link, XCB_IMAGE_FORMAT_Z_PIXMAP, link->root(), area.x, area.y, area.width, area.height, ~0u));
    const auto* visual = image ? visual_of(*link, image->visual) : nullptr;
    const std::uint32_t width = area.width, height = area.height;
    if (!has_colours(visual) ||
        std::size_t(xcb_get_image_data_length(image.get())) != row_size(image->depth, width) * height)
        return no_picture();
    const auto* pixels = xcb_get_image_data(image.get());
    if (image->depth == 24) return Picture{{image, pixels}, width, height};
    const auto converted = std::make_shared<Bytes>(std::size_t(width) * height * 4);
    in_8_bits(pixels, image->depth, *visual, width, height, converted->data());
    return Picture{{converted, converted->data()}, width, height};
}

}  // namespace qz::platform
