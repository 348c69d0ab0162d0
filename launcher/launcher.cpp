// A package's program: hands the engine that lies beside it the command line and the folder that both lie in, so a
// package runs from wherever it is called. It needs nothing but the C library, since a host has nothing else.
#include <dlfcn.h>
#include <libgen.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

int main(int count, char** words) {
  constexpr int failure = 6;
  char* const folder = dirname(strdup(words[0]));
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
