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
constexpr std::size_t devices_per_address = 8;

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

std::string lan_trust_note(const Path& state_dir, std::string_view address, const PublicKey& device_key) {
    const auto devices = load_trusted(state_dir);
    const auto newest =
        std::find_if(devices.rbegin(), devices.rend(), [&](auto& each) { return each.address == address; });
    if (newest == devices.rend()) return "";
    return newest->fingerprint == device_fingerprint(device_key)
               ? "Знакомое устройство"
               : "Ключ устройства изменился! Убедитесь, что это тот же ПК";
}

}  // namespace qz::lan
