#!/usr/bin/env bash
# Checks what keeps the parts of the engine apart: which folder includes which, that only src/host reaches past the
# process, and that the library shows nothing but its entry and keeps its globals.
# Use: layout.sh includes|calls|exports BUILD_FOLDER
set -eu
cd "$(dirname "$0")/.."
build=${2:-build}
wrong=0
complain() { echo "$1"; wrong=1; }

# Each folder, in an order in which it may include those before it, except for the pairs below.
folders=" host base storage/common storage/core storage/system storage/command storage/schema storage/operations"
folders+=" storage/flash storage/service storage engine/runtime engine/hal engine/direct engine/xml engine/flash"
folders+=" engine/megaraid engine/installer engine/service bridge "
kept_apart="engine:storage"  # nor does anybody include a folder called service

find_folder() {  # the longest folder of the list that the path lies in
  found=""
  for folder in $folders; do
    [[ $1 == "$folder"/* && ${#folder} -gt ${#found} ]] && found=$folder
  done
  return 0
}

includes() {
  while IFS=: read -r file _ line; do
    [[ $line =~ [\"\<](.*)[\"\>] ]] && header=${BASH_REMATCH[1]}
    find_folder "${file#src/}" && from=$found
    find_folder "$header" && to=$found
    if [ -z "$from" ] || [ -z "$to" ]; then
      complain "$file includes $header, which has no place in the layout."
      continue
    fi
    before=${folders%%" $from "*}" "
    [[ $from == "$to" || $before == *" $to "* ]] || complain "$file may not include $header."
    [[ "${from%%/*}:${to%%/*}" != "$kept_apart" ]] || complain "$file may not include $header."
    [[ $from == "$to" || $to != */service ]] || complain "$file may not include $header, which no run reaches."
  done < <(grep -rnE '^ *# *include ("|<(host|base|storage|engine|bridge|simulator|tests)\/)' src --include=*.hpp --include=*.cpp)
}

calls() {
  local forbidden='ioctl|mmap|mmap64|munmap|dlopen|dlsym|fork|vfork|exec[lv]p?e?|execve|posix_spawnp?|popen|system'
  forbidden+='|sleep|usleep|nanosleep|clock_nanosleep|mknod|pthread_cond_timedwait|sem_open'
  mapfile -t objects < "$build/engine_objects"
  while read -r call; do
    complain "Only src/host may call this: $call"
  done < <(nm -uA "${objects[@]}" | grep -E " U ($forbidden)(@.*)?$" || true)
}

exports() {
  for library in "$build/esxi_flash.so" "$build/simulated/esxi_flash.so"; do
    found=$(nm -D --defined-only "$library" | awk '{print $NF}' | xargs)
    [ "$found" = esxi_flash ] || complain "$library shows more than its entry, or not that: $found"
    [ -z "$(nm -D "$library" | grep __cxa_atexit)" ] || complain "$library destroys globals that a thread may still use."
  done
}

"$1"
exit $wrong
