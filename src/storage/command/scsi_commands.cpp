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

std::bitset<256> pagesListedIn(const Reply<LogPageHeader>& page) { return set_of(content(page)); }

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

std::span<const std::uint8_t> VolumeIdentification::vendorSpecificIdentifier() const {
  for (const auto& [code_set, type, identifier] : identifiers())
    if (type == vendorSpecific && identifier.size() == 4) return identifier;
  return {};
}

ModeSense10::Bytes ModeSense10::header() const {
  const Bytes all = result().bytes();
  const std::size_t total = std::min(all.size(), std::size_t{result()->length} + sizeof result()->length);
  const std::size_t header = sizeof(ModeHeader) + result()->blockDescriptorLength;
  return header < total ? all.first(header) : Bytes();
}

std::map<std::uint8_t, ModeSense10::Bytes> ModeSense10::pages() const {
  std::map<std::uint8_t, Bytes> pages;
  constexpr std::size_t code_and_length = 2;
  const Bytes all = result().bytes();
  Bytes rest = all.first(std::min(all.size(), result()->length + code_and_length)).subspan(header().size());
  while (!header().empty() && rest.size() >= code_and_length) {
    const Bytes page = rest.first(std::min(rest.size(), rest[1] + code_and_length));
    pages[page[0] & 0x3F] = page;
    rest = rest.subspan(page.size());
  }
  return pages;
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

SCSIParameters::SCSIParameters(const std::array<std::uint8_t, 4>& beginning, host::ConstBytes data)
    : ScsiCommand({}, data.empty() ? EnTransferType::None : EnTransferType::Out, host::outgoing(data)) {
  if (data.size() > 0xFFFF) return;  // without a block nothing is sent
  const auto& [operation, flags, page, subpage] = beginning;
  setBlock({operation, flags, page, subpage, 0, 0, 0, static_cast<std::uint8_t>(data.size() >> 8),
            static_cast<std::uint8_t>(data.size()), 0});
}

ModeSelect6::ModeSelect6(host::ConstBytes data) : ScsiCommand({}, EnTransferType::Out, host::outgoing(data)) {
  if (data.size() <= 0xFF) setBlock({0x15, 0, 0, 0, static_cast<std::uint8_t>(data.size()), 0});
}

SCSILogSelect::SCSILogSelect(host::ConstBytes data, const Options& options)
    : SCSIParameters({0x4C, static_cast<std::uint8_t>(options.reset << 1 | options.save),
                      static_cast<std::uint8_t>(options.values << 6 | (options.page & 0x3F)), options.subpage},
                     options.page == 0 && options.subpage == 0 ? data : host::ConstBytes()) {}

SCSISanitize::SCSISanitize(Method method, bool unrestricted)
    : SCSIParameters({0x48, static_cast<std::uint8_t>(0x80 | unrestricted << 5 | method)}, parameters(method)) {}

host::ConstBytes SCSISanitize::parameters(Method method) {
  static constexpr std::uint8_t one_pass_of_zeros[] = {1, 0, 0, 4, 0, 0, 0, 0};
  return method == overwrite ? host::ConstBytes(one_pass_of_zeros) : host::ConstBytes();
}
