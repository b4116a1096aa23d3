// Whatever decodes as a message is written and read again without a change.
#include <cstdlib>

#include "channel/commands.h"
#include "channel/events.h"
#include "proto/control.h"
#include "proto/disk.h"
#include "proto/input.h"
#include "proto/wire.h"

using namespace qz;
using namespace qz::proto;

[[maybe_unused]] static void show(const Wire& message) { describe(message); }
static void show(const auto&) {}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (const auto message = unpack<MESSAGE_SET>({data, size})) {
        show(*message);
        const Bytes packed = pack(*message);
        const auto again = unpack<MESSAGE_SET>(packed);
        if (!again || pack(*again) != packed) std::abort();
    }
    return 0;
}
