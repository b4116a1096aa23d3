// Sealing and opening datagrams, beside what the cipher alone does with as many bytes.
#include <fmt/format.h>
#include <openssl/evp.h>

#include "bench.h"
#include "proto/cipher.h"

namespace {
using namespace qz;

double bare_speed(const Bytes& payload) {
    const auto context = EVP_CIPHER_CTX_new();
    const ByteArray<32> key{};
    const ByteArray<12> nonce{};
    Bytes out(payload.size());
    EVP_EncryptInit_ex(context, EVP_chacha20_poly1305(), nullptr, key.data(), nonce.data());
    const double speed = bench::speed(payload.size(), [&] {
        int size;
        EVP_EncryptUpdate(context, out.data(), &size, payload.data(), int(payload.size()));
    });
    EVP_CIPHER_CTX_free(context);
    return speed;
}

const bench::Measurement seal("seal", [] {
    const Bytes payload(1400 - proto::seal_overhead, 7);
    proto::SessionCipher cipher(Key32(), as_bytes("a session of thirty-two letters."));
    Bytes sealed, plain;
    std::uint64_t counter = 0;
    const double bare = bare_speed(payload);
    const double sealing =
        bench::speed(payload.size(), [&] { cipher.seal_into({proto::Channel::video, 1, ++counter}, payload, sealed); });
    const double opening = bench::speed(payload.size(), [&] { cipher.open_into(sealed, plain); });
    fmt::print("cipher alone {:.0f} MB/s; sealing {:.0f} MB/s ({:.0f} %), opening {:.0f} MB/s ({:.0f} %)\n", bare / 1e6,
               sealing / 1e6, 100 * sealing / bare, opening / 1e6, 100 * opening / bare);
});

}  // namespace
