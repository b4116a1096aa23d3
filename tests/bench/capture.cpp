// Processor time of looking at the screen, in this process and in the display server together, beside what the
// display's library alone takes to read the same pixels.
#include <fmt/format.h>
#include <sys/mman.h>
#include <time.h>
#include <unistd.h>
#include <xcb/shm.h>

#include <functional>
#include <thread>

#include "bench.h"
#include "screen/capture.h"
#include "screen/cursor.h"
#include "support/display.h"

namespace {
using namespace qz;

constexpr int width = 1920, height = 1080;

// Milliseconds of this process and of the server while `work` runs.
double cost(const test::Display& display, const std::function<void()>& work) {
    clockid_t server;
    clock_getcpuclockid(display.server(), &server);
    auto now = [&] { return bench::processor_ms() + bench::processor_ms(server); };
    const auto start = now();
    work();
    return now() - start;
}

const bench::Measurement measurement("capture", [] {
    constexpr platform::Rect screen{0, 0, width, height};
    constexpr Size smaller{1280, 720};
    const auto scale = [=](Size) { return smaller; };
    test::Display display(width, height);
    test::Visitor painter;
    picture::ScreenSource source;
    cursor::Teller pointer;
    painter.fill(0, 0, width, height, 0x808080);
    (void)source.next(screen, scale);

    // As the worker of a feed does it.
    const auto still = cost(display, [&] {
        for (const auto end = Clock::now() + 5s; Clock::now() < end; std::this_thread::sleep_for(30ms)) {
            (void)source.next(screen, scale);
            (void)pointer.packets(screen);
        }
    });
    fmt::print("still screen: {:.2f} % of a core\n", still / 5000 * 100);

    constexpr int pictures = 100;
    auto film = [&](const std::function<void()>& look) {
        return cost(display,
                    [&] {
                        for (int i = 0; i < pictures; ++i) {
                            painter.fill(0, 0, width, height, i * 0x020103);
                            look();
                        }
                    }) /
               pictures;
    };
    const auto painting = film([] {});
    const auto whole = film([&] { (void)source.next(screen, std::identity{}); }) - painting;
    const auto scaled = film([&] { (void)source.next(screen, scale); }) - painting;

    constexpr std::size_t size = std::size_t(width) * height * 4;
    const int file = memfd_create("bench", 0);
    if (ftruncate(file, size)) return;
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    const auto segment = xcb_generate_id(painter);
    xcb_shm_attach_fd(painter, segment, file, 0);
    const auto bare = film([&] {
                          free(xcb_shm_get_image_reply(painter,
                                                       xcb_shm_get_image(painter, painter.root(), 0, 0, width, height,
                                                                         ~0u, XCB_IMAGE_FORMAT_Z_PIXMAP, segment, 0),
                                                       nullptr));
                      }) -
                      painting;
    munmap(memory, size);
    fmt::print("{} x {}, all of it new: {:.2f} ms, the library alone {:.2f} ms; scaled to {} x {}: {:.2f} ms\n", width,
               height, whole, bare, smaller.width, smaller.height, scaled);
});

}  // namespace
