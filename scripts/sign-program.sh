#!/usr/bin/env bash
# Makes of a program what PCs install: without debug information, with the release key's signature at its end.
#   sign-program.sh PROGRAM SIGNED TRUST-FOLDER
# Where the key is elsewhere, QZ_SIGN_WITH names a command that gets the file's path and prints its signature.
set -euo pipefail
program=$1 signed=$2 key=$3/release.ed25519.key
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
cat "$signed.signature" >>"$signed.new"
mv "$signed.new" "$signed"
rm "$signed.signature"
