#include "platform/key_store.h"

namespace qz::platform {
namespace {

class NoStore : public KeyStore {
    Result<ByteArray<32>> find(const std::string&) override { return fail("no key of that name", no_such_key); }
    Result<ByteArray<32>> create(const std::string&) override { return refusal(); }
    Result<ByteArray<32>> import(const std::string&, const Key32&) override { return refusal(); }
    Result<ByteArray<64>> sign(const std::string&, ByteView) override { return refusal(); }

    static std::unexpected<Error> refusal() { return fail("no store for Ed25519 keys", algorithm_refused); }
};

}  // namespace

KeyStore& key_store() {
    static NoStore store;
    return store;
}

}  // namespace qz::platform
