#include "proto/cipher.h"

#include <openssl/evp.h>

#include <algorithm>

namespace qz::proto {
namespace {

constexpr std::size_t tag_size = 16;

ByteArray<12> nonce_of(const SessionCipher::Header& header) {
    ByteArray<12> nonce{header.direction};
    store_le(nonce.data() + 1, header.counter);
    return nonce;
}

}  // namespace

void SessionCipher::Free::operator()(evp_cipher_ctx_st* context) const { EVP_CIPHER_CTX_free(context); }

SessionCipher::SessionCipher(const Key32& key, ByteView context)
    : sealing_(EVP_CIPHER_CTX_new()), opening_(EVP_CIPHER_CTX_new()), associated_(session_header_size) {
    const auto cipher = EVP_chacha20_poly1305();
    EVP_EncryptInit_ex(sealing_.get(), cipher, nullptr, key.reveal().data(), nullptr);
    EVP_DecryptInit_ex(opening_.get(), cipher, nullptr, key.reveal().data(), nullptr);
    append_le(associated_, std::uint32_t(context.size()));
    append(associated_, context);
}

bool SessionCipher::seal_into(const Header& header, ByteView payload, Bytes& out) {
    if (header.counter == 0) return false;
    out.resize(payload.size() + seal_overhead);
    std::copy(session_magic.begin(), session_magic.end(), out.begin());
    out[9] = std::uint8_t(header.channel);
    out[10] = header.direction;
    store_le(&out[11], header.counter);
    std::copy_n(out.begin(), session_header_size, associated_.begin());

    const auto context = sealing_.get();
    const auto text = &out[session_header_size];
    int size;
    return EVP_EncryptInit_ex(context, nullptr, nullptr, nullptr, nonce_of(header).data()) == 1 &&
           EVP_EncryptUpdate(context, nullptr, &size, associated_.data(), int(associated_.size())) == 1 &&
           EVP_EncryptUpdate(context, text, &size, payload.data(), int(payload.size())) == 1 &&
           EVP_EncryptFinal_ex(context, text + size, &size) == 1 &&
           EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, tag_size, text + payload.size()) == 1;
}

std::optional<SessionCipher::Header> SessionCipher::open_into(ByteView datagram, Bytes& plain) {
    plain.clear();
    if (datagram.size() < seal_overhead || !as_text(datagram).starts_with(session_magic) || datagram[10] > 1)
        return std::nullopt;
    const Header header{Channel(datagram[9]), datagram[10], load_le<std::uint64_t>(&datagram[11])};
    const auto sealed = datagram.subspan(session_header_size, datagram.size() - seal_overhead);
    const auto tag = datagram.last(tag_size);
    std::copy_n(datagram.begin(), session_header_size, associated_.begin());

    const auto context = opening_.get();
    plain.resize(sealed.size());
    int size;
    const bool whole =
        EVP_DecryptInit_ex(context, nullptr, nullptr, nullptr, nonce_of(header).data()) == 1 &&
        EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, tag_size, const_cast<std::uint8_t*>(tag.data())) == 1 &&
        EVP_DecryptUpdate(context, nullptr, &size, associated_.data(), int(associated_.size())) == 1 &&
        EVP_DecryptUpdate(context, plain.data(), &size, sealed.data(), int(sealed.size())) == 1 &&
        EVP_DecryptFinal_ex(context, plain.data() + size, &size) == 1;
    if (!whole) {
        plain.clear();
        return std::nullopt;
    }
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
