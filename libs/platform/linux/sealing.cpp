#include "platform/sealing.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "platform/access.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/random.h"

namespace qz::platform {
namespace {

// Sealed bytes: whom they are for (1), nonce (12), the encrypted secret, tag (16).
constexpr std::size_t header_size = 13, tag_size = 16;

// Never among what it seals: a copy of the service's state must not open elsewhere.
Path key_folder(SealedFor whom) { return whom == SealedFor::machine ? records() : local_data() / "q-zandrel-keys"; }

Result<Key32> load_key(const Handle& folder) {
    const auto file = open_file(folder, "sealing.key");
    if (!file) return fail(file.error());
    // As after a chmod of all folders above. Who has changed it has only spoilt it: what it opens proves itself.
    if (read_access(*file) != private_file())
        if (const auto closed = write_access(*file, private_file()); !closed) return fail(closed.error());
    auto content = read_file(*file, 33);
    if (!content) return fail(content.error());
    const SecretBytes bytes(std::move(*content));
    if (bytes.reveal().size() != 32) return fail("the sealing key is damaged");
    Key32 key;
    std::ranges::copy(bytes.reveal(), key.reveal().begin());
    return key;
}

// The key of this PC or user; made on first use, also when several programs do that at once. That of a user lay with
// the service's state once.
Result<Key32> sealing_key(SealedFor whom) {
    const auto folder = make_folders(key_folder(whom));
    if (!folder) return fail(folder.error());
    auto key = load_key(*folder);
    if (!key && key.error().code == missing && whom == SealedFor::user) {
        std::error_code none;
        std::filesystem::rename(local_data() / "Q-Zandrel/sealing.key", key_folder(whom) / "sealing.key", none);
        key = load_key(*folder);
    }
    if (key || key.error().code != missing) return key;

    const auto draft_id = random_bytes<8>();
    Key32 fresh;
    if (!draft_id) return fail(draft_id.error());
    if (auto filled = fill_random(fresh.reveal()); !filled) return fail(filled.error());
    const auto draft = "sealing.key." + to_hex(*draft_id);
    const auto file = create_file(*folder, draft, private_file());
    if (!file) return fail(file.error());
    auto published = write_file(*file, fresh.reveal());
    if (published) published = flush(*file);
    if (published) published = rename_in(*folder, draft, "sealing.key", false);
    if (!published) remove_in(*folder, draft);
    if (!published && published.error().code != exists) return fail(published.error());
    return load_key(*folder);
}

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

// Encrypts or decrypts `in` to `out`; the header is authenticated with it.
bool run_cipher(bool encrypt, const Key32& key, ByteView header, ByteView in, std::uint8_t* out, std::uint8_t* tag) {
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    auto* context = cipher.get();
    return context &&
           EVP_CipherInit_ex(context, EVP_chacha20_poly1305(), nullptr, key.reveal().data(), header.data() + 1,
                             encrypt) > 0 &&
           EVP_CipherUpdate(context, nullptr, &size, header.data(), int(header.size())) > 0 &&
           EVP_CipherUpdate(context, out, &size, in.data(), int(in.size())) > 0 &&
           (encrypt || EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, tag_size, tag) > 0) &&
           EVP_CipherFinal_ex(context, out + size, &size) > 0 &&
           (!encrypt || EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, tag_size, tag) > 0);
}

}  // namespace

Result<Bytes> seal(ByteView secret, SealedFor whom) {
    const auto key = sealing_key(whom);
    if (!key) return fail(key.error());
    Bytes sealed(header_size + secret.size() + tag_size);
    sealed[0] = std::uint8_t(whom);
    if (auto nonce = fill_random({sealed.data() + 1, header_size - 1}); !nonce) return fail(nonce.error());
    auto* body = sealed.data() + header_size;
    if (!run_cipher(true, *key, {sealed.data(), header_size}, secret, body, body + secret.size()))
        return fail("sealing failed");
    return sealed;
}

Result<SecretBytes> unseal(ByteView sealed) {
    if (sealed.size() < header_size + tag_size || sealed[0] > std::uint8_t(SealedFor::user))
        return fail("these are no sealed bytes");
    const auto key = sealing_key(SealedFor(sealed[0]));
    if (!key) return fail(key.error());
    const auto body = sealed.subspan(header_size, sealed.size() - header_size - tag_size);
    ByteArray<tag_size> tag;
    std::ranges::copy(sealed.last(tag_size), tag.begin());
    SecretBytes secret(Bytes(body.size()));
    if (!run_cipher(false, *key, sealed.first(header_size), body, secret.reveal().data(), tag.data()))
        return fail("sealed on another PC, by another user, or damaged");
    return secret;
}

}  // namespace qz::platform
