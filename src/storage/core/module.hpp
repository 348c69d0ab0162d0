// What the library's core tells about itself, and its switches.
#pragma once

#include <string_view>

namespace Interface::VantleMod {

inline constexpr std::string_view Version = "6.10.8.0";
inline constexpr std::string_view BuildDate = "2022-04-26";
inline constexpr std::string_view SCMRevision = "00000000";  ///< of the sources; the build doesn't say which

/// Only the first call counts. With the debug file each re-enumeration leaves the whole tree, as DumpXML writes it, in
/// the current folder. With profiling each command and each operation tells how much processor time it took.
void InitializeModule(bool enableDebugXMLFile, bool enableProfiling);
bool debugXMLFileEnabled();
bool profilingEnabled();

}  // namespace Interface::VantleMod
