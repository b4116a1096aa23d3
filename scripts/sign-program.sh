#!/usr/bin/env bash
# Makes of a program what PCs install: without debug information, with the release key's signature at its end.
#   sign-program.sh PROGRAM SIGNED TRUST-FOLDER
# Where the key is elsewhere, QZ_SIGN_WITH names a command that gets the file's path and prints its signature.
set -euo pipefail
program=$1 signed=$2 key=$3/release.ed25519.key trusted=$3/release.ed25519.pub
if [[ -z ${QZ_SIGN_WITH:-} && ! -e $key ]]; then
    echo "No release key in $3, and QZ_SIGN_WITH names no command that signs" >&2
    exit 1
fi
if [[ $(head -c 4 "$program" | tail -c 3) == ELF ]]; then
    llvm-strip-19 -o "$signed.new" "$program"
else
    cp "$program" "$signed.new"
fi
if [[ -n ${QZ_SIGN_WITH:-} ]]; then
    "$QZ_SIGN_WITH" "$signed.new"
else
    "$(dirname "$0")/sign.sh" "$key" "$signed.new"
fi >"$signed.signature"
if (($(stat -c %s "$signed.signature") != 64)); then
    echo "That is no signature of $signed.new" >&2
    exit 1
fi
# As a public key in the form that OpenSSL reads.
{ printf '\x30\x2a\x30\x05\x06\x03\x2b\x65\x70\x03\x21\x00'; cat "$trusted"; } >"$signed.key"
if ! openssl pkeyutl -verify -rawin -pubin -keyform DER -inkey "$signed.key" -in "$signed.new" -sigfile "$signed.signature" >/dev/null; then
    echo "$signed.new was signed with another key than that of $trusted: no PC would install it" >&2
    exit 1
fi
cat "$signed.signature" >>"$signed.new"
mv "$signed.new" "$signed"
rm "$signed.signature" "$signed.key"
