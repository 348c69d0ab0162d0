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

host=$(mktemp -d)
trap 'rm -r "$host"' EXIT
cmake --install "$1" --prefix "$host/package" > "$host/installed"
cp sample/controller/* "$host/package"
mkdir "$host/lib"
ln -s lib "$host/lib64"
for file in ld-linux-x86-64.so.2 libc.so.6; do cp "$(g++ -print-file-name=$file)" "$host/lib"; done

status=0
"${enter[@]}" "$host" /package/CP.zvexe --silent > "$host/output" 2>&1 || status=$?
if [ $status != 3 ] || ! grep -q "No device was found" "$host/var/zrk/Component.log"; then
  echo "The package doesn't run on a bare host. It ended with $status and this:"
  cat "$host/output"
  exit 1
fi
