// The number by which a PC is dialled: nine digits, shown in groups of three. The control server gives it to
// the PC's key (state/device_key.h): it stays for as long as that key does.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace qz::proto {

std::string digits_of(std::string_view text);               // whatever else it holds
std::optional<std::string> digits9(std::string_view text);  // the same, when they are a PC's number
std::string grouped_number(std::string_view digits);        // "123 456 789"
std::string masked_number(std::string_view number);         // "***789", for logs

}  // namespace qz::proto
