// The screen of a PC on which somebody works, for measurements of what its specialist sees.
#pragma once
#include <memory>
#include <random>

#include "channel/events.h"
#include "pixels/size.h"
#include "support/service.h"

namespace qz::bench {

inline Size screen{1920, 1080};

// The brightness of a part of the screen: what a viewer's picture of it is compared with.
struct Part {
    platform::Rect area;
    Bytes luma;

    // In dB: 20 is blurred, 30 readable, 40 sharp; 99 the same. A smaller picture is enlarged first.
    double likeness(const event::Picture& seen) const;
};

// Changes are numbered. Each shows its number in black and white squares: a picture with that shows all of it.
class Desktop {
public:
    explicit Desktop(const test::Service& pc);

    // These prepare a change out of sight; `part` is what it will look like.
    void letter(int number);
    void tick_box(int number);
    void scroll(int number);
    void film(int number);
    void page(int number);
    Part part() const { return part_of(changed_); }
    Part whole() const { return part_of({0, top, int(screen.width), int(screen.height) - top}); }
    void show(int number);

    // What the specialist typed or clicked has reached the program on the screen.
    void wait_for_input();
    static proto::input::Button click(bool down);  // on the tick box

private:
    static constexpr int top = 48;  // above are the squares
    static constexpr int reel = 16;

    xcb_connection_t* link() const { return *program_; }
    Part part_of(const platform::Rect& area) const;
    void look(const platform::Rect& area);  // at what was painted there
    void write(int x, int y, std::string_view text);
    void put(xcb_drawable_t where, int x, int y, Size size, ByteView bgra);
    std::string words(std::minstd_rand& random, std::size_t length);

    std::unique_ptr<test::Visitor> program_;
    xcb_window_t window_;
    xcb_pixmap_t canvas_;
    xcb_gcontext_t ink_, paper_;
    struct Still {
        xcb_pixmap_t pixels;
        Bytes luma;
    };
    std::vector<Still> film_;
    Bytes luma_;  // of the canvas
    platform::Rect changed_;
};

int number_in(const event::Picture& picture);

}  // namespace qz::bench
