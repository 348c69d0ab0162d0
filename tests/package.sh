#!/usr/bin/env bash
# Checks that an installed package starts on the hosts that it is made for: it asks for nothing that their C library
# lacks, and it runs on a host that has nothing but this system's C library, or an old one. There it runs as root in a
# folder where others left programs of their own. Use: package.sh BUILD_FOLDER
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
mkdir "$host"/{tmp,dev}
touch "$host/dev/null"
ln -s package/CP.zvexe "$host/update"

# The folder in which all is called has an engine and a tool of somebody else.
g++ -shared -nostdlib -x c++ - -o "$host/esxi_flash.so" <<< 'extern "C" int esxi_flash(int, char**) { return 99; }'
g++ -static -x c++ - -o "$host/mnv_cli" <<< '#include <fcntl.h>
int main() { return creat("/tool_ran", 0600) < 0; }'
export PATH=$PATH:/package  # which only the host has

complain() {
  echo "On a bare host with $c_library, $1:"
  cat "$host/output"
  exit 1
}
run() {  # run PROGRAM STATUS TEXT [WORD...]: the status that it has to end with, and what its log has to tell
  local program=$1 wanted=$2 text=$3 status=0
  shift 3
  rm -rf "$host/var" "$host/tool_ran"
  echo "controller firmware=5.00" > "$host/devices"
  umask 0  # as daemons have it
  SIMULATED_HOST=/devices "${enter[@]}" "$host" "$program" --silent "$@" > "$host/output" 2>&1 || status=$?
  umask 022
  [ $status = "$wanted" ] && grep -q "$text" "$host/var/zrk/Component.log" ||
    complain "$program${*:+ $*} ended with $status instead of $wanted, or didn't log \"$text\""
  [ -z "$(find "$host/var" -perm /022)" ] || complain "anybody may change the logs of $program"
}
run_all() {
  chmod 755 "$host"
  run /package/CP.zvexe 3 "No device was found"
  [ -e "$host/tool_ran" ] || complain "the tool in the current folder wasn't run"
  run /package/CP.zvexe 6 "Could not find" --source /tmp  # by an exception: no description is there
  run /simulated/CP.zvexe 1 "Reboot needed"               # flashed by a thread
  run CP.zvexe 3 ": CP.zvexe --source=/package "          # found by PATH
  run /update 3 ": /update --source=/package "            # a link
  chmod 777 "$host"
  run CP.zvexe 3 "/mnv_cli wasn't run"
  [ ! -e "$host/tool_ran" ] || complain "a tool was run that anybody may have left"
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
echo "All is well: the package runs with this system's C library, and with that of Debian 11."
