// Putting a datagram into a message for the relay and taking it out again, beside a plain copy.
#include <fmt/format.h>

#include "bench.h"
#include "proto/wire.h"

namespace {
using namespace qz;

const bench::Measurement relay_data("relay-data", [] {
    const std::string session = "a session of thirty-two letters.";
    for (const std::size_t size : {1400, 65'536}) {
        const Bytes body(size, 7);
        Bytes copy, packed;
        const double copying = bench::speed(size, [&] { copy.assign(body.begin(), body.end()); });
        const double packing = bench::speed(size, [&] { proto::pack_relay_data(packed, {session, body}); });
        const double unpacking = bench::speed(size, [&] {
            const auto data = proto::unpack_relay_data(packed);
            copy.assign(data->body.begin(), data->body.end());
        });
        const double whole = bench::speed(size, [&] { (void)proto::unpack_wire(packed); });
        fmt::print("{} bytes: copy {:.1f} GB/s; into the message {:.1f}, out of it {:.1f}, as a Wire value {:.1f}\n",
                   size, copying / 1e9, packing / 1e9, unpacking / 1e9, whole / 1e9);
    }
});

}  // namespace
