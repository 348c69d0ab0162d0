// How a simulated machine describes itself, as its firmware would (SMBIOS).
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "simulator/device.hpp"

namespace simulator {

/// A part of the table. The header comes by itself: the fields are those behind it.
std::string smbios_structure(std::uint8_t type, const Bytes& fields, std::initializer_list<std::string_view> texts);

/// The parts that say what machine it is, and that adapters sit in so many of its slots.
std::string smbios_table(unsigned slots);

/// The table as ESXi shows it: in a block with its entry point.
std::string smbios_block(std::string table);

}  // namespace simulator
