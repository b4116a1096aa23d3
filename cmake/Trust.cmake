# build/trust: the certificates and keys that this build trusts, copied from QZ_TRUST_DIR or made anew for development.
set(QZ_TRUST_DIR "" CACHE PATH "Trust files to build with; empty: a development set")
set(trust ${CMAKE_BINARY_DIR}/trust)
if(QZ_TRUST_DIR)
  # Whole: a release key that is left of other ones would sign what no PC takes.
  file(COPY ${QZ_TRUST_DIR}/ DESTINATION ${trust}.new)
  file(REMOVE_RECURSE ${trust})
  file(RENAME ${trust}.new ${trust})
elseif(NOT EXISTS ${trust}/release.ed25519.pub)
  execute_process(COMMAND ${CMAKE_SOURCE_DIR}/scripts/make-trust.sh ${trust} COMMAND_ERROR_IS_FATAL ANY)
endif()

# What programs carry of them, as "trust/built_in.h".
function(qz_trust_bytes variable file)
  set(bytes)
  if(EXISTS ${trust}/${file} OR NOT "${ARGN}" STREQUAL OPTIONAL)
    file(READ ${trust}/${file} bytes HEX)
  endif()
  string(REGEX REPLACE "(..)" "0x\\1," bytes "${bytes}")
  set(${variable} ${bytes} PARENT_SCOPE)
endfunction()
qz_trust_bytes(control_certificate control.cert.der)
qz_trust_bytes(relay_certificate relay.cert.der)
qz_trust_bytes(server_signing_key server.ed25519.pub)
qz_trust_bytes(release_signing_key release.ed25519.pub)
qz_trust_bytes(update_directory update-directory.bin OPTIONAL)
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/trust/built_in.h CONTENT
"#pragma once
#include <array>
#include <cstdint>
#include <initializer_list>

namespace qz::trust {
inline constexpr auto control_certificate = std::to_array<std::uint8_t>({@control_certificate@});  // DER
inline constexpr auto relay_certificate = std::to_array<std::uint8_t>({@relay_certificate@});      // DER
inline constexpr std::array<std::uint8_t, 32> server_signing_key{@server_signing_key@};
inline constexpr std::array<std::uint8_t, 32> release_signing_key{@release_signing_key@};
// Signed list of update servers for a first start without the control server; may be empty.
inline constexpr std::initializer_list<std::uint8_t> update_directory{@update_directory@};
}  // namespace qz::trust
" @ONLY)
