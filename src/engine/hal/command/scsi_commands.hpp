// The SCSI commands that the engine sends to drives and controllers, or leaves to a controller in a package of drive
// firmware. Each function throws CDB::InvalidCDBParametersException for what its command can't say.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/hal/command/cdb.hpp"

namespace hal {

/// With `evpd` a page of vital product data, without it the standard data.
CDB Inquiry(std::size_t allocationLength, bool evpd, unsigned pageCode);

/// Which of a mode page's values are wanted.
enum PageControl { PC_CURRENT, PC_CHANGEABLE, PC_DEFAULT, PC_SAVED };
/// `dbd` leaves out the block descriptors, `llbaa` allows long ones.
CDB ModeSense10(std::size_t allocationLength, unsigned pageCode, unsigned subpageCode, PageControl pageControl,
                bool dbd, bool llbaa);

CDB RequestSense(std::size_t allocationLength, bool descriptorFormat);
CDB StartStopUnit(bool immediate, bool start);
CDB TestUnitReady();

/// Asks which commands a drive takes: all, or with other options the one with that code and service action. `rctd` asks
/// for their time limits too.
CDB ReportSupportedOpCodes(unsigned reportingOptions, bool rctd, std::uint8_t requestedOpCode,
                           std::uint16_t requestedServiceAction, std::uint32_t allocationLength);
/// Asks whether and how a drive takes WRITE BUFFER.
CDB GetSupportedWriteBufferModes(std::uint32_t allocationLength);

/// The largest segment in which buffers are read and written, as a rule.
inline constexpr std::size_t DEFAULT_MAX_SEGMENT_SIZE = 32768;

/// The commands that read `size` bytes of a drive's buffer.
std::vector<CDB> ReadBuffer(int mode, std::size_t size, std::size_t segmentSize = DEFAULT_MAX_SEGMENT_SIZE);
/// The commands that send an image of `size` bytes. Modes 05h and 0Ah take all of it in one. Mode 0Fh activates what
/// was sent before, and has no data. All commands are checked before there is the first, so no transfer breaks off
/// halfway for its size.
std::vector<CDB> WriteBuffer(int mode, std::size_t size, int modeSpecific,
                             std::size_t segmentSize = DEFAULT_MAX_SEGMENT_SIZE);

/// A KestroArray controller's boot-strap area of 2048 bytes: read from its start, or written at an offset.
CDB ReadI2CDevice(std::size_t size);
CDB WriteI2CDevice(std::size_t offset, std::size_t size);

}  // namespace hal
