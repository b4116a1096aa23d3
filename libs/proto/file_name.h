// The rule that every file name from a peer or to one passes through.
#pragma once
#include <string>
#include <string_view>

namespace qz::proto {

// The last component of `name` without characters that a file system may refuse or misread, at most 60 characters;
// "файл" when nothing is left.
std::string file_name(std::string_view name);

}  // namespace qz::proto
