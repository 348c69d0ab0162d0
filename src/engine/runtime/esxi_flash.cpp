// The library's one entry.
#include <cstdio>
#include <exception>

#include "engine/installer/installer_exit.hpp"
#include "engine/runtime/component_main.hpp"

extern "C" __attribute__((visibility("default"))) int esxi_flash(int count, char** words) {
  try {
    return ComponentMain().run(count, words);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
  } catch (...) {
    std::fprintf(stderr, "The run ended without any explanation.\n");
  }
  return KestroComponent::InstallerExitException::generic_code;
}
