#!/usr/bin/env bash
# Makes the package, installs it with apt over a copy of this system that goes with the test, starts what it brought, and
# purges it.   package.sh BUILD-FOLDER
set -euo pipefail
if [[ ${2:-} != inside ]]; then
    # Where nobody may mount there is nothing to see.
    unshare --mount true 2>/dev/null || exit 77
    exec unshare --mount --pid --net --fork --kill-child "$0" "$1" inside
fi

work=$(mktemp -d)
mount -t tmpfs tmpfs "$work" || exit 77
mkdir "$work"/{changes,scratch,root}
mount -t overlay -o "lowerdir=/,upperdir=$work/changes,workdir=$work/scratch" overlay "$work/root" || exit 77
"$(dirname "$0")/../scripts/make-package.sh" "$1/bin/q-zandrel-client" "$1/carried" "$work/root/root"
mount -t proc proc "$work/root/proc"
mount --rbind /dev "$work/root/dev"
mount -t tmpfs tmpfs "$work/root/run" # as in an image: no systemd runs
cd "$work/root"
in_there() { chroot . env DEBIAN_FRONTEND=noninteractive "$@"; }
fails() { echo "$*" >&2; exit 1; }
# A developer may have installed the product.
rm -rf opt/Q-Zandrel var/lib/Q-Zandrel var/lib/q-zandrel-records

in_there sh -c 'apt-get -qqy install /root/q-zandrel_*.deb'
[[ -L etc/systemd/system/multi-user.target.wants/q-zandrel-setup.service ]] || fails "The PC would not install it at its start"
[[ ! -e opt/Q-Zandrel ]] || fails "Installed within an image, all its PCs would share a key"
client=usr/lib/q-zandrel/q-zandrel-client
[[ $(in_there /$client --version) == $("$1/bin/q-zandrel-client" --version) ]] || fails "The client doesn't start"

in_there /$client --install-service
opt/Q-Zandrel/q-service --version
echo present >var/lib/Q-Zandrel/incoming/received.txt
in_there apt-get -qqy remove q-zandrel
[[ ! -e opt/Q-Zandrel ]] || fails "Left behind: $(find opt/Q-Zandrel)"
in_there apt-get -qqy purge q-zandrel
left=$(find opt/Q-Zandrel usr/lib/q-zandrel var/lib/q-zandrel-records var/lib/Q-Zandrel -type f 2>/dev/null || true)
[[ $left == var/lib/Q-Zandrel/incoming/received.txt ]] || fails "Left behind, or lost: $left"
