#!/usr/bin/env bash
# Prints the Ed25519 signature of a file.   sign.sh KEY FILE
# KEY is a *.ed25519.key of the trust files.
set -euo pipefail
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
# The seed as a private key in the form that OpenSSL reads.
{ printf '\x30\x2e\x02\x01\x00\x30\x05\x06\x03\x2b\x65\x70\x04\x22\x04\x20'; cat "$1"; } >"$work/key"
openssl pkeyutl -sign -rawin -keyform DER -inkey "$work/key" -in "$2"
