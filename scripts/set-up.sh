#!/usr/bin/env bash
# Installs what the project builds with and builds it.   set-up.sh [preset] [target...]
set -euo pipefail
cd "$(dirname "$0")/.."

lists=(scripts/packages.txt)
# Without a target it builds the tests too.
[[ ${2:-} && $* != *_tests* ]] || lists+=(scripts/test-packages.txt)
scripts/install.sh "${lists[@]}"

preset=${1:-default}
echo "Building (${preset})"
cmake --preset "$preset" >/dev/null
build=build; [[ $preset == default ]] || build=build-$preset
cmake --build "$build" ${2:+--target "${@:2}"}
