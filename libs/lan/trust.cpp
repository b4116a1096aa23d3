#include "lan/trust.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <sstream>
#include <vector>

#include "base/text.h"
#include "diag/log.h"
#include "proto/sha256.h"
#include "records/state_files.h"
#include "records/trusted_files.h"

namespace qz::lan {
namespace {

constexpr auto file_name = "trusted.txt";
constexpr std::size_t devices_per_address = 8, most_devices = 1500;  // what the file may hold

struct Trusted {
    std::string address, fingerprint;
    bool operator==(const Trusted&) const = default;
};

// The oldest first.
std::vector<Trusted> load_trusted(const Path& state_dir) {
    const auto text = setup::read_trusted_text(state_dir / file_name);
    if (!text) diag("Политика {} отклонена: {}", file_name, text.error().text);
    std::vector<Trusted> devices;
    std::istringstream in(text ? text->value_or("") : "");
    for (std::string line; std::getline(in, line);) {
        const std::string_view entry = line;
        const auto bar = entry.find('|');
        if (bar == entry.npos) continue;
        const auto address = trim(entry.substr(0, bar)), fingerprint = trim(entry.substr(bar + 1));
        if (!address.empty() && !fingerprint.empty())
            devices.emplace_back(std::string(address), std::string(fingerprint));
    }
    return devices;
}

// Of the device that was last there; empty when none was.
std::string last_fingerprint(const Path& state_dir, std::string_view address) {
    auto devices = load_trusted(state_dir);
    const auto last =
        std::find_if(devices.rbegin(), devices.rend(), [&](auto& each) { return each.address == address; });
    return last == devices.rend() ? "" : std::move(last->fingerprint);
}

}  // namespace

std::string device_fingerprint(const PublicKey& device_key) {
    const auto hash = proto::sha256(device_key);
    return fmt::format("{:02X}", fmt::join(ByteView(hash).first(8), ""));
}

Result<> remember_device(const Path& state_dir, const std::string& address, const PublicKey& device_key) {
    auto devices = load_trusted(state_dir);
    const Trusted device{address, device_fingerprint(device_key)};
    std::erase(devices, device);
    devices.push_back(device);
    auto surplus = std::ranges::count(devices, address, &Trusted::address) - std::ptrdiff_t(devices_per_address);
    std::erase_if(devices, [&](const Trusted& known) { return known.address == address && surplus-- > 0; });
    if (devices.size() > most_devices) devices.erase(devices.begin(), devices.end() - most_devices);

    std::string text;
    for (const auto& [known, fingerprint] : devices) text += (text.empty() ? "" : "\n") + known + "|" + fingerprint;
    return secure_state::write(state_dir / file_name, text);
}

bool is_known_device(const Path& state_dir, const PublicKey& device_key) {
    return std::ranges::count(load_trusted(state_dir), device_fingerprint(device_key), &Trusted::fingerprint) > 0;
}

std::vector<std::string> known_addresses(const Path& state_dir) {
    std::vector<std::string> addresses;
    for (auto& device : load_trusted(state_dir)) addresses.push_back(std::move(device.address));
    return addresses;
}

std::vector<std::string> known_devices(const Path& state_dir) {
    std::vector<std::string> fingerprints;
    for (auto& device : load_trusted(state_dir)) fingerprints.push_back(std::move(device.fingerprint));
    return fingerprints;
}

bool is_another_device(const Path& state_dir, std::string_view address, const PublicKey& device_key) {
    const auto known = last_fingerprint(state_dir, address);
    return !known.empty() && known != device_fingerprint(device_key);
}

std::string lan_trust_note(const Path& state_dir, std::string_view address, const PublicKey& device_key) {
    const auto known = last_fingerprint(state_dir, address);
    // Anybody in the network can call himself like the PC that is looked for.
    if (known.empty()) return "Новое устройство: сверьте код, прежде чем вводить пароль";
    return known == device_fingerprint(device_key) ? "Знакомое устройство"
                                                   : "Ключ устройства изменился! Убедитесь, что это тот же ПК";
}

}  // namespace qz::lan
