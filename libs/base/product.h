// The programs and services of this product. Earlier versions had other names, and a PC may still hold them.
#pragma once
#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>

namespace qz {

// Client: the program of the person at a PC. Admin: the specialist's. Messages about updates give these numbers.
enum class Role : std::uint8_t { Client = 1, Admin = 2 };

namespace product {

struct Program {
    std::initializer_list<std::string_view> names;  // see platform::program_file_name; today's first
    std::string_view version;
    std::optional<Role> role = {};

    constexpr std::string_view name() const { return *names.begin(); }
};

inline constexpr std::string_view version = "0.72a24";
inline constexpr Program service{{"q-service", "q-zandrel-service", "qzandrel-service", "qzandrel-client-service"},
                                 version};
inline constexpr Program service_manager{{"q-service-manager"}, version};
inline constexpr Program clipboard_keeper{{"q-clipboard-keeper"}, version};
inline constexpr Program client{{"q-zandrel-client", "qzandrel-client"}, version, Role::Client};
inline constexpr Program admin{{"q-zandrel-admin", "qzandrel-admin"}, "0.74a16", Role::Admin};

inline constexpr std::array programs{service, service_manager, clipboard_keeper, client, admin};
constexpr const Program& program_of(Role role) { return role == Role::Admin ? admin : client; }

// How the service is registered with the system; today's name first.
inline constexpr std::array<std::string_view, 3> service_names{"QService", "QZandrelService", "QZandrelClient"};

}  // namespace product
}  // namespace qz
