// What the test servers keep about devices and the people who use them: address books, organisation sign-in, journal.
#pragma once
#include <map>

#include "servers/devices.h"

namespace qz::servers {

class Accounts {
public:
    explicit Accounts(Devices& devices) : devices_(devices) {}

    // Who may sign in. With `needs_code` the answer is that a one-time code is missing.
    struct Account {
        std::string password, organization;
        bool needs_code = false;
        proto::wire::Profile profile;
    };
    std::map<std::string, Account> accounts;

    Wire on(Device& device, const proto::wire::Heartbeat2& beat);
    Wire on(Device& device, const proto::wire::AccessReset& reset);
    Wire on(Device& device, const proto::wire::Product& product);
    Wire on(Device& device, const proto::wire::NodePing& ping);
    Wire on(Device& device, const proto::wire::HostInfoPublish& facts);
    Wire on(Device& device, const proto::wire::HostInfoReq& request);
    Wire on(Device& device, const proto::wire::JournalList& request);

    Wire on(Device& device, const proto::wire::Login& login);
    Wire on(Device& device, const proto::wire::Logout& logout);
    Wire on(Device& device, const proto::wire::ProfileGet& request);
    Wire on(Device& device, const proto::wire::ProfilePut& profile);

    Wire on(Device& device, const proto::wire::AddressList& request);
    Wire on(Device& device, const proto::wire::AddressList2& request);
    Wire on(Device& device, const proto::wire::AddressList3& request);
    Wire on(Device& device, const proto::wire::AddressList4& request);
    Wire on(Device& device, const proto::wire::PresenceList& request);
    // Changes are answered with the whole book, in the form of the request.
    Wire on(Device& device, const proto::wire::AddressPut& entry);
    Wire on(Device& device, const proto::wire::AddressPut2& entry);
    Wire on(Device& device, const proto::wire::AddressPut3& entry);
    Wire on(Device& device, const proto::wire::AddressRemove& entry);
    Wire on(Device& device, const proto::wire::GroupPut& group);
    Wire on(Device& device, const proto::wire::GroupRemove& group);

private:
    struct Book {
        std::map<std::string, proto::AddressRow4> rows;  // by number
        std::map<std::string, std::string> groups;       // names by id
    };
    proto::AddressRow4& row(const Device& device, const std::string& number);
    Account* account_of(const Device& device);

    Devices& devices_;
    std::map<std::string, Book> books_;             // by the owner's number
    std::map<std::string, std::string> signed_in_;  // number to login
    std::vector<std::string> journal_;
};

}  // namespace qz::servers
