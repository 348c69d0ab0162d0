// Loads an engine library and hands it the command line: launcher LIBRARY [WORD...]. The engine sees the launcher's own
// path as the program's, so a package names its copy of the launcher as the package is called.
#include <dlfcn.h>

#include <cstdio>
#include <vector>

int main(int count, char** words) {
  if (count < 2) {
    std::fprintf(stderr, "Use: %s LIBRARY [WORD...], with the words that are meant for the package.\n", words[0]);
    return 6;
  }
  void* const library = dlopen(words[1], RTLD_NOW);
  auto* const entry = library ? reinterpret_cast<int (*)(int, char**)>(dlsym(library, "esxi_flash")) : nullptr;
  if (!entry) {
    std::fprintf(stderr, "The engine can't be loaded: %s\n", dlerror());
    return 6;
  }
  std::vector<char*> arguments(words, words + count);
  arguments.erase(arguments.begin() + 1);
  arguments.push_back(nullptr);
  return entry(count - 1, arguments.data());
}
