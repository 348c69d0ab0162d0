// The DDFF package as the storage library makes it, and shows it in its log:
//
//   const auto program = download_program(image, 7, 32768);
//   const auto package = make_package({.model = "VENDOR  MODEL", .firmware = "FW01"}, "0101", program, image);
#pragma once

#include <string>

#include "base/ddff.hpp"
#include "host/host.hpp"

namespace Operations {

using DriveProgram = std::vector<DDFF::Instruction>;

/// Sends a drive the image by WRITE BUFFER: at once in the modes 5 and 10, in pieces in all others. Empty when there is
/// nothing to send, or more than a controller takes.
DriveProgram download_program(host::ConstBytes image, std::uint8_t mode, std::uint32_t piece_size,
                              bool immediate = false);

/// `engine` is the oldest version of the controller's installer that can do it. Without a name of its own the package
/// has the library's, and without a version it brings the one that the drive runs. Empty when it would be longer than a
/// controller takes.
std::vector<std::uint8_t> make_package(DDFF::Texts texts, std::string_view engine, const DriveProgram& program,
                                       host::ConstBytes image, bool immediate = false);

/// The records of a package, or of what a controller tells of one.
std::string package_text(host::ConstBytes bytes);

}  // namespace Operations
