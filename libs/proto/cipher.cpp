#include "proto/cipher.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>

namespace qz::proto {
namespace {

// ChaCha20-Poly1305 (RFC 8439) put together from its two halves: the library's own combination takes twice the time
// for datagrams, since it handles the key block, the header and the odd end of the text one by one.
constexpr std::size_t block = 64, mac_block = 16;

constexpr std::size_t padded(std::size_t size, std::size_t to) { return (size + to - 1) / to * to; }

EVP_MAC* poly1305() {
    static EVP_MAC* const mac = EVP_MAC_fetch(nullptr, "POLY1305", nullptr);
    return mac;
}

}  // namespace

void SessionCipher::Free::operator()(evp_cipher_ctx_st* context) const { EVP_CIPHER_CTX_free(context); }
void SessionCipher::Free::operator()(evp_mac_ctx_st* context) const { EVP_MAC_CTX_free(context); }

SessionCipher::SessionCipher(const Key32& key, ByteView context)
    : stream_(EVP_CIPHER_CTX_new()), mac_(EVP_MAC_CTX_new(poly1305())), associated_(session_header_size) {
    EVP_EncryptInit_ex(stream_.get(), EVP_chacha20(), nullptr, key.reveal().data(), nullptr);
    append_le(associated_, std::uint32_t(context.size()));
    append(associated_, context);
    associated_size_ = associated_.size();
    associated_.resize(padded(associated_size_, mac_block));
}

bool SessionCipher::crypt(const Header& header, ByteView text) {
    ByteArray<16> start{};  // number of the first block, then the nonce
    start[4] = header.direction;
    store_le(&start[5], header.counter);
    Bytes& work = work_.reveal();
    work.resize(block + padded(text.size(), block));
    std::fill_n(work.begin(), block, 0);
    std::copy(text.begin(), text.end(), work.begin() + block);
    int size;
    return EVP_EncryptInit_ex(stream_.get(), nullptr, nullptr, nullptr, start.data()) == 1 &&
           EVP_EncryptUpdate(stream_.get(), work.data(), &size, work.data(), int(work.size())) == 1;
}

bool SessionCipher::authenticate(ByteView datagram_header, ByteView sealed, ByteArray<16>& tag) {
    std::copy_n(datagram_header.begin(), session_header_size, associated_.begin());
    ByteArray<2 * mac_block> end{};  // the padding of `sealed`, then both lengths
    const std::size_t padding = padded(sealed.size(), mac_block) - sealed.size();
    store_le(&end[padding], std::uint64_t(associated_size_));
    store_le(&end[padding + 8], std::uint64_t(sealed.size()));
    std::size_t size;
    return EVP_MAC_init(mac_.get(), work_.reveal().data(), 32, nullptr) == 1 &&
           EVP_MAC_update(mac_.get(), associated_.data(), associated_.size()) == 1 &&
           EVP_MAC_update(mac_.get(), sealed.data(), sealed.size()) == 1 &&
           EVP_MAC_update(mac_.get(), end.data(), padding + 16) == 1 &&
           EVP_MAC_final(mac_.get(), tag.data(), &size, tag.size()) == 1;
}

bool SessionCipher::seal_into(const Header& header, ByteView payload, Bytes& out) {
    if (header.counter == 0 || !crypt(header, payload)) return false;
    out.resize(payload.size() + seal_overhead);
    std::copy(session_magic.begin(), session_magic.end(), out.begin());
    out[9] = std::uint8_t(header.channel);
    out[10] = header.direction;
    store_le(&out[11], header.counter);
    const auto sealed = out.begin() + session_header_size;
    std::copy_n(work_.reveal().begin() + block, payload.size(), sealed);
    ByteArray<16> tag;
    if (!authenticate(out, {sealed, payload.size()}, tag)) return false;
    std::copy(tag.begin(), tag.end(), sealed + std::ptrdiff_t(payload.size()));
    return true;
}

std::optional<SessionCipher::Header> SessionCipher::open_into(ByteView datagram, Bytes& plain) {
    plain.clear();
    if (datagram.size() < seal_overhead || !as_text(datagram).starts_with(session_magic) || datagram[10] > 1)
        return std::nullopt;
    const Header header{Channel(datagram[9]), datagram[10], load_le<std::uint64_t>(&datagram[11])};
    const auto sealed = datagram.subspan(session_header_size, datagram.size() - seal_overhead);
    ByteArray<16> tag;
    if (!crypt(header, sealed) || !authenticate(datagram, sealed, tag) ||
        CRYPTO_memcmp(tag.data(), datagram.last(tag.size()).data(), tag.size()) != 0)
        return std::nullopt;
    const auto text = work_.reveal().begin() + block;
    plain.assign(text, text + std::ptrdiff_t(sealed.size()));
    return header;
}

bool ReplayWindow::accept(std::uint64_t counter) {
    if (counter == 0) return false;
    if (counter > highest_) {
        const auto step = counter - highest_;
        seen_ = step < seen_.size() ? seen_ << step : 0;
        highest_ = counter;
        seen_.set(0);
        return true;
    }
    const auto age = highest_ - counter;
    if (age >= seen_.size() || seen_[age]) return false;
    seen_.set(age);
    return true;
}

}  // namespace qz::proto
