#!/usr/bin/env bash
# Signs a release of the Client or the Admin program for update servers.
#   sign-release.sh PROGRAM VERSION FOLDER [client|admin] [TRUST-FOLDER]
# Writes NAME.release and NAME.manifest into FOLDER. The trust files, by default those of the development build, have
# both keys: release.ed25519.key (or see sign-program.sh), without which no PC runs the program, and server.ed25519.key.
set -euo pipefail
program=$1 version=$2 folder=$3 name=${4:-client} trust=${5:-$(dirname "$0")/../build/trust}
case $name in client) component=1 ;; admin) component=2 ;; *) echo "client or admin, not $name" >&2; exit 2 ;; esac
if [[ ! $version =~ ^(0|[1-9][0-9]{0,3})\.(0|[1-9][0-9]{0,3})([ab][1-9][0-9]{0,3})?$ ]]; then
    echo "$version is no version, such as 0.72, 0.72a24 or 0.72b1" >&2
    exit 1
fi

work=$(mktemp -d)
trap 'rm -r "$work"' EXIT
# Behind the head and the name of its note (cmake/version_note.cpp).
own=$(objcopy -O binary --only-section=.note.q-zandrel "$program" "$work/note" 2>/dev/null &&
    tail -c +25 "$work/note" | tr -d '\0') || true
if [[ $own && $own != "$version" ]]; then
    echo "This program is version $own: PCs that install it are offered $version again. Its version stands in libs/base/product.h." >&2
fi
release=$work/release
"$(dirname "$0")/sign-program.sh" "$program" "$release" "$trust"
size=$(stat -c %s "$release")
if ((size > 128 << 20)); then
    echo "$program has $size bytes; PCs install programs of up to 128 MiB" >&2
    exit 1
fi
bytes() { # of numbers
    local octal
    for number; do
        printf -v octal %03o "$number"
        printf "\\$octal"
    done
}
varint() {
    local rest=$1
    for (( ; rest > 127; rest >>= 7)); do bytes $((rest & 127 | 128)); done
    bytes "$rest"
}
{
    bytes $component ${#version}
    printf %s "$version"
    varint "$size"
    openssl dgst -sha256 -binary "$release"
    varint "$(date +%s)"
} >"$work/body"
{ printf qzandrel-update-v1; cat "$work/body"; } >"$work/message"
"$(dirname "$0")/sign.sh" "$trust/server.ed25519.key" "$work/message" >"$work/signature"

mkdir -p "$folder"
length=$(stat -c %s "$work/body")
{ bytes $((length & 255)) $((length >> 8)); cat "$work/body" "$work/signature"; } >"$work/manifest"
# Servers may be reading: whole files, and the manifest last.
cp "$release" "$folder/$name.release.new"
mv "$folder/$name.release.new" "$folder/$name.release"
cp "$work/manifest" "$folder/$name.manifest.new"
mv "$folder/$name.manifest.new" "$folder/$name.manifest"
