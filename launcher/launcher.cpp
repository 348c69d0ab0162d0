// A package's program: hands the engine that lies beside it the command line and the folder that both lie in, so a
// package runs from wherever it is called. It needs nothing but the C library, since a host has nothing else.
#include <dlfcn.h>
#include <sys/auxv.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

/// Where the program itself lies, whatever links led to it; null when that can't be told. A mere name says nothing: it
/// was found by PATH, and what is called so in the current folder may be anybody's.
static char* own_folder(const char* called_as) {
  const char* const paths[] = {reinterpret_cast<const char*>(getauxval(AT_EXECFN)), "/proc/self/exe", called_as};
  for (const char* const path : paths) {
    char* const folder = path && std::strchr(path, '/') ? realpath(path, nullptr) : nullptr;
    if (!folder) continue;
    char* const name = std::strrchr(folder, '/');
    name[name == folder ? 1 : 0] = '\0';
    return folder;
  }
  return nullptr;
}

int main(int count, char** words) {
  constexpr int failure = 6;
  const char* const folder = count > 0 ? own_folder(words[0]) : nullptr;
  if (!folder) {
    std::fprintf(stderr, "This program can't tell where it lies. Call it by its path.\n");
    return failure;
  }
  char *engine, *source;
  if (asprintf(&engine, "%s/esxi_flash.so", folder) < 0 || asprintf(&source, "--source=%s", folder) < 0) return failure;

  void* const library = dlopen(engine, RTLD_NOW);
  auto* const entry = library ? reinterpret_cast<int (*)(int, char**)>(dlsym(library, "esxi_flash")) : nullptr;
  if (!entry) {
    std::fprintf(stderr, "The engine can't be loaded: %s\n", dlerror());
    return failure;
  }
  auto** const arguments = static_cast<char**>(std::calloc(count + 2, sizeof *words));
  if (!arguments) return failure;
  arguments[0] = words[0];
  arguments[1] = source;
  std::copy(words + 1, words + count, arguments + 2);
  return entry(count + 1, arguments);
}
