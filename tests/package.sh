#!/usr/bin/env bash
# Checks that an installed package runs on a host that has nothing but the C library: it finds no device there, says so
# and keeps its logs. Use: package.sh BUILD_FOLDER
set -eu
cd "$(dirname "$0")/.."
enter=(chroot)
[ "$(id -u)" = 0 ] || enter=(unshare --map-root-user chroot)
if ! "${enter[@]}" / true; then
  echo "Skipped: the package can't be tried on a bare host, since this machine lets us make none."
  exit
fi

. tests/support/bare_host.sh "$1"
cp sample/controller/* "$host/package"

status=0
"${enter[@]}" "$host" /package/CP.zvexe --silent > "$host/output" 2>&1 || status=$?
if [ $status != 3 ] || ! grep -q "No device was found" "$host/var/zrk/Component.log"; then
  echo "The package doesn't run on a bare host. It ended with $status and this:"
  cat "$host/output"
  exit 1
fi
