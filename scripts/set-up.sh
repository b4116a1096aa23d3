#!/usr/bin/env bash
# Installs what the project builds with and builds it.   set-up.sh [preset] [target...]
set -euo pipefail
cd "$(dirname "$0")/.."

read -r -a packages <<<"$(tr '\n' ' ' <scripts/packages.txt)"
missing=()
for package in "${packages[@]}"; do
    [[ $(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null) == installed ]] || missing+=("$package")
done
if ((${#missing[@]})); then
    command -v apt-get >/dev/null || { echo "This system has no apt-get. Debian 12 is what the project needs." >&2; exit 1; }
    as_root=()
    if ((EUID)); then
        as_root=(sudo)
        command -v sudo >/dev/null || {
            echo "Some packages are missing, and there is no sudo to install them with. As root:" >&2
            echo "    apt-get install --no-install-recommends ${missing[*]}" >&2
            exit 1
        }
    fi
    echo "Installing: ${missing[*]}"
    "${as_root[@]}" apt-get update -q
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -qy --no-install-recommends "${missing[@]}"
fi

preset=${1:-default}
echo "Building (${preset})"
cmake --preset "$preset" >/dev/null
build=build; [[ $preset == default ]] || build=build-$preset
cmake --build "$build" ${2:+--target "${@:2}"}
