#include "host/engine/set_up.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "lan/settings.h"
#include "platform/errors.h"
#include "platform/random.h"
#include "records/state_files.h"
#include "records/trusted_files.h"
#include "state/people_files.h"
#include "state/policies.h"
#include "state/state_folder.h"
#include "state/trust_files.h"
#include "trust/built_in.h"

namespace qz::host {

namespace {

// Those that have gone, or that others could have changed, come back. Another build's stay: it takes an installer to
// change whom this PC trusts.
void renew_trust_files(const platform::Path& state_dir) {
    for (const auto& [name, content] : trust_files)
        if (std::error_code error; !exists(state_dir / name, error) && !error)
            if (const auto written = secure_state::write(state_dir / name, content); !written)
                diag("{}: {}", name, written.error().text);
}

// Empty: it stays.
std::string_view why_number_is_new(const platform::Path& state_dir) {
    if (forget_copied_key(state_dir)) return sentence::made_from_image;
    if (was_key_set_aside(state_dir)) return sentence::others_had_access;
    return "";
}

std::vector<platform::Handle> pin_trust_files(const platform::Path& state_dir) {
    std::vector<platform::Handle> pins;
    const auto folder = platform::hold_folder(state_dir);
    for (const auto* name : {"control.cert.der", "server.ed25519.pub", "relay.cert.der", "device.key"}) {
        auto file = folder ? platform::open_file(*folder, name) : fail(folder.error());
        if (file)
            pins.push_back(std::move(*file));
        else if (file.error().code != platform::missing)
            diag("пин якоря {} не встал: {}", name, file.error().text);
    }
    return pins;
}

// The pass that the programs of this PC show, in a file that all its users may read.
Result<GatePass> publish_gate_pass(const HostCfg& cfg, const std::optional<GatePass>& known) {
    const auto stored = gate_token(cfg.state_dir);
    auto pass = known.value_or(stored);
    if (pass == GatePass{}) {
        auto fresh = platform::random_bytes<32>();
        if (!fresh) return fail(fresh.error());
        pass = *fresh;
    }
    if (pass == stored || (!cfg.pipe && !cfg.local_tcp)) return pass;
    if (auto written = secure_state::write(cfg.state_dir / "gate", pass); !written)
        return fail(fmt::format("пропуск не записан: {}", written.error().text));
    return pass;
}

Result<Bytes> load_relay_certificate(const HostCfg& cfg) {
    auto certificate = platform::read_plain_file(cfg.server_cert.parent_path() / "relay.cert.der", 1 << 20);
    if (!certificate || certificate->empty())
        return fail("нет проверенного сертификата реле: требуется восстановление комплекта приложения");
    if (!std::ranges::equal(*certificate, trust::relay_certificate))
        return fail("сертификат реле: не совпадает со встроенным корнем доверия; требуется явная миграция");
    return certificate;
}

Result<std::optional<std::string>> stored_hash(const platform::Path& state_dir, const std::string& name) {
    auto text = setup::read_trusted_text(state_dir / name);
    if (text && *text && (*text)->empty()) text->reset();
    return text;
}

std::string known_number(const platform::Path& state_dir) {
    const auto text = platform::read_plain_file(state_dir / "public_id.txt", 64);
    return text && is_utf8(as_text(*text)) ? std::string(trim(as_text(*text))) : "";
}

// The control nodes as the server last listed them.
NodeBook known_nodes(const platform::Path& state_dir) {
    const auto packed = platform::read_plain_file(state_dir / "directory.bin", 1 << 20);
    auto body = packed ? proto::open_directory(trust::server_signing_key, *packed, std::uint64_t(unix_seconds()))
                       : fail(packed.error());
    if (!body) return {};
    return {.nodes = std::move(body->nodes), .refreshed = Clock::now(), .current = {}, .left = {}};
}

}  // namespace

Result<Prepared> prepare(const HostCfg& cfg, const std::optional<GatePass>& gate) {
    if (cfg.local_tcp && !cfg.local_tcp->address().is_loopback())
        return fail("локальный канал слушает только 127.0.0.1");
    if (auto ready = host_steps::prepare_state_dir(cfg.state_dir, cfg.harden_state); !ready) return fail(ready.error());
    host_steps::sweep_leftovers(cfg.state_dir);
    if (cfg.harden_state) renew_trust_files(cfg.state_dir);
    if (cfg.harden_state) host_steps::give_to_only_person(cfg.state_dir);
    std::error_code ignored;
    std::filesystem::remove(cfg.state_dir / "server.conf", ignored);  // of earlier versions

    const auto why_new = why_number_is_new(cfg.state_dir);
    if (!why_new.empty()) diag("{}", why_new);
    auto key = load_device_key(cfg.state_dir, cfg.device_key_name);
    if (!key) return fail(key.error());
    auto access = stored_hash(cfg.state_dir, "access.hash");
    if (!access) return fail(access.error());
    auto factor = stored_hash(cfg.state_dir, "access.factor");
    if (!factor) return fail(factor.error());
    auto pass = publish_gate_pass(cfg, gate);
    if (!pass) return fail(pass.error());
    auto relay = load_relay_certificate(cfg);
    if (!relay) return fail(relay.error());
    auto allowed = lan::load_allow_list(cfg.state_dir);
    if (!allowed) {
        diag("Политика lan_allow отклонена: {}", allowed.error().text);
        allowed = std::vector{*lan_allow::Cidr::parse("127.0.0.1")};  // so nobody from the network comes in
    }
    return Prepared{.pins = pin_trust_files(cfg.state_dir),
                    .key = std::move(*key),
                    .nodes = known_nodes(cfg.state_dir),
                    .account = org_creds::load(cfg.state_dir),
                    .gate = *pass,
                    .relay_certificate = std::move(*relay),
                    .number = known_number(cfg.state_dir),
                    .why_new = why_new,
                    .access_hash = std::move(*access),
                    .factor_hash = std::move(*factor),
                    .lan_allowed = std::move(*allowed)};
}

}  // namespace qz::host
