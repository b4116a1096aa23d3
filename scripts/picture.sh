#!/usr/bin/env bash
# Takes the picture in README.md anew: the window as it comes up on a PC. Needs ffmpeg and xvfb.
set -euo pipefail
cd "$(dirname "$0")/.."
scripts/set-up.sh default q-service q-zandrel-client qz-window qz-servers

state=$(mktemp -d)
trap 'kill $(jobs -p) 2>/dev/null; wait; rm -r "$state"' EXIT
Xvfb -displayfd 3 -screen 0 480x724x24 -nolisten tcp 3>"$state/display" 2>/dev/null &
coproc build/bin/qz-servers 47220 # it ends with its input
until [[ -s $state/display ]]; do sleep 0.1; done
export DISPLAY=:$(<"$state/display")
printf en >"$state/language.txt"
sha256sum apps/desktop/screens/texts/agreement.md | head -c 16 >"$state/license.accepted"
printf done >"$state/wizard.done"
QZ_CLIENT_DIR=$state QZ_LAN_PORT=47239 ./run &>/dev/null &
timeout 60 bash -c 'until grep -qs "на связи, номер" "$1"; do sleep 0.1; done' - "$state/logs/q-service.log"
sleep 4 # the window shows it
ffmpeg -v error -y -f x11grab -draw_mouse 0 -video_size 480x724 -i "$DISPLAY" -frames:v 1 apps/desktop/window.png
