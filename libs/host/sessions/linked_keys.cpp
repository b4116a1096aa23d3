#include "host/sessions/linked_keys.h"

#include <openssl/crypto.h>

#include "diag/log.h"
#include "host/sessions/access.h"
#include "lan/trust.h"
#include "platform/random.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

// The PC whose keys go with this seat. No other may ever see them, and an address can pass to another one. Nothing when
// it is not known, as after an invitation.
std::optional<std::string> pc_of(const Seat& seat) {
    if (seat.lan) return lan::device_fingerprint(seat.lan->peer_key);
    return seat.outgoing_to ? proto::digits9(*seat.outgoing_to) : std::nullopt;
}

// The specialist's end shows the key that it has for the PC.
void present(Host& host, Seat& seat) {
    if (!seat.open() || seat.access.closing || seat.access.link_key_shown) return;
    const auto pc = pc_of(seat);
    if (!pc) return;
    const auto known = host.book.link_keys.find(*pc);
    if (known == host.book.link_keys.end()) {
        if (!std::exchange(seat.access.link_key_missed, true))
            diag("сеанс {}: ключа связанного сеанса для {} нет", seat.session, seat.label());
        return;
    }
    seat.access.link_key_shown = send_control_early(host, seat, proto::control::ResumeKey{known->second});
}

void issue(Seat& seat) {
    if (!seat.let_in() || !seat.usable() || seat.access.link_key) return;
    const auto key = platform::random_bytes<32>();
    if (!key) return;
    seat.access.link_key = Key32(*key);
    seat.path.send_control(proto::control::LinkedKey{*seat.access.link_key});
    diag("сеанс {}: ключ связанного сеанса выдан", seat.session);
}

void admit_linked(Host& host, Seat& seat) {
    const auto shown = std::exchange(seat.access.resume_key, std::nullopt);
    if (!shown || seat.access.admitted || seat.access.closing) return;
    for (const auto& other : host.seats.incoming) {
        if (!other || !other->let_in() || !other->access.link_key ||
            CRYPTO_memcmp(other->access.link_key->reveal().data(), shown->reveal().data(), 32) != 0)
            continue;
        diag("сеанс {}: допущен по ключу связанного сеанса", seat.session);
        seat.access.by_password = other->access.by_password;
        return let_in(host, seat, other->access.rights);
    }
}

}  // namespace

void keep_link_key(Host& host, const Seat& seat, const Key32& key) {
    const auto pc = pc_of(seat);
    if (!pc) return;
    host.book.link_keys[*pc] = key;
    diag("сеанс {}: ключ связанного сеанса запомнен для {}", seat.session, seat.label());
}

void exchange_link_keys(Host& host) {
    for (auto& seat : host.seats.outgoing) present(host, *seat);
    for (auto& seat : host.seats.incoming) {
        if (!seat) continue;
        issue(*seat);
        admit_linked(host, *seat);
    }
}

}  // namespace qz::host
