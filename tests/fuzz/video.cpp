// Video chunks and parity pieces in any order.
#include "proto/video.h"
#include "pieces.h"

using namespace qz;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static proto::VideoAssembly assembly;
    assembly = {};
    fuzz::for_each_piece({data, size}, [&](std::uint8_t kind, ByteView payload) {
        if (kind == 0)
            assembly.push(payload);
        else if (kind == 1)
            assembly.push_fec(payload);
        else
            assembly.take_gap();
    });
    return 0;
}
