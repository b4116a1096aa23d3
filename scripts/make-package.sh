#!/usr/bin/env bash
# Makes the Debian package that installs the client and its service.   make-package.sh CLIENT CARRIED-FOLDER FOLDER
# The libraries are those of the Debian that this runs on.
set -euo pipefail
client=$(realpath "$1") carried=$(realpath "$2") folder=$(realpath "$3")
cd "$(dirname "$0")/../package"
export SOURCE_DATE_EPOCH=${SOURCE_DATE_EPOCH:-$(git log -1 --format=%ct 2>/dev/null || date +%s)}
version=$("$client" --version | sed 's/[ab]/~&/')
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT

program=$work/root/usr/lib/q-zandrel
install -D -m 755 -t "$program" setup remove
llvm-strip-19 -o "$program/q-zandrel-client" "$client"
install -D -m 644 -t "$work/root/lib/systemd/system" q-zandrel-setup.{service,timer}
install -D -m 644 -t "$work/root/usr/share/applications" q-zandrel-client.desktop
install -D -m 644 -t "$work/root/usr/share/metainfo" q-zandrel-client.metainfo.xml
install -D -m 644 -t "$work/root/usr/share/doc/q-zandrel" copyright ../libs/ui/fonts/OFL.txt
install -D -m 755 -t "$work/root/DEBIAN" postinst prerm postrm

mkdir "$work/debian"
echo 'Source: q-zandrel' >"$work/debian/control"
programs=("$program/q-zandrel-client" "$carried"/*)
libraries=$(cd "$work" && dpkg-shlibdeps -O "${programs[@]/#/-e}" 2>said) ||
    { cat "$work/said" >&2; exit 1; }
sed "s/@VERSION@/$version/; s/@SIZE@/$(du -sk --apparent-size "$work/root" | cut -f1)/; s/@LIBRARIES@/${libraries#*=}/" \
    control >"$work/root/DEBIAN/control"
# The installed program writes its menu entry itself: "dpkg -V" has no business with it.
(cd "$work/root" && find usr lib -type f ! -name '*.desktop' -exec md5sum {} + | sort -k 2 >DEBIAN/md5sums)
dpkg-deb --root-owner-group --build "$work/root" "$folder/q-zandrel_${version}_amd64.deb"
