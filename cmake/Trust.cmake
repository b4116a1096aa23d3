# build/trust: the certificates and keys that this build trusts, copied from QZ_TRUST_DIR or made anew for development.
set(QZ_TRUST_DIR "" CACHE PATH "Trust files to build with; empty: a development set")
set(trust ${CMAKE_BINARY_DIR}/trust)
if(QZ_TRUST_DIR)
  file(COPY ${QZ_TRUST_DIR}/ DESTINATION ${trust})
elseif(NOT EXISTS ${trust}/release.ed25519.pub)
  execute_process(COMMAND ${CMAKE_SOURCE_DIR}/scripts/make-trust.sh ${trust} COMMAND_ERROR_IS_FATAL ANY)
endif()
