// The tree of devices as text, for whoever looks for a fault.
#pragma once

#include <string>

#include "storage/common/debug_logger.hpp"
#include "storage/core/device.hpp"

namespace Core {

/// The device and all below it as elements: attributes, operations with the arguments that they take, refused
/// operations, associations. Texts stand there as they are: a quotation mark in one spoils the XML.
void DumpXML(Device& device, Common::OutputStream& stream);

/// Brings the tree up to date, and tells in words what its servers, RAID controllers and host bus adapters are, what
/// can be done to them and what can't, and the same for all below them.
std::string DumpOperations(Device& root);

}  // namespace Core
