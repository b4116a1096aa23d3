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
# In the first minutes after a start Debian's own updates hold apt's locks. "update" doesn't wait for them by itself.
install='
    export DEBIAN_FRONTEND=noninteractive LC_ALL=C.UTF-8
    until said=$(apt-get update -q 2>&1); do
        case $said in
        *"Could not get lock"*) echo "Another program is installing. Waiting for it"; sleep 5 ;;
        *) echo "$said" >&2; exit 1 ;;
        esac
    done
    echo "$said" | grep "^W:" >&2
    apt-get install -qy -o DPkg::Lock::Timeout=300 --no-remove --no-install-recommends '"${missing[*]}"
if ((!EUID)); then
    sh -c "$install"
elif sudo true; then
    sudo sh -c "$install"
else
    echo "So it takes the password of root."
    su - -c "$install"
fi
