#include "engine/hal/command/scsi_commands.hpp"

#include <algorithm>
#include <span>
#include <string>

#include "engine/runtime/extensions.hpp"

namespace hal {
namespace {

constexpr std::size_t any_size = SIZE_MAX, fits_24_bits = 0xFFFFFF;

/// A mode of READ BUFFER or WRITE BUFFER, and what it can take.
struct BufferMode {
  int mode;
  std::size_t most_data;
  std::size_t last_offset;  ///< where the last segment may begin
  int most_specific;        ///< in the field of three bits that each mode has for itself
  bool whole;               ///< all data goes in one command
  const char* limits;       ///< the same in words, with # for the mode
};

constexpr char reading[] = "Size for mode # must fit in 24 bits\nOffset for mode # must fit in 24 bits\n";
constexpr BufferMode read_modes[] = {
    {0x02, fits_24_bits, fits_24_bits, 0, false, reading},
    {0x03, fits_24_bits, fits_24_bits, 0, false, reading},
    {0x0A, fits_24_bits, 0, 0, false, "Offset for mode # must be 0\nSize for mode # must fit in 24 bits\n"},
};

constexpr char downloading[] = "Offset for mode # must fit in 24 bits\nMode specific bits for mode # should be zero";
constexpr BufferMode write_modes[] = {
    {0x05, fits_24_bits, 0, 0, true,
     "Size for mode # must fit in 24 bits\nOffset for mode # must fit in 24 bits\n"
     "Mode specific bits for mode # should be zero"},
    {0x07, any_size, fits_24_bits, 0, false, downloading},
    {0x0A, fits_24_bits, 0, 0, true,
     "Size for mode # must fit in 24 bits\nOffset for mode # must be 0\nMode specific bits for mode # must be zero"},
    {0x0D, any_size, fits_24_bits, 7, false,
     "Offset for mode # must fit in 24 bits\nMode specific bits for mode # must fit in 3 bits"},
    {0x0E, any_size, fits_24_bits, 0, false, downloading},
    {0x0F, 0, 0, 0, true,
     "Size for mode # should be zero\nOffset for mode # should be zero\nMode specific bits for mode # should be zero"},
};

/// What READ BUFFER and WRITE BUFFER differ in.
struct BufferCommand {
  std::uint8_t operation;
  EnTransferType direction;
  std::span<const BufferMode> modes;
  const char* unknown;
};

const BufferCommand read_buffer{0x3C, EnTransferType::In, read_modes, "Unsupported ReadBuffer mode #\n"};
const BufferCommand write_buffer{0x3B, EnTransferType::Out, write_modes, "Unknown WriteBuffer mode #"};

std::vector<CDB> buffer_commands(const BufferCommand& command, int mode, std::size_t size, int specific,
                                 std::size_t segment_size) {
  const auto named = [&](const char* text) { return Extensions::String::replaceAll(text, "#", std::to_string(mode)); };
  CDB::require(segment_size != 0, "Read/Write Buffer segment size must be non-zero");
  CDB::require(segment_size % 512 == 0, "Read/Write Buffer segment size must be an integral number of 512-byte blocks");
  CDB::require(segment_size <= fits_24_bits, "Read/Write Buffer segment size must fit in 24 bits");
  const auto known = std::ranges::find(command.modes, mode, &BufferMode::mode);
  CDB::require(known != command.modes.end(), named(command.unknown));
  CDB::require(size != 0 || known->most_data == 0, "Segment size of 0 is unsupported");

  std::vector<Segment> parts = segments(size, known->whole ? any_size : segment_size);
  const std::size_t last_offset = parts.empty() ? 0 : parts.back().offset;
  CDB::require(size <= known->most_data && last_offset <= known->last_offset && specific >= 0 &&
                   specific <= known->most_specific,
               named(known->limits));
  if (known->most_data == 0) parts.push_back({});

  std::vector<CDB> commands;
  commands.reserve(parts.size());
  for (const Segment& part : parts)
    commands.emplace_back(part.size ? command.direction : EnTransferType::None, part, command.operation,
                          specific << 5 | mode, 0, part.offset >> 16, part.offset >> 8, part.offset, part.size >> 16,
                          part.size >> 8, part.size, 0);
  return commands;
}

constexpr std::size_t boot_strap_size = 2048;

/// What the constants tell the controller is known to it alone.
CDB i2c_command(EnTransferType direction, int operation, std::size_t offset, std::size_t length, std::size_t data) {
  return CDB(direction, {0, data}, operation, 0, offset, offset >> 8, length, length >> 8, 'B', 0, 0xD4, 0x01, 0, 0, 0,
             0, 0, 0);
}

}  // namespace

CDB Inquiry(std::size_t allocationLength, bool evpd, unsigned pageCode) {
  CDB::require(allocationLength != 0, "Inquiry data size must be non-0\n");
  CDB::require(allocationLength <= 0xFFFF, "Inquiry data size must fit in 16 bits\n");
  CDB::require(!evpd || pageCode <= 0xFF, "Inquiry VPD Page Code must fit in 8 bits\n");
  CDB::require(evpd || pageCode == 0, "Non-0 Page Code with clear EVPD flag\n");
  return CDB(EnTransferType::In, {0, allocationLength}, 0x12, evpd, pageCode, allocationLength >> 8, allocationLength,
             0);
}

CDB ModeSense10(std::size_t allocationLength, unsigned pageCode, unsigned subpageCode, PageControl pageControl,
                bool dbd, bool llbaa) {
  CDB::require(allocationLength != 0, "Mode Sense 10 data size must be non-0\n");
  CDB::require(allocationLength <= 0xFFFF, "Mode Sense 10 data size must fit in 16 bits\n");
  CDB::require(pageCode <= 0x3F, "Mode Sense 10 page code must fit in 6 bits\n");
  CDB::require(subpageCode <= 0xFF, "Mode Sense 10 subpage code must fit in 8 bits\n");
  return CDB(EnTransferType::In, {0, allocationLength}, 0x5A, llbaa << 4 | dbd << 3, pageControl << 6 | pageCode,
             subpageCode, 0, 0, 0, allocationLength >> 8, allocationLength, 0);
}

CDB RequestSense(std::size_t allocationLength, bool descriptorFormat) {
  CDB::require(allocationLength <= 0xFF, "Request Sense data size must fit in 8 bits\n");
  return CDB(allocationLength ? EnTransferType::In : EnTransferType::None, {0, allocationLength}, 0x03,
             descriptorFormat, 0, 0, allocationLength, 0);
}

CDB StartStopUnit(bool immediate, bool start) { return CDB(EnTransferType::None, {}, 0x1B, immediate, 0, 0, start, 0); }

CDB TestUnitReady() { return CDB(EnTransferType::None, {}, 0x00, 0, 0, 0, 0, 0); }

CDB ReportSupportedOpCodes(unsigned reportingOptions, bool rctd, std::uint8_t requestedOpCode,
                           std::uint16_t requestedServiceAction, std::uint32_t allocationLength) {
  CDB::require(reportingOptions <= 7, "Reporting option " + std::to_string(reportingOptions) + " must fit in 3 bits\n");
  CDB::require(allocationLength != 0, "Allocation length cannot be zero\n");
  return CDB(EnTransferType::In, {0, allocationLength}, 0xA3, 0x0C, rctd << 7 | reportingOptions, requestedOpCode,
             requestedServiceAction >> 8, requestedServiceAction, allocationLength >> 24, allocationLength >> 16,
             allocationLength >> 8, allocationLength, 0, 0);
}

CDB GetSupportedWriteBufferModes(std::uint32_t allocationLength) {
  constexpr unsigned one_service_action = 2;
  return ReportSupportedOpCodes(one_service_action, false, write_buffer.operation, 1, allocationLength);
}

std::vector<CDB> ReadBuffer(int mode, std::size_t size, std::size_t segmentSize) {
  return buffer_commands(read_buffer, mode, size, 0, segmentSize);
}

std::vector<CDB> WriteBuffer(int mode, std::size_t size, int modeSpecific, std::size_t segmentSize) {
  return buffer_commands(write_buffer, mode, size, modeSpecific, segmentSize);
}

CDB ReadI2CDevice(std::size_t size) {
  CDB::require(size >= 1 && size <= boot_strap_size, "Size must be between 1 to 2048\n");
  return i2c_command(EnTransferType::In, 0x26, 0, 0, size);  // it sends as much as the request has room for
}

CDB WriteI2CDevice(std::size_t offset, std::size_t size) {
  CDB::require(size >= 1 && size <= boot_strap_size, "Size must be between 1 to 2048\n");
  CDB::require(offset < boot_strap_size, "Offset must be between 0 to 2047\n");
  return i2c_command(EnTransferType::Out, 0x27, offset, size, size);
}

}  // namespace hal
