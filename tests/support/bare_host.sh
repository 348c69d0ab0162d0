# Makes a host that has nothing but the C library and, in /package, the package of a build folder. Sets `host` to its
# folder, which is gone at the end. Use: . tests/support/bare_host.sh BUILD_FOLDER
host=$(mktemp -d)
trap 'rm -r "$host"' EXIT
cmake --install "$1" --prefix "$host/package" > "$host/installed"
mkdir "$host/lib"
ln -s lib "$host/lib64"
for file in ld-linux-x86-64.so.2 libc.so.6 libpthread.so.0 libdl.so.2; do
  cp "$(g++ -print-file-name=$file)" "$host/lib"
done
