// The library's one entry.
#include <cstdio>
#include <exception>
#include <iostream>

#include "engine/installer/component_main.hpp"
#include "engine/runtime/log_streams.hpp"
#include "engine/runtime/outcome.hpp"

/// Takes the place of the runtime library's function in the two libraries (CMakeLists.txt), so that their globals are
/// never destroyed: a flash that was given up may still use them while the process ends.
extern "C" int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }

extern "C" __attribute__((visibility("default"))) int esxi_flash(int count, char** words) {
  try {
    return ComponentMain().run(count, words);
  } catch (const std::exception& error) {
    OutputLogStream(std::cerr).printf("%s\n", error.what());
  } catch (...) {
    std::fprintf(stderr, "The run ended without any explanation.\n");
  }
  return KestroComponent::outcomes::exit_tool_error.number;
}
