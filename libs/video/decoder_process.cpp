#include "video/decoder_process.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "base/text.h"
#include "diag/perf.h"
#include "video/decoder_link.h"

namespace qz::picture {
namespace {

constexpr auto patience = 5s;  // with one frame
constexpr auto first_pause = 1s, longest_pause = 60s;
constexpr auto good_time = 60s;  // after which a failure is the first one again

// The service is that program itself, and what lies in its place may be a newer one by now.
platform::Path program() {
    const auto own = platform::own_image(), service = platform::Path(platform::program_file_name("q-service"));
    return own.filename() == service ? "/proc/self/exe" : own.parent_path() / service;
}

std::string text_of(const DecodeReply& reply) {
    const std::string_view whole(reply.failure, sizeof reply.failure);
    return without_controls(to_utf8(std::string(whole.substr(0, whole.find('\0')))));
}

}  // namespace

Result<> DecoderProcess::start() {
    if (again_at_ && Clock::now() < *again_at_) return fail(last_failure_);
    auto link = platform::ConfinedLink::create(patience);
    if (!link) return give_up("не запустился: " + link.error().text, no_decoder);
    auto& [ours, theirs] = *link;
    auto started = platform::start({.program = program(),
                                    .arguments = {"--decoder"},
                                    .environment = {platform::large_pages},
                                    .input = theirs.get(),
                                    .dies_with_us = true});
    theirs = {};
    if (!started) return give_up("не запустился: " + started.error().text, no_decoder);
    process_ = std::move(*started);
    started_ = Clock::now();
    {
        std::lock_guard lock(mutex_);
        if (!stopped_) link_ = std::move(ours);
    }
    DecodeReply ready;
    if (!link_.receive(raw(ready))) return give_up("не запустился", no_decoder);
    if (ready.failed) return give_up("не остался без прав: " + text_of(ready), no_decoder);
    return {};
}

void DecoderProcess::stop() {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    if (link_) link_.hang_up();
}

void DecoderProcess::end() {
    if (process_) (void)process_->kill();
    process_.reset();
    canvases_.clear();
    std::lock_guard lock(mutex_);
    link_ = {};
}

std::unexpected<Error> DecoderProcess::give_up(std::string why, NoPicture code) {
    end();
    if (std::lock_guard lock(mutex_); stopped_) return fail("показ закончен");
    const auto now = Clock::now();
    if (started_ && elapsed(*started_, now) > good_time) failures_ = 0;
    last_failure_ = {"процесс " + std::move(why), code};
    if (failures_++ == 0 && code == decoder_ends) return fail(last_failure_.text);
    again_at_ = now + std::min<Clock::duration>(first_pause * (1 << std::min(failures_ - 1, 10)), longest_pause);
    return fail(last_failure_);
}

// One that nobody looks at. It serves for every size: the process may keep what it was lent, so it gets no more of it
// whenever the peer's pictures change theirs.
Result<std::size_t> DecoderProcess::free_canvas() {
    const auto free = std::ranges::find_if(canvases_, [](const auto& canvas) { return canvas.use_count() == 1; });
    std::atomic_thread_fence(std::memory_order_acquire);  // what others read there comes first
    const auto number = std::size_t(free - canvases_.begin());
    if (free == canvases_.end()) {
        auto memory = platform::LentMemory::create(Canvas::most_bytes);
        if (!memory) return fail(memory.error());
        canvases_.push_back(std::make_shared<platform::LentMemory>(std::move(*memory)));
    }
    return number;
}

Result<std::optional<DecodedPicture>> DecoderProcess::decode(const proto::FrameHeader& header, ByteView frame,
                                                             Wanted wanted) {
    const perf::Span span("rx.decode");
    const Size size{header.width, header.height};
    if (!codable(size)) return fail(fmt::format("недопустимый размер кадра {}×{}", size.width, size.height));
    if (!link_)
        if (auto started = start(); !started) return fail(started.error());

    DecodeRequest request{.au = header.au,
                          .width = size.width,
                          .height = size.height,
                          .length = std::uint32_t(frame.size()),
                          .canvas = 0,
                          .key = header.key,
                          .anew = std::exchange(anew_, false),
                          .bgra = wanted.bgra,
                          .nv12 = wanted.nv12};
    std::shared_ptr<platform::LentMemory> canvas;
    if (wanted.any()) {
        const auto number = free_canvas();
        if (!number) return give_up("не получил память: " + number.error().text);
        request.canvas = std::uint32_t(*number);
        canvas = canvases_[*number];
    }
    DecodeReply reply;
    if (!link_.send(raw(request), canvas.get()) || !link_.send(frame) || !link_.receive(raw(reply)))
        return give_up("не отвечает");
    if (reply.failed) return fail(text_of(reply));

    DecodedPicture picture{.size = size, .changed = {reply.changed.first, std::min(reply.changed.end, size.height)}};
    if (canvas && reply.bgra) picture.bgra = {canvas, canvas->bytes().first(size.bgra_bytes())};
    if (canvas && reply.nv12) picture.nv12 = {canvas, canvas->bytes().subspan(size.bgra_bytes(), size.yuv_bytes())};
    if (!picture.bgra && !picture.nv12) return std::nullopt;
    return picture;
}

}  // namespace qz::picture
