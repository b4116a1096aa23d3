/*
 * Answers the requests that concern a device's state, its sign-in to an organisation, its address
 * book and the common journal. Each `on` overload takes one kind of message, and `answer_by` picks
 * it by type. Everything is held in memory and found by the device's number: `signed_in_` leads
 * from there to an account, `books_` to an address book. A book therefore belongs to the device
 * and needs no sign-in, while a profile belongs to the account. The older and newer address book
 * requests work on the same stored rows and differ only in how much of a row they carry.
 */
#include "servers/accounts.h"

namespace qz::servers {

namespace wire = proto::wire;

Wire Accounts::on(Device& device, const wire::Heartbeat2& beat) {
    device.password_set = beat.password_set;
    return wire::HeartbeatAck{};
}
// Holds until the next heartbeat, which overwrites the flag with what the device reports.
Wire Accounts::on(Device& device, const wire::AccessReset&) {
    device.password_set = false;
    return wire::HeartbeatAck{};
}
Wire Accounts::on(Device& device, const wire::Product& product) {
    journal_.push_back(device.number + ": версия " + product.version);
    return wire::ProductNoted{};
}
Wire Accounts::on(Device&, const wire::NodePing&) { return wire::HeartbeatAck{}; }
// The journal is shared: whoever asks gets the lines of all devices, in the order they came in.
Wire Accounts::on(Device&, const wire::JournalList&) { return wire::Journal{journal_}; }

Wire Accounts::on(Device& device, const wire::HostInfoPublish& facts) {
    device.facts = facts.info;
    device.facts_time = Clock::now();
    return wire::HeartbeatAck{};
}
Wire Accounts::on(Device&, const wire::HostInfoReq& request) {
    const Device* asked = devices_.find(request.public_id);
    // An unknown number and a device that never published its facts get the same answer.
    if (!asked || !asked->facts) return wire::Failure{wire::no_facts};
    // The age is cut to whole seconds, so 59.9 seconds are reported as 59.
    const auto age = std::chrono::duration_cast<std::chrono::seconds>(elapsed(asked->facts_time));
    return wire::HostInfoResp{asked->number, *asked->facts, std::uint32_t(age.count())};
}

Accounts::Account* Accounts::account_of(const Device& device) {
    const auto found = signed_in_.find(device.number);
    // Only logins found in `accounts` get into `signed_in_`, so the index finds an entry and
    // doesn't create one, as long as none is taken out of the map meanwhile.
    return found == signed_in_.end() ? nullptr : &accounts[found->second];
}
Wire Accounts::on(Device& device, const wire::Login& login) {
    const auto found = accounts.find(login.login);
    // An unknown login and a wrong password are answered alike. The need for a code is told only
    // after the right password, and the device is then not signed in.
    if (found == accounts.end() || found->second.password != login.password.reveal())
        return wire::Failure{"неверный логин или пароль"};
    if (found->second.needs_code) return wire::NeedCode{};
    signed_in_[device.number] = login.login;
    return wire::LoggedIn{found->second.organization, {"book"}, 5};
}
Wire Accounts::on(Device& device, const wire::Logout&) {
    // Signing out a device that was not signed in changes nothing and succeeds too.
    signed_in_.erase(device.number);
    return wire::LoggedOut{};
}
Wire Accounts::on(Device& device, const wire::ProfileGet&) {
    if (const auto* account = account_of(device)) return account->profile;
    return wire::Failure{"сначала войдите"};
}
Wire Accounts::on(Device& device, const wire::ProfilePut& profile) {
    auto* account = account_of(device);
    if (!account) return wire::Failure{"сначала войдите"};
    // Stored with the account, so other devices signed in with the same login see the change.
    account->profile = {profile.display_name, profile.avatar};
    return account->profile;
}

Wire Accounts::on(Device& device, const wire::AddressList&) {
    wire::AddressBook book;
    // A device without a book gets an empty one here, created by the index, and not a failure.
    for (const auto& [number, row] : books_[device.number].rows) book.rows.push_back({number, row.label});
    return book;
}
Wire Accounts::on(Device& device, const wire::AddressList2&) {
    wire::AddressBook2 book;
    for (const auto& [number, row] : books_[device.number].rows) book.rows.push_back({number, row.label, row.note});
    return book;
}
Wire Accounts::on(Device& device, const wire::AddressList3&) {
    wire::AddressBook3 book;
    for (const auto& [number, row] : books_[device.number].rows)
        book.rows.push_back({number, row.label, row.note, row.added_at_unix_secs});
    return book;
}
Wire Accounts::on(Device& device, const wire::AddressList4&) {
    wire::AddressBook4 book;
    for (const auto& [number, row] : books_[device.number].rows) book.rows.push_back(row);
    for (const auto& [id, name] : books_[device.number].groups) book.groups.push_back({id, name});
    return book;
}
Wire Accounts::on(Device& device, const wire::PresenceList&) {
    wire::Presence presence;
    for (const auto& [number, row] : books_[device.number].rows) {
        const Device* other = devices_.find(number);
        // A device counts as present while it has a queue for pushes, that is, while signed in on
        // a node. A number that no device has counts as absent.
        presence.rows.push_back({number, other && other->pushes});
    }
    return presence;
}

proto::AddressRow4& Accounts::row(const Device& device, const std::string& number) {
    auto& row = books_[device.number].rows[number];
    // An empty `public_id` means that the index has just created the row. Only then are the number
    // and the time of adding filled in, so a later change of the label keeps the original time.
    if (row.public_id.empty()) row = {number, {}, {}, unix_seconds(), {}};
    return row;
}
Wire Accounts::on(Device& device, const wire::AddressPut& entry) {
    // Only the label is touched: a note or group set by a newer request survives a change in the
    // older form.
    row(device, entry.public_id).label = entry.label;
    return on(device, wire::AddressList{});
}
Wire Accounts::on(Device& device, const wire::AddressPut2& entry) {
    auto& changed = row(device, entry.public_id);
    changed.label = entry.label;
    changed.note = entry.note;
    return on(device, wire::AddressList2{});
}
Wire Accounts::on(Device& device, const wire::AddressPut3& entry) {
    auto& changed = row(device, entry.public_id);
    changed.label = entry.label;
    changed.note = entry.note;
    changed.group_id = entry.group_id;
    return on(device, wire::AddressList4{});
}
Wire Accounts::on(Device& device, const wire::AddressRemove& entry) {
    // Removing a number that isn't in the book is no failure; the answer is the unchanged book.
    books_[device.number].rows.erase(entry.public_id);
    return on(device, wire::AddressList4{});
}
Wire Accounts::on(Device& device, const wire::GroupPut& group) {
    books_[device.number].groups[group.group_id] = group.name;
    return on(device, wire::AddressList4{});
}
Wire Accounts::on(Device& device, const wire::GroupRemove& group) {
    books_[device.number].groups.erase(group.group_id);
    // The rows of the group stay in the book without a group. Otherwise they would point to an id
    // that the answer no longer lists.
    for (auto& [number, row] : books_[device.number].rows)
        if (row.group_id == group.group_id) row.group_id.clear();
    return on(device, wire::AddressList4{});
}

}  // namespace qz::servers
