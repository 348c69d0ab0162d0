#include "storage/service/access_control.hpp"

#include "storage/common/debug_logger.hpp"

std::vector<AccessControlEntry> SSP1ReportACL::entries() const {
  return result().records<AccessControlEntry>(sizeof(AccessControlList), result()->count * sizeof(AccessControlEntry));
}

bool SSP1ReportACL::sendCommand(SCSIDevice& device) {
  if (!AccessControlQuery::sendCommand(device)) return false;
  Common::DebugLogger::Log(Common::DebugLogger::scsi, "Data Buffer: ");
  Common::DebugLogger::LogDataBuffer(Common::DebugLogger::scsi, result().bytes());
  return true;
}

MaintainHostAttributes::MaintainHostAttributes(const std::vector<HostAttribute>& attributes,
                                               const std::array<std::uint8_t, 8>& host, std::uint32_t generation,
                                               const AccessKey& key)
    : ScsiCommand({}, EnTransferType::Out) {
  struct Header {
    std::uint8_t others1[4]{};
    AccessKey key;
    std::array<std::uint8_t, 8> host;
    std::uint8_t others2[4]{};
    be32 generation;
  };
  Request().hasSecret = true;
  data_ = bytes_of(Header{.key = key, .host = host, .generation = generation});
  for (const HostAttribute& attribute : attributes) {
    HostAttribute record{.mode = attribute.mode, .flags = static_cast<std::uint8_t>(attribute.flags & 0x80)};
    std::ranges::copy(attribute.identifier, record.identifier);
    std::ranges::copy(attribute.name, record.name);
    const auto bytes = bytes_of(record);
    data_.insert(data_.end(), bytes.begin(), bytes.end());
  }
  constexpr std::size_t most = 127;
  if (attributes.size() > most) return;  // without a block nothing is sent
  const auto length = bytes_of(be32(static_cast<std::uint32_t>(data_.size())));
  setBlock({0x87, 0x19, 0, 0, 0, 0, 0, 0, 0, 0, length[0], length[1], length[2], length[3], 0, 0});
}
