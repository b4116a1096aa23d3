#include "desktop.h"

#include <poll.h>

#include <cmath>

#include "film.h"

namespace qz::bench {
namespace {

constexpr int digits = 16, square = 32;
constexpr int line = 16, column = 8;  // of text
constexpr platform::Rect box{900, 500, 16, 16};

int brightness(const std::uint8_t* bgra) { return (29 * bgra[0] + 150 * bgra[1] + 77 * bgra[2]) >> 8; }

Bytes luma_of(ByteView bgra) {
    Bytes luma(bgra.size() / 4);
    for (std::size_t i = 0; i < luma.size(); ++i) luma[i] = std::uint8_t(brightness(&bgra[4 * i]));
    return luma;
}

// A photo has soft areas, edges and grain.
Bytes photo(Size size, unsigned seed) {
    std::minstd_rand random(seed);
    const double a = 0.005 + random() % 100 * 2e-4, b = 0.005 + random() % 100 * 2e-4;
    const auto edge = 50 + random() % 200;
    Bytes bgra;
    bgra.reserve(size.bgra_bytes());
    for (std::uint32_t y = 0; y < size.height; ++y)
        for (std::uint32_t x = 0; x < size.width; ++x) {
            const double soft = std::sin(x * a + y * b) + std::sin(y * a - x * b / 2);
            const int light = 128 + int(45 * soft) + ((x / edge + y / edge) % 2 ? 25 : -25);
            for (int colour = 0; colour < 3; ++colour)
                bgra.push_back(std::uint8_t(std::clamp(light + colour * 12 + int(random() % 12), 0, 255)));
            bgra.push_back(255);
        }
    return bgra;
}

}  // namespace

double Part::likeness(const event::Picture& seen) const {
    const auto& pixels = *seen.pixels;
    const auto at = [&](std::uint32_t x, std::uint32_t y) {
        return brightness(&pixels[(std::size_t(y) * seen.width + x) * 4]);
    };
    const bool whole = seen.width == screen.width && seen.height == screen.height;
    const double across = double(seen.width) / screen.width, down = double(seen.height) / screen.height;
    std::uint64_t sum = 0;
    const auto* truth = luma.data();
    for (int y = area.y; y < area.bottom(); ++y) {
        std::uint32_t row = 0;
        const auto v = std::clamp((y + 0.5) * down - 0.5, 0.0, seen.height - 1.001);
        for (int x = area.x; x < area.right(); ++x, ++truth) {
            int light;
            if (whole) {
                light = at(std::uint32_t(x), std::uint32_t(y));
            } else {
                const auto u = std::clamp((x + 0.5) * across - 0.5, 0.0, seen.width - 1.001);
                const auto left = std::uint32_t(u), upper = std::uint32_t(v);
                const double right = u - left, lower = v - upper;
                light = int(std::lround((at(left, upper) * (1 - right) + at(left + 1, upper) * right) * (1 - lower) +
                                        (at(left, upper + 1) * (1 - right) + at(left + 1, upper + 1) * right) * lower));
            }
            row += std::uint32_t((light - *truth) * (light - *truth));
        }
        sum += row;
    }
    return sum ? std::min(10 * std::log10(255.0 * 255 * double(luma.size()) / double(sum)), 99.0) : 99;
}

Desktop::Desktop(const test::Service& pc) : program_(pc.visit()) {
    const auto [width, height] = screen;
    window_ = program_->window(0, 0, width, height, 0xf0f0f0, XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_BUTTON_PRESS);
    canvas_ = xcb_generate_id(link());
    xcb_create_pixmap(link(), 24, canvas_, window_, width, height);
    const auto font = xcb_generate_id(link());
    xcb_open_font(link(), font, 5, "fixed");
    const auto pen = [&](std::uint32_t colour) {
        const auto made = xcb_generate_id(link());
        const std::uint32_t values[] = {colour, 0xf0f0f0, font, 0};
        xcb_create_gc(link(), made, window_,
                      XCB_GC_FOREGROUND | XCB_GC_BACKGROUND | XCB_GC_FONT | XCB_GC_GRAPHICS_EXPOSURES, values);
        return made;
    };
    ink_ = pen(0x202020);
    paper_ = pen(0xf0f0f0);
    const xcb_rectangle_t all{0, 0, std::uint16_t(width), std::uint16_t(height)};
    xcb_poly_fill_rectangle(link(), canvas_, paper_, 1, &all);
    for (int i = 0; i < reel; ++i) {
        const auto picture = bench::film(screen, i);
        film_.push_back({xcb_generate_id(link()), luma_of(picture)});
        xcb_create_pixmap(link(), 24, film_.back().pixels, window_, width, height);
        put(film_.back().pixels, 0, 0, screen, picture);
    }
    luma_.resize(screen.area());
    look({0, 0, int(width), int(height)});
    changed_ = {0, 0, int(width), int(height)};
    show(0);
}

void Desktop::put(xcb_drawable_t where, int x, int y, Size size, ByteView bgra) {
    for (std::uint32_t row = 0, rows = 40; row < size.height; row += rows) {
        const auto count = std::min(rows, size.height - row);
        xcb_put_image(link(), XCB_IMAGE_FORMAT_Z_PIXMAP, where, ink_, std::uint16_t(size.width), std::uint16_t(count),
                      std::int16_t(x), std::int16_t(y + int(row)), 0, 24, size.width * count * 4,
                      &bgra[std::size_t(row) * size.width * 4]);
    }
}

void Desktop::write(int x, int y, std::string_view text) {
    xcb_image_text_8(link(), std::uint8_t(text.size()), canvas_, ink_, std::int16_t(x), std::int16_t(y + line - 4),
                     text.data());
}

std::string Desktop::words(std::minstd_rand& random, std::size_t length) {
    std::string text;
    while (text.size() < length) text += random() % 6 ? char('a' + random() % 26) : ' ';
    return text;
}

void Desktop::letter(int number) {
    const char text = char('a' + number % 26);
    const int x = 96 + number * column % 1600, y = 192 + number * column / 1600 % 50 * line;
    write(x, y, {&text, 1});
    changed_ = {x, y, column, line};
    look(changed_);
}

void Desktop::tick_box(int number) {
    const xcb_rectangle_t inside{box.x, box.y, box.width, box.height};
    xcb_poly_fill_rectangle(link(), canvas_, number % 2 ? ink_ : paper_, 1, &inside);
    changed_ = box;
    look(changed_);
}

proto::input::Button Desktop::click(bool down) {
    return {1, down, std::uint16_t((box.x + 8) * 65535 / int(screen.width - 1)),
            std::uint16_t((box.y + 8) * 65535 / int(screen.height - 1))};
}

void Desktop::scroll(int number) {
    const auto height = int(screen.height) - top;
    xcb_copy_area(link(), canvas_, canvas_, ink_, 0, top + line, 0, top, screen.width, std::uint16_t(height - line));
    const int last = int(screen.height) - line;
    const xcb_rectangle_t below{0, std::int16_t(last), std::uint16_t(screen.width), line};
    xcb_poly_fill_rectangle(link(), canvas_, paper_, 1, &below);
    std::minstd_rand random(unsigned(number) + 1);
    write(20, last, words(random, 240));
    const auto row = std::ptrdiff_t(screen.width);
    std::copy(luma_.begin() + (top + line) * row, luma_.end(), luma_.begin() + top * row);
    look({0, last, int(screen.width), line});
    changed_ = {0, top, int(screen.width), height};
}

void Desktop::film(int number) {
    // There and back, so that it never jumps.
    const int at = number % (2 * reel - 2);
    const auto& [pixels, luma] = film_[at < reel ? at : 2 * reel - 2 - at];
    xcb_copy_area(link(), pixels, canvas_, ink_, 0, top, 0, top, screen.width, std::uint16_t(screen.height - top));
    const auto begin = std::ptrdiff_t(screen.width) * top;
    std::copy(luma.begin() + begin, luma.end(), luma_.begin() + begin);
    changed_ = {0, top, int(screen.width), int(screen.height) - top};
}

void Desktop::page(int number) {
    const int width = int(screen.width), height = int(screen.height) - top;
    const xcb_rectangle_t all{0, top, std::uint16_t(width), std::uint16_t(height)};
    xcb_poly_fill_rectangle(link(), canvas_, paper_, 1, &all);
    std::minstd_rand random(unsigned(number) + 1);
    for (int y = top + 10; y < int(screen.height) - line; y += line)
        for (int x = 30; x < width - 300; x += 630)
            if (random() % 5) write(x, y, words(random, 60 + random() % 40));
    const Size size{640, 400};
    put(canvas_, int(random() % 1200), top + int(random() % 600), size, photo(size, unsigned(number)));
    changed_ = {0, top, width, height};
    look(changed_);
}

void Desktop::look(const platform::Rect& area) {
    auto* image = xcb_get_image_reply(
        link(),
        xcb_get_image(link(), XCB_IMAGE_FORMAT_Z_PIXMAP, canvas_, std::int16_t(area.x), std::int16_t(area.y),
                      std::uint16_t(area.width), std::uint16_t(area.height), ~0u),
        nullptr);
    if (!image) throw std::runtime_error("the display gives no picture");
    const auto seen = luma_of({xcb_get_image_data(image), std::size_t(xcb_get_image_data_length(image))});
    free(image);
    for (int y = 0; y < area.height; ++y)
        std::copy_n(&seen[std::size_t(y) * area.width], area.width,
                    &luma_[std::size_t(area.y + y) * screen.width + area.x]);
}

Part Desktop::part_of(const platform::Rect& area) const {
    Part part{area, {}};
    part.luma.reserve(std::size_t(area.width) * std::size_t(area.height));
    for (int y = area.y; y < area.bottom(); ++y)
        append(part.luma, ByteView(luma_).subspan(std::size_t(y) * screen.width + area.x, area.width));
    return part;
}

void Desktop::show(int number) {
    // From one number to the next a single square changes.
    const int code = number ^ number >> 1;
    for (const auto& [bit, colour] : {std::pair(0, ink_), std::pair(1, paper_)}) {
        std::vector<xcb_rectangle_t> squares;
        for (int i = 0; i < digits; ++i)
            if ((code >> i & 1) == bit) squares.push_back({std::int16_t(i * square), 0, square, square});
        xcb_poly_fill_rectangle(link(), canvas_, colour, std::uint32_t(squares.size()), squares.data());
    }
    const auto copy = [&](const platform::Rect& area) {
        xcb_copy_area(link(), canvas_, window_, ink_, std::int16_t(area.x), std::int16_t(area.y), std::int16_t(area.x),
                      std::int16_t(area.y), std::uint16_t(area.width), std::uint16_t(area.height));
    };
    if (!changed_.empty()) copy(changed_);
    const int changes = code ^ ((number - 1) ^ (number - 1) >> 1);
    for (int i = 0; i < digits; ++i)
        if (changes >> i & 1) copy({i * square, 0, square, square});
    changed_ = {};
    program_->settle();
}

void Desktop::wait_for_input() {
    constexpr int longest = 10'000;  // ms: what a lost road has swallowed never comes
    auto* event = xcb_poll_for_event(link());
    pollfd news{xcb_get_file_descriptor(link()), POLLIN, 0};
    while (!event && poll(&news, 1, longest) > 0 && !xcb_connection_has_error(link()))
        event = xcb_poll_for_event(link());
    free(event);
}

int number_in(const event::Picture& picture) {
    int code = 0;
    for (int i = 0; i < digits; ++i) {
        const auto x = std::uint32_t(i * square + square / 2) * picture.width / screen.width,
                   y = std::uint32_t(square / 2) * picture.height / screen.height;
        code |= ((*picture.pixels)[(std::size_t(y) * picture.width + x) * 4 + 1] > 128) << i;
    }
    int number = 0;
    for (; code; code >>= 1) number ^= code;
    return number;
}

}  // namespace qz::bench
