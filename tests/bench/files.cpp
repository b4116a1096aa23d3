// A checked file over a session between two hosts, all in this process, beside what the disk and the digest alone take.
#include <fmt/format.h>

#include <random>

#include "bench.h"
#include "proto/sha256.h"
#include "support/session.h"

namespace {
using namespace qz;

constexpr std::size_t size = 128 << 20;

double seconds(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Of the processor, for this thread.
double loop_time() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

const bench::Measurement files("file", [] {
    const test::ScratchDir machine;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", machine.path());
    const auto file = machine / "file", copy = machine / "copy";
    std::string content(size, 0);
    std::mt19937_64 random;
    for (char& c : content) c = char(random());
    test::write_text(file, content);

    const auto reading = seconds([&] { std::ifstream(file, std::ios::binary).read(content.data(), size); });
    const auto hashing = seconds([&] { (void)proto::sha256(as_bytes(content)); });
    const auto copying = seconds([&] { std::filesystem::copy_file(file, copy); });

    test::NoScreen world;
    Pool pool;
    test::Workplace specialist(world.loop, pool, "111111111"), pc(world.loop, pool, "222222222");
    test::connect(specialist, pc);
    const auto worked = loop_time();
    const auto sending = seconds([&] {
        specialist.ask(specialist.admin, command::SendFile{file});
        for (bool sent = false; !sent; world.loop.run_for(20ms))
            for (const auto& text : test::texts_to(*specialist.admin)) sent |= text.starts_with("Файл ");
    });
    const auto speed = [](double time) { return size / time / 1e6; };
    fmt::print(
        "{} MiB: read {:.0f} MB/s, digest {:.0f} MB/s, copied {:.0f} MB/s, over a session {:.1f} MB/s; the "
        "loop of both ends could do {:.0f}\n",
        size >> 20, speed(reading), speed(hashing), speed(copying), speed(sending), speed(loop_time() - worked));
});

}  // namespace
