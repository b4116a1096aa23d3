#!/usr/bin/env bash
# Installs what is missing of the packages in these lists.   install.sh LIST...
set -euo pipefail

installed() { [[ $(dpkg-query -W -f='${db:Status-Status}' "$1" 2>/dev/null) == installed ]]; }

missing=()
for package in $(cat "$@"); do
    # Where PipeWire plays the sound, this one would remove it, and the desktop with it. The tests of sound are skipped.
    [[ $package == pulseaudio ]] && installed pipewire-audio && continue
    installed "$package" || missing+=("$package")
done
((${#missing[@]})) || exit 0
command -v apt-get >/dev/null || { echo "This system has no apt-get. Debian 12 is what the project needs." >&2; exit 1; }
echo "Installing: ${missing[*]}"
install="apt-get update -q && DEBIAN_FRONTEND=noninteractive apt-get install -qy --no-remove --no-install-recommends ${missing[*]}"
if ((!EUID)); then
    sh -c "$install"
elif sudo true; then
    sudo sh -c "$install"
else
    echo "So it takes the password of root."
    su - -c "$install"
fi
