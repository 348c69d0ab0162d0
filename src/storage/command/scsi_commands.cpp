#include "storage/command/scsi_commands.hpp"

#include <algorithm>
#include <limits>

#include "base/text.hpp"

namespace {

using Bytes = std::span<const std::uint8_t>;

/// What follows the header of a page, as far as it says and as far as it came.
template <class Header>
Bytes content(const Reply<Header>& page) {
  const Bytes bytes = page.bytes();
  return bytes.size() < sizeof(Header)
             ? Bytes{}
             : bytes.subspan(sizeof(Header), std::min<std::size_t>(page->length, bytes.size() - sizeof(Header)));
}

std::bitset<256> set_of(Bytes numbers) {
  std::bitset<256> set;
  for (const std::uint8_t number : numbers) set.set(number);
  return set;
}

struct Transfer10 {
  std::uint8_t operation;
  std::uint8_t flags = 0;
  be32 lba;
  std::uint8_t group = 0;
  be16 count;
  std::uint8_t control = 0;
};

struct Transfer16 {
  std::uint8_t operation;
  std::uint8_t flags = 0;
  be64 lba;
  be32 count;
  std::uint8_t group = 0;
  std::uint8_t control = 0;
};

/// The short command where the blocks can be numbered in it. No block for what is no whole number of them, or lies
/// beyond the last address: nothing is sent then.
std::vector<std::uint8_t> transfer_of(std::uint64_t lba, std::size_t size, std::uint16_t blockSize,
                                      std::uint8_t shortOperation, std::uint8_t longOperation) {
  constexpr std::uint64_t last_short = std::numeric_limits<std::uint32_t>::max();
  const std::size_t count = blockSize ? size / blockSize : 0;
  if (count == 0 || count > last_short || size % blockSize != 0 || lba + (count - 1) < lba) return {};
  if (lba + (count - 1) <= last_short && count <= 0xFFFF)
    return bytes_of(Transfer10{.operation = shortOperation,
                               .lba = static_cast<std::uint32_t>(lba),
                               .count = static_cast<std::uint16_t>(count)});
  return bytes_of(Transfer16{.operation = longOperation, .lba = lba, .count = static_cast<std::uint32_t>(count)});
}

}  // namespace

std::bitset<256> SupportedVPDPages::pages() const { return set_of(content(result())); }

std::bitset<256> ReadSupportedLogPages::pages() const { return set_of(content(result())); }

std::string VPDPage80::serialNumber() const {
  const Bytes text = content(result());
  return {text.begin(), std::ranges::find(text, 0)};
}

std::vector<VPDPage83::IdentifierData> VPDPage83::identifiers() const {
  std::vector<IdentifierData> identifiers;
  if (result()->page != 0x83) return identifiers;
  constexpr std::size_t header = 4;
  for (Bytes rest = content(result()); rest.size() > header && rest.size() >= header + rest[3];) {
    const Bytes identifier = rest.subspan(header, rest[3]);
    identifiers.push_back(
        {static_cast<std::uint8_t>(rest[0] & 0x0F), static_cast<std::uint8_t>(rest[1] & 0x0F), identifier});
    rest = rest.subspan(header + identifier.size());
  }
  return identifiers;
}

std::span<const std::uint8_t> VolumeIdentification::identifier() const {
  for (const auto& [code_set, type, identifier] : identifiers()) {
    const bool unique = type == naa && identifier.size() == 16 && identifier[0] >> 4 == 6;
    if (unique) return identifier;
  }
  return {};
}

SCSIReportSupportedOpCodes::SCSIReportSupportedOpCodes(std::uint8_t opcode, std::uint8_t serviceAction)
    : Query(512, std::vector<std::uint8_t>{0xA3, 0x0C, 2, opcode, 0, serviceAction, 0, 0, 2, 0, 0, 0}) {
  NoCache(true);
  PassThrough(true);
}

SCSIReadBlocks::SCSIReadBlocks(std::uint64_t lba, host::Bytes data, std::uint16_t blockSize)
    : ScsiCommand(transfer_of(lba, data.size(), blockSize, 0x28, 0x88), EnTransferType::In, data) {}

SCSIWriteBlocks::SCSIWriteBlocks(std::uint64_t lba, host::ConstBytes data, std::uint16_t blockSize)
    : ScsiCommand(transfer_of(lba, data.size(), blockSize, 0x2A, 0x8A), EnTransferType::Out, host::outgoing(data)) {}
