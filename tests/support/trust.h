// The build's development certificates and keys, which lie beside the programs.
#pragma once
#include <fstream>
#include <iterator>

#include "base/bytes.h"
#include "platform/places.h"

namespace qz::test {

// "control.cert.der", "server.ed25519.key", ... ; see scripts/make-trust.sh.
inline platform::Path trust_path(std::string_view name) {
    return platform::own_image().parent_path().parent_path() / "trust" / name;
}
inline Bytes trust_file(std::string_view name) {
    std::ifstream in(trust_path(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

}  // namespace qz::test
