#!/usr/bin/env bash
# Installs what the project builds with and builds it.   set-up.sh [preset] [target...]
set -euo pipefail
cd "$(dirname "$0")/.."

installed() { [[ $(dpkg-query -W -f='${db:Status-Status}' "$1" 2>/dev/null) == installed ]]; }

lists=(scripts/packages.txt)
# Without a target it builds the tests too.
[[ ${2:-} && $* != *_tests* ]] || lists+=(scripts/test-packages.txt)
missing=()
for package in $(cat "${lists[@]}"); do
    # Where PipeWire plays the sound, this one would remove it, and the desktop with it. The tests of sound are skipped.
    [[ $package == pulseaudio ]] && installed pipewire-audio && continue
    installed "$package" || missing+=("$package")
done
if ((${#missing[@]})); then
    command -v apt-get >/dev/null || { echo "This system has no apt-get. Debian 12 is what the project needs." >&2; exit 1; }
    echo "Installing: ${missing[*]}"
    # Debian's own updates may be at work, as in the first minutes after a start. "update" fails then and has to be repeated.
    install="for try in \$(seq 60); do
            said=\$(LC_ALL=C apt-get -qq update 2>&1); echo \"\$said\"
            case \$said in *'Could not get lock'*) echo 'Waiting for another installation to end'; sleep 5 ;; *) break ;; esac
        done
        DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=300 install -qy --no-remove --no-install-recommends ${missing[*]}"
    if ((!EUID)); then
        sh -c "$install"
    elif sudo true; then
        sudo sh -c "$install"
    else
        echo "So it takes the password of root."
        su - -c "$install"
    fi
fi

preset=${1:-default}
echo "Building (${preset})"
cmake --preset "$preset" >/dev/null
build=build; [[ $preset == default ]] || build=build-$preset
cmake --build "$build" ${2:+--target "${@:2}"}
