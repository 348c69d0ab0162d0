#include "engine/hal/command/command_requests.hpp"

#include <algorithm>
#include <array>
#include <cstddef>

#include "base/bytes.hpp"

namespace hal {
namespace {

using Interface::SysMod::Command::ATARequest;
using Interface::SysMod::Command::SCSIRequest;

constexpr std::uint32_t timeout_seconds = 30;

struct AtaCommand {
  int command;
  int feature;
  EnTransferType direction;
  bool extended = false;
};

constexpr int any_feature = -1;
constexpr AtaCommand ata_commands[] = {
    {0x00, any_feature, EnTransferType::None},
    {0x08, any_feature, EnTransferType::None},
    {0x0B, any_feature, EnTransferType::In, true},
    {0x2F, any_feature, EnTransferType::In, true},
    {0x92, 0x0F, EnTransferType::None},
    {0x92, any_feature, EnTransferType::Out},
    {0x93, 0x0F, EnTransferType::None},
    {0x93, any_feature, EnTransferType::Out},
    {0xB0, 0xD5, EnTransferType::In},
    {0xEC, any_feature, EnTransferType::In},
};

}  // namespace

SCSIRequest SCSIRequestSupport::build(const CDB& cdb, std::span<std::uint8_t> data, std::span<std::uint8_t> sense) {
  const Segment& segment = cdb.segment();
  if (cdb.direction() == EnTransferType::None) {
    if (!data.empty()) throw DataBufferUnsupportedException();
  } else {
    if (data.empty()) throw DataBufferRequiredException();
    if (segment.offset > data.size() || segment.size > data.size() - segment.offset) throw BufferOverRunException();
  }
  SCSIRequest request;
  request.transferType = cdb.direction();
  request.timeout = timeout_seconds;
  request.cdb = cdb.get();
  request.data = data.subspan(segment.offset, segment.size);
  request.sense = sense;
  return request;
}

ATARequest AtaRequest::build(const SCSIRequest& pass_through) {
  const auto cdb = record_at<std::array<std::uint8_t, 16>>(pass_through.cdb);
  const std::uint8_t command = cdb[14], feature = cdb[4], count = cdb[6], lba_low = cdb[8];
  const auto known = std::ranges::find_if(ata_commands, [&](const AtaCommand& each) {
    return each.command == command && (each.feature == any_feature || each.feature == feature);
  });
  if (known == std::end(ata_commands)) throw UnsupportedCommandFeatureException();

  // DOWNLOAD MICROCODE has 16 bits for the number of blocks, half of them in the LBA.
  const bool downloads = command == 0x92 || command == 0x93;
  const std::size_t size = pass_through.data.size(), high = downloads ? lba_low : cdb[5], blocks = high << 8 | count;
  if ((blocks == 0) != (size == 0)) throw InconsistentCountBufferSizeException();
  if ((size == 0) != (known->direction == EnTransferType::None)) throw InconsistentSizeDirectionException();
  if (blocks * 512 > size) throw CountExceedsSizeException();
  const ATARequest::TaskFile previous = {cdb[3], cdb[5], cdb[7], cdb[9], cdb[11]};
  if (!known->extended && previous != ATARequest::TaskFile{}) throw ParameterValueTooLargeException();

  ATARequest request;
  request.transferType = known->direction;
  request.timeout = timeout_seconds;
  request.previous = previous;
  request.current = {feature, count, lba_low, cdb[10], cdb[12], 0, command};
  request.data = pass_through.data;
  request.sense = pass_through.sense;
  return request;
}

}  // namespace hal
