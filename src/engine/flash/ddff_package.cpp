#include "engine/flash/ddff_package.hpp"

#include <algorithm>
#include <string_view>

#include "base/text.hpp"
#include "engine/flash/ddff_instructions.hpp"
#include "engine/hal/command/scsi_commands.hpp"
#include "engine/hal/system_interface.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/version.hpp"

namespace KestroComponent {
namespace {

using hal::FlashDevice::Disk;
using Program = std::vector<DDFF::Instruction>;

constexpr int activate = 0x0F;

bool activates_by_itself(int mode) { return mode == 0x05 || mode == 0x07; }
bool needs_activation(int mode) { return mode == 0x0D || mode == 0x0E; }

std::string non_empty(const Disk& disk, std::string_view symbol) {
  std::string value = disk.getAttr(symbol);
  if (value.empty()) throw DDFFPackage::EmptyStringException() << "Empty value for attribute: " << symbol;
  return value;
}

int number(const Disk& disk, std::string_view symbol) { return leading_number<int>(disk.getAttr(symbol)); }

/// Also for drives of which no more than that is known.
bool is_sata(const Disk& disk) { return disk.getAttr(names::ATTR_NAME_INTERFACE).find("SATA") != std::string::npos; }

payload::DDFF_STATUS status_record(const Disk& disk) {
  payload::DDFF_STATUS status = DDFF::new_status();
  constexpr std::size_t width = sizeof status.sOldRomVersion;
  std::string version = non_empty(disk, names::ATTR_NAME_FIRMWARE_REVISION);
  if (is_sata(disk)) version = last_four(version);
  if (version.size() > width)
    throw DDFFPackage::InvalidStringLengthException() << "Expected valid string length for OldRomVersion (" << version
                                                      << "): (" << version.size() << "/" << width << ")";
  fill_field(status.sOldRomVersion, version, '\0');
  return status;
}

/// As the drive tells it itself, if it does.
std::string serial_number(const Disk& disk) {
  constexpr int page = 0x80;
  constexpr std::size_t header = 4, longest = 64;
  const auto answer = disk.commands().SCSI_GetVPDPage(disk.getID(), page, header + longest);
  if (answer && answer->size() > header && answer->at(1) == page && record_at<be16>(*answer, 2) < longest) {
    const std::string text(answer->begin() + header, answer->begin() + std::min(answer->size(), header + longest));
    if (text[0] != '\0') return text.c_str();
  }
  const std::string attribute = non_empty(disk, names::ATTR_NAME_SERIAL_NUMBER);
  constexpr std::size_t width = 16;
  return std::string(width - std::min(width, attribute.size()), ' ') + attribute;
}

std::uint32_t flash_options(const std::string& active, const DDFFPackage::Order& order) {
  if (order.version.empty())
    throw DDFFPackage::EmptyStringException()
        << "Expected non-empty strings for OldRomVersion:(" << active << ")and ComponentVersion:()";
  const QNDriveVersion before(active), after(order.version);
  std::uint32_t flags = order.immediate ? DDFF::REQUEST::DDFF_FLAG_IMMED : 0;
  if (before == after) flags |= DDFF::REQUEST::DDFF_FLAG_REFLASH;
  if (before > after) flags |= DDFF::REQUEST::DDFF_FLAG_DOWNGRADE;
  return flags;
}

payload::DDFF_REQUEST request_record(const Disk& disk, const DDFFPackage::Order& order) {
  const std::string firmware = non_empty(disk, names::ATTR_NAME_FIRMWARE_REVISION);
  const std::string model = non_empty(disk, names::ATTR_NAME_DRIVE_MODEL);
  constexpr std::size_t vendor = sizeof payload::DDFF_REQUEST::sDeviceVendorId;
  if (model.size() <= vendor)
    throw DDFFPackage::InvalidStringLengthException()
        << "Invalid size of attribute model from disk: There needs to be more than " << vendor
        << " characters for vendor and product ID";
  if (order.component.empty()) throw DDFFPackage::EmptyStringException();

  const std::string serial = serial_number(disk);
  payload::DDFF_REQUEST request = DDFF::request({.component = order.component,
                                                 .version = order.version,
                                                 .model = model,
                                                 .firmware = firmware,
                                                 .serial_number = serial});
  request.dwFlags = flash_options(firmware, order);
  if (disk.isDiskType(Disk::ProtocolSATA)) fill_field(request.sMinimumEngineVersion, "0102");
  if (disk.isDiskType(Disk::ProtocolSAS)) fill_field(request.sMinimumEngineVersion, "0101");
  return request;
}

/// What a drive does with new firmware decides what has to follow it.
struct Activation {
  bool needs_time = false;  ///< before the reset
  bool needs_reset = false;
  bool pauses_io = false;      ///< the controller keeps everybody else from the drive meanwhile
  bool pauses_at_end = false;  ///< already for the image's last piece

