#include "host/sessions/linked_keys.h"

#include <openssl/crypto.h>

#include "diag/log.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "lan/trust.h"
#include "platform/random.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

// Whose key goes with this seat: that of the user, for what he dialled. Nothing after an invitation.
std::optional<std::pair<std::uint32_t, std::string>> holder_of(const Seat& seat) {
    const auto pc = seat.lan ? seat.outgoing_to : proto::digits9(seat.outgoing_to.value_or(""));
    return pc && seat.user ? std::optional(std::pair(*seat.user, *pc)) : std::nullopt;
}

// The specialist's end shows the key that it has for the PC.
void present(Host& host, Seat& seat) {
    if (!seat.open() || seat.over || seat.visit.stage == Visit::inside || seat.visit.key_shown) return;
    const auto holder = holder_of(seat);
    const auto device = seat.proven_device();
    if (!holder || !device) return;
    const auto known = host.book.link_keys.find(*holder);
    if (known == host.book.link_keys.end()) {
        if (!std::exchange(seat.visit.key_missed, true))
            diag("сеанс {}: ключа связанного сеанса для {} нет", seat.session, seat.label());
    } else if (known->second.device == device) {
        seat.visit.key_shown = send_control_early(host, seat, proto::control::ResumeKey{known->second.key});
    }
}

// Who was in a session with this PC is known the next time: under what was dialled here, or where he called from.
void keep_device(Host& host, Seat& seat, const std::string& address) {
    const auto device = seat.proven_device();
    if (device && !std::exchange(seat.device_kept, true)) remember_device(host, address, *device);
}

// The specialist's end keeps the key that the PC gives, and remembers its device.
void keep(Host& host, Seat& seat) {
    auto& visit = seat.visit;
    if (visit.stage != Visit::inside || !seat.meant() || (!visit.link_key && seat.device_kept)) return;
    const auto holder = holder_of(seat);
    const auto device = seat.proven_device();
    if (!holder || !device || is_stand_in(host, seat, *device)) return;
    if (const auto key = std::exchange(visit.link_key, std::nullopt)) {
        host.book.link_keys[*holder] = {*device, *key};
        host.book.share_access(host.seats.outgoing, seat);
        diag("сеанс {}: ключ связанного сеанса запомнен для {}", seat.session, seat.label());
    }
    keep_device(host, seat, holder->second);
}

void issue(Seat& seat) {
    if (!seat.let_in() || !seat.usable() || seat.guest.link_key) return;
    const auto key = platform::random_bytes<32>();
    if (!key) return;
    seat.guest.link_key = Key32(*key);
    seat.path.send_control(proto::control::LinkedKey{*seat.guest.link_key});
    diag("сеанс {}: ключ связанного сеанса выдан", seat.session);
}

void admit_linked(Host& host, Seat& seat) {
    const auto shown = std::exchange(seat.guest.shown_key, std::nullopt);
    if (!shown || seat.guest.stage == Guest::inside || seat.over) return;
    for (const auto& other : host.seats.incoming) {
        if (!other.let_in() || other.guest.restricted || !other.guest.link_key ||
            CRYPTO_memcmp(other.guest.link_key->reveal().data(), shown->reveal().data(), 32) != 0 ||
            other.device() != seat.device())
            continue;
        diag("сеанс {}: допущен по ключу связанного сеанса", seat.session);
        seat.guest.by_password = other.guest.by_password;
        seat.guest.allowed = other.guest.allowed;
        seat.guest.known = true;
        return let_in(host, seat, other.guest.rights);
    }
}

}  // namespace

bool is_another_pc(const Host& host, const Seat& seat, const proto::PublicKey& device) {
    if (seat.was_with) return seat.was_with != device;
    const auto holder = holder_of(seat);
    if (!holder) return false;
    const auto known = host.book.link_keys.find(*holder);
    return known == host.book.link_keys.end() ? lan::is_another_device(host.cfg.state_dir, holder->second, device)
                                              : known->second.device != device;
}

bool is_stand_in(const Host& host, const Seat& seat, const proto::PublicKey& device) {
    const bool meant = seat.visit.by_password ? seat.visit.typed : seat.visit.pressed;
    return !meant && is_another_pc(host, seat, device);
}

void remember_device(Host& host, const std::string& address, const proto::PublicKey& device) {
    host.lan.note_known(address, device);
    host.keep([=](Host& host) -> Task<> {
        const auto kept = co_await host.pool.run(
            [=, folder = host.cfg.state_dir] { return lan::remember_device(folder, address, device); });
        if (!kept) diag("ключ устройства {} не запомнен: {}", proto::masked_number(address), kept.error().text);
    });
}

void exchange_link_keys(Host& host) {
    for (auto& seat : host.seats.outgoing) {
        present(host, seat);
        keep(host, seat);
    }
    for (auto& seat : host.seats.incoming) {
        admit_linked(host, seat);
        issue(seat);
        if (seat.guest.link_key) keep_device(host, seat, seat.guest.requester);
    }
}

}  // namespace qz::host
