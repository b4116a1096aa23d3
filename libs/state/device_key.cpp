#include "state/device_key.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <mutex>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/random.h"
#include "platform/sealing.h"
#include "records/state_files.h"
#include "records/trusted_files.h"
#include "trust/built_in.h"

namespace qz {
namespace {

using platform::KeyStore;
using platform::Path;
using platform::SealedFor;

constexpr std::string_view machine_tag = "QZ02M", user_tag = "QZ02U", old_tag = "QZ01";
constexpr std::uint64_t largest_record = 65536;

SealedFor own_scope() { return platform::is_local_system() ? SealedFor::machine : SealedFor::user; }
std::string_view own_tag() { return own_scope() == SealedFor::machine ? machine_tag : user_tag; }
Path user_record() { return platform::local_data() / "Q-Zandrel" / "device.key"; }

using PrivateKey = std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)>;
PrivateKey private_key(const Key32& seed) {
    return {EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed.reveal().data(), 32), EVP_PKEY_free};
}

std::vector<std::string> names_in(const Path& path) {
    const auto folder = platform::hold_folder(path);
    return folder ? platform::names_in(*folder).value_or(std::vector<std::string>()) : std::vector<std::string>();
}

Result<Key32> as_seed(ByteView bytes) {
    if (bytes.size() != 32) return fail("ключ устройства повреждён");
    Key32 seed;
    std::ranges::copy(bytes, seed.reveal().begin());
    return seed;
}

Result<> write_seed(const Path& record, const Key32& seed) {
    const auto sealed = platform::seal(seed.reveal(), own_scope());
    if (!sealed) return fail("DPAPI не защитил ключ устройства; открытая запись запрещена");
    Bytes content(as_bytes(own_tag()).begin(), as_bytes(own_tag()).end());
    append(content, *sealed);
    if (auto written = secure_state::write(record, content); !written)
        return fail("ключ не записан: " + written.error().text, written.error().code);
    return {};
}

// A new key, in the state folder or, where this user may not write there, in a folder of their own.
Result<DeviceKey> first_key(const Path& record) {
    Key32 seed;
    if (auto filled = platform::fill_random(seed.reveal()); !filled) return fail(filled.error());
    auto written = write_seed(record, seed);
    if (!written && written.error().code == platform::denied && !platform::is_local_system()) {
        platform::make_folders(user_record().parent_path());
        written = write_seed(user_record(), seed);
    }
    if (!written) return fail(written.error());
    return DeviceKey(seed);
}

// The key in the store; a key that still lies in a record moves there.
Result<DeviceKey> key_in_store(KeyStore& store, const std::string& name, const std::optional<Key32>& seed,
                               const Path& record) {
    auto found = store.find(name);
    if (!found && found.error().code != KeyStore::no_such_key)
        return fail("ключ Windows не открылся: " + found.error().text, found.error().code);
    if (found && seed && DeviceKey(*seed).public_key() != *found)
        return fail("ключ в хранилище Windows не совпал с файлом на этом ПК");
    if (!found) {
        found = seed ? store.import(name, *seed) : store.create(name);
        const auto* failure = seed ? "ключ Windows не принял семя: " : "ключ Windows не создан: ";
        if (!found) return fail(failure + found.error().text, found.error().code);
    }
    std::error_code ignored;
    if (seed) std::filesystem::remove(record, ignored);
    return DeviceKey(*found, store, name);
}

}  // namespace

DeviceKey::DeviceKey(const Key32& seed) : secret_(seed) {
    std::size_t size = public_key_.size();
    EVP_PKEY_get_raw_public_key(private_key(seed).get(), public_key_.data(), &size);
}

DeviceKey::DeviceKey(const ByteArray<32>& public_key, KeyStore& store, std::string name)
    : public_key_(public_key), secret_(Stored{&store, std::move(name)}) {}

Result<ByteArray<64>> DeviceKey::sign_raw(ByteView message) const {
    if (const auto* stored = std::get_if<Stored>(&secret_)) return stored->store->sign(stored->name, message);
    const auto key = private_key(std::get<Key32>(secret_));
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    ByteArray<64> signature;
    std::size_t size = signature.size();
    if (EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) <= 0 ||
        EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) <= 0)
        return fail("подпись не посчитана");
    return signature;
}

