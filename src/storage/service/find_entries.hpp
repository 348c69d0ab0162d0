// Entries under /proc, /sys and /dev whose names are known only in part.
#pragma once

#include <string>
#include <vector>

namespace Core::SysMod {

/// The paths of those in a folder whose names match a pattern as a shell has it, "host*" for example. When `recursive`,
/// the folders below are searched, too, except for those that match themselves, and for links.
std::vector<std::string> FindChildren(const std::string& folder, const std::string& pattern, bool recursive);

}  // namespace Core::SysMod