  Activation(const Disk& disk, bool immediate) {
    enum { untold, at_once, after_reset };
    const bool sata = is_sata(disk), spc4 = !sata && non_empty(disk, names::PhysicalDriveAttrSPCRev) == "6";
    const int activation = sata ? int{at_once} : number(disk, names::PhysicalDriveAttrActivateUcode);
    needs_reset = spc4 && activation != at_once;
    needs_time = needs_reset && activation != after_reset;
    pauses_io = immediate && SystemInterface::isOnline() && (sata || number(disk, names::PhysicalDriveAttrTFWDL) == 0);
    pauses_at_end = pauses_io && !(spc4 && activation == after_reset);
  }
};

DDFF::Instruction write_buffer(const hal::CDB& command, bool pause_io) {
  const auto [offset, size] = command.segment();
  payload::DDFF_SCSI_INST instruction = DDFF::with_data(scsi_instruction(command.get()), offset, size);
  instruction.wFlags = pause_io ? DDFF::INSTRUCTION::DDFF_PAUSE_IO : 0;
  return instruction;
}

bool is_write_buffer(const DDFF::Instruction& instruction) {
  const auto scsi = std::bit_cast<payload::DDFF_SCSI_INST>(instruction.bytes());
  return scsi.bTag == 'S' && scsi.bCDB[0] == 0x3B;
}

DDFF::Instruction attempt(const hal::CDB& command, std::uint16_t repetitions) {
  return DDFF::attempt(scsi_instruction(command.get()), repetitions);
}

Program program_for(const Activation& activation, int mode, std::size_t image_size, std::size_t segment_size) {
  Program program = {attempt(hal::RequestSense(0, false), 0)};
  const std::vector<hal::CDB> pieces = hal::WriteBuffer(mode, image_size, 0, segment_size);
  for (const hal::CDB& piece : pieces)
    program.push_back(
        write_buffer(piece, activates_by_itself(mode) && activation.pauses_at_end && &piece == &pieces.back()));
  if (activates_by_itself(mode)) {
    if (activation.needs_time) program.push_back(DDFF::sleep_instruction(10000));
    if (activation.needs_reset) program.push_back(DDFF::bus_device_reset_instruction());
  } else if (needs_activation(mode)) {
    program.push_back(write_buffer(hal::WriteBuffer(activate, 0, 0).front(), activation.pauses_io));
  }
  program.push_back(DDFF::sleep_instruction(2000));
  program.push_back(attempt(hal::StartStopUnit(false, true), 120));
  program.push_back(attempt(hal::TestUnitReady(), 120));
  return program;
}

/// When the program is too long for the controller, the image goes out in one piece, for which a SATA drive may need
/// another mode.
Program program_within_limit(const Disk& disk, const DDFFPackage::Order& order, int& mode) {
  const Activation activation(disk, order.immediate);
  Program program = program_for(activation, mode, order.image.size(), hal::DEFAULT_MAX_SEGMENT_SIZE);
  const std::size_t room = (order.tableLimit - DDFF::fixed_size) / sizeof(DDFF::Instruction::Bytes);
  if (mode == 0x05 || program.size() <= room) return program;

  constexpr std::size_t page = 4096, most_for_sata = 65536;
  const auto others = program.size() - std::ranges::count_if(program, is_write_buffer) + needs_activation(mode);
  const std::size_t piece = order.image.size() / (room - others);
  if ((piece + page - 1) / page * page >= most_for_sata && is_sata(disk)) mode = 0x05;
  return program_for(activation, mode, order.image.size(), order.image.size());
}

}  // namespace

DDFFPackage::DDFFPackage(const Disk& disk, const Order& order) : mode_(order.mode) {
  const payload::DDFF_STATUS status = status_record(disk);
  const payload::DDFF_REQUEST request = request_record(disk, order);
  package_ = DDFF::package(status, request, program_within_limit(disk, order, mode_), order.image);
  if (package_.size() > DDFF::most_bytes)
    throw DDFFOverflowException() << "A controller takes packages of up to " << DDFF::most_bytes << " bytes, not of "
                                  << package_.size();
}

}  // namespace KestroComponent
