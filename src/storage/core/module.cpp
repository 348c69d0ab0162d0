#include "storage/core/module.hpp"

#include <optional>

namespace Interface::VantleMod {

namespace {

std::optional<bool> profiling;

}  // namespace

void InitializeModule(bool enableProfiling) {
  if (!profiling) profiling = enableProfiling;
}

bool profilingEnabled() { return profiling.value_or(false); }

}  // namespace Interface::VantleMod