Result<DeviceKey> load_device_key(const Path& state_dir, const std::optional<std::string>& key_name, KeyStore& store) {
    // Two tasks that load at once must not each make a first key.
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);

    const auto record = device_key_path(state_dir);
    if (!record) return fail(record.error());
    const auto seed = load_protected_seed(*record);
    if (!seed) return fail(seed.error());
    if (key_name) {
        auto key = key_in_store(store, *key_name, *seed, *record);
        if (key || (platform::is_local_system() && key.error().code != KeyStore::algorithm_refused)) return key;
    }
    return *seed ? DeviceKey(**seed) : first_key(*record);
}

bool was_key_set_aside(const Path& state_dir) {
    const auto names = names_in(state_dir);
    return !std::ranges::count(names, "device.key") &&
           std::ranges::any_of(names, [](const auto& name) { return name.starts_with("device.key.untrusted-"); });
}

bool forget_copied_key(const Path& state_dir) {
    const auto record = device_key_path(state_dir);
    const auto machine = platform::machine_id();
    if (!record || machine.empty()) return false;
    const auto beside = record->parent_path() / "device.machine";
    const auto maker = setup::read_trusted_text(beside);
    if (!maker || *maker == machine) return false;
    std::error_code error;
    const bool copied = *maker && std::filesystem::remove(*record, error);
    if (error) return false;
    if (copied) {
        std::filesystem::remove(state_dir / "public_id.txt", error);
        // An installer may have kept one for the service before.
        for (const auto& name : names_in(record->parent_path()))
            if (name.starts_with("device.key.")) std::filesystem::remove(record->parent_path() / name, error);
    }
    if (std::filesystem::exists(beside.parent_path(), error)) (void)secure_state::write(beside, machine);
    return copied;
}

Result<Path> device_key_path(const Path& state_dir) {
    const auto machine_record = state_dir / "device.key";
    if (platform::is_local_system()) return machine_record;
    const auto readable = platform::read_plain_file(machine_record, 0);
    if (readable) return machine_record;
    if (readable.error().code == platform::denied) return user_record();
    if (readable.error().code != platform::missing || platform::variable("QZ_CLIENT_DIR")) return machine_record;

    std::error_code error;
    const auto own = std::filesystem::symlink_status(user_record(), error);
    if (own.type() == std::filesystem::file_type::none)
        return fail("пользовательский ключ не проверен: " + error.message());
    return std::filesystem::exists(own) ? user_record() : machine_record;
}

Result<Key32> open_seed(ByteView record) {
    const auto text = as_text(record);
    for (const auto tag : {machine_tag, user_tag, old_tag}) {
        if (!text.starts_with(tag)) continue;
        const auto opened = platform::unseal(record.subspan(tag.size()));
        return opened ? as_seed(opened->reveal()) : fail("ключ устройства не открылся");
    }
    // The oldest form is the seed itself.
    return record.size() == 32 ? as_seed(record) : fail("неизвестный или повреждённый формат ключа устройства");
}

Result<std::optional<Key32>> load_protected_seed(const Path& record) {
    if (record.empty()) return fail("путь ключа: cannot make an empty path absolute");
    auto content = setup::read_trusted_service_file(std::filesystem::absolute(record), largest_record);
    if (!content) return fail(content.error());
    if (!*content) return std::nullopt;

    const SecretBytes sealed(std::move(**content));
    const auto seed = open_seed(sealed.reveal());
    if (!seed) return fail(seed.error());
    if (!as_text(sealed.reveal()).starts_with(own_tag()))
        if (auto renewed = write_seed(record, *seed); !renewed) return fail(renewed.error());
    return *seed;
}

Result<ServerMaterial> server_material(const Path& certificate, const Path& signing_key) {
    constexpr auto foreign = "{}: не совпадает со встроенным корнем доверия; требуется явная миграция";
    auto der = platform::read_plain_file(certificate, 1 << 20);
    if (!der) return fail(fmt::format("{}: {}", no_certificate, der.error().text));
    const auto key = platform::read_plain_file(signing_key, 33);
    if (!key) return fail(fmt::format("{}: {}", no_signing_key, key.error().text));
    if (!std::ranges::equal(*der, trust::control_certificate)) return fail(fmt::format(foreign, "сертификат сервера"));
    if (!std::ranges::equal(*key, trust::server_signing_key)) return fail(fmt::format(foreign, "ключ подписи сервера"));
    return ServerMaterial{std::move(*der), trust::server_signing_key};
}

}  // namespace qz
