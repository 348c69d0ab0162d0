#!/usr/bin/env bash
# Checks that an installed package starts on the hosts that it is made for: it asks for nothing that their C library
# lacks, and it runs on a host that has nothing but this system's C library, or an old one. Use: package.sh BUILD_FOLDER
set -eu
cd "$(dirname "$0")/.."
old=$(realpath "$1")/debian11
. tests/support/bare_host.sh "$1"

for file in "$host"/package/*; do
  younger=$(nm -D "$file" | sed -nE 's/.* (\w+)@+GLIBC_2\.([0-9]+).*/\2 \1/p' | awk '$1 > 17 { print $2 }' | xargs)
  [ -z "$younger" ] && continue
  echo "${file##*/} can't start on ESXi 6.7, whose C library has no such version of these: $younger"
  echo "Do without them, or have src/host/old_c_library.cpp stand in for them."
  exit 1
done

enter=(chroot)
[ "$(id -u)" = 0 ] || enter=(unshare --map-root-user chroot)
if ! "${enter[@]}" / true; then
  echo "Skipped: the package can't be tried on a bare host, since this machine lets us make none."
  exit
fi

# A package for the simulated host has more to do than one that finds no device.
cp sample/controller/* "$host/package"
cp -r "$host/package" "$host/simulated"
cp "$1/simulated/esxi_flash.so" "$host/simulated"
mkdir "$host/tmp"

run() {  # run PACKAGE STATUS TEXT [WORD...]: the status that it has to end with, and what its log has to tell
  local package=$1 wanted=$2 text=$3 status=0
  shift 3
  rm -rf "$host/var"
  echo "controller firmware=5.00" > "$host/devices"
  SIMULATED_HOST=/devices "${enter[@]}" "$host" "/$package/CP.zvexe" --silent "$@" > "$host/output" 2>&1 || status=$?
  [ $status = "$wanted" ] && grep -q "$text" "$host/var/zrk/Component.log" && return
  echo "On a bare host with $c_library, /$package/CP.zvexe${*:+ $*} ended with $status instead of $wanted, or didn't log \"$text\":"
  cat "$host/output"
  exit 1
}
run_all() {
  run package 3 "No device was found"
  run package 6 "Could not find" --source /tmp  # by an exception: no description is there
  run simulated 1 "Reboot needed"               # flashed by a thread
}

c_library="this system's C library"
run_all

c_library="the C library of Debian 11"
download() {  # from where this system's packages come from, and without installing it
  local apt=(apt-get -qq -o "Dir::State=$old.new" -o Dir::State::status=/dev/null -o "Dir::Cache=$old.new"
    -o "Dir::Etc::SourceList=$old.new/sources" -o Dir::Etc::SourceParts=/dev/null -o APT::Sandbox::User=root)
  rm -rf "$old.new"
  mkdir -p "$old.new"/{lists,archives}/partial
  apt-get indextargets --format 'deb $(REPO_URI) bullseye main' 'Created-By: Packages' | sort -u > "$old.new/sources"
  "${apt[@]}" update || true  # not every source has that release
  (cd "$old.new" && "${apt[@]}" download libc6 && dpkg-deb -x libc6_*.deb libc6) && mv "$old.new/libc6" "$old" &&
    rm -r "$old.new"
}
if [ ! -e "$old" ] && ! download > "$host/output" 2>&1; then
  echo "Skipped: the package can't be tried with $c_library, which can't be downloaded: $(tail -n 1 "$host/output")"
  exit
fi
for file in "$host"/lib/*; do cp "$old/lib/x86_64-linux-gnu/${file##*/}" "$file"; done
run_all
