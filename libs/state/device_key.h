// This PC's lasting identity, an Ed25519 key pair, and the control server that it trusts.
//
// The private half lives in the operating system's key store where there is one that takes it, else sealed in the
// state folder's "device.key" (or, for a user who cannot read that one, in a file of their own).
#pragma once
#include <optional>
#include <string>
#include <variant>

#include "base/bytes.h"
#include "base/result.h"
#include "base/secret.h"
#include "platform/files.h"
#include "platform/key_store.h"

namespace qz {

class DeviceKey {
public:
    explicit DeviceKey(const Key32& seed);
    DeviceKey(const ByteArray<32>& public_key, platform::KeyStore& store, std::string name);

    const ByteArray<32>& public_key() const { return public_key_; }
    Result<ByteArray<64>> sign_raw(ByteView message) const;

private:
    struct Stored {
        platform::KeyStore* store;
        std::string name;
    };
    ByteArray<32> public_key_;
    std::variant<Key32, Stored> secret_;
};

// Makes the key on the first start. With a key name the key store is tried first.
Result<DeviceKey> load_device_key(const platform::Path& state_dir, const std::optional<std::string>& key_name,
                                  platform::KeyStore& store = platform::key_store());

// PCs made from one disk image have the same key, and would answer in each other's place. Before the key is loaded: the
// one that another machine made is forgotten, with its number. Whether there was one.
bool forget_copied_key(const platform::Path& state_dir);
// Whether there is none because others could have changed it.
bool was_key_set_aside(const platform::Path& state_dir);

// Where this process finds its sealed key, and the key in there; nothing when there is none. A record of an older
// form is sealed anew.
Result<platform::Path> device_key_path(const platform::Path& state_dir);
Result<std::optional<Key32>> load_protected_seed(const platform::Path& record);
Result<Key32> open_seed(ByteView record);  // what such a file holds

// How it fails to read them when they are missing.
inline constexpr std::string_view no_certificate = "нет сертификата сервера",
                                  no_signing_key = "нет ключа подписи сервера";

struct ServerMaterial {
    Bytes certificate;  // DER
    ByteArray<32> signing_key;
};
// Reads both files; they must be those that this program was built with.
Result<ServerMaterial> server_material(const platform::Path& certificate, const platform::Path& signing_key);

}  // namespace qz
