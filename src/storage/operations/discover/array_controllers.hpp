// Finds the RAID controllers of the machine.
#pragma once

#include <string>
#include <vector>

#include "storage/schema/mod_root.hpp"

namespace Operations {

/// Takes in the controllers behind the handles, by the texts that tell their places: "S:10" comes before "S:2".
void receive_controllers(Schema::ModRoot& root, std::vector<std::string> handles);

}  // namespace Operations
