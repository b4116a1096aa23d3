#include <malloc.h>
#include <pthread.h>

#include <algorithm>

#include "base/text.h"
#include "platform/confinement.h"
#include "video/decoder_link.h"
#include "video/decoder_process.h"
#include "video/stream_decoder.h"

namespace qz::picture {
namespace {

struct LentCanvas {
    LentCanvas(platform::LentMemory lent, Size size) : memory(std::move(lent)), canvas(memory.writable(), size) {}

    platform::LentMemory memory;
    Canvas canvas;
};

DecodeReply failure(std::string_view text) {
    DecodeReply reply{.failed = true};
    std::ranges::copy(first_bytes(text, sizeof reply.failure - 1), reply.failure);
    return reply;
}

}  // namespace

int decoder_main() {
    pthread_setname_np(pthread_self(), "q-decoder");
    platform::ConfinedLink service{platform::Handle(0)};
    const auto confined = platform::confine_this_process();
    auto reply = confined ? DecodeReply{} : failure(confined.error().text);
    if (!service.send(raw(reply)) || !confined) return 1;

    // The next stream takes the memory of the last one.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    StreamDecoder decoder;
    std::vector<LentCanvas> canvases;
    Size size;  // theirs
    Bytes frame;
    for (DecodeRequest request; service.receive(raw(request));) {
        frame.resize(request.length);
        if (!service.receive(frame)) break;
        const proto::FrameHeader header{request.au, 0, request.width, request.height, request.key != 0};
        const Wanted wanted{.bgra = request.bgra != 0, .nv12 = request.nv12 != 0};
        if (wanted.any() && size != Size{header.width, header.height}) {
            size = {header.width, header.height};
            for (auto& lent : canvases) lent.canvas = Canvas(lent.memory.writable(), size);
        }
        if (wanted.any() && request.canvas == canvases.size()) {
            auto memory = service.receive_lent(Canvas::most_bytes);
            if (!memory) break;
            canvases.emplace_back(std::move(*memory), size);
        }
        if (request.anew) decoder.close();
        Canvas nowhere({}, {});
        const auto painted =
            decoder.decode(header, frame, wanted, wanted.any() ? canvases.at(request.canvas).canvas : nowhere);
        reply = painted
                    ? DecodeReply{.bgra = painted->forms.bgra, .nv12 = painted->forms.nv12, .changed = painted->changed}
                    : failure(painted.error().text);
        if (!service.send(raw(reply))) break;
    }
    return 0;
}

}  // namespace qz::picture
