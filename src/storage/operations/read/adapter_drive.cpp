#include "storage/operations/read/adapter_drive.hpp"

#include "base/search_gaps.hpp"
#include "base/text.hpp"
#include "storage/command/ata_commands.hpp"
#include "storage/command/questions.hpp"
#include "storage/command/scsi_commands.hpp"
#include "storage/common/conversion.hpp"
#include "storage/core/publisher.hpp"
#include "storage/operations/marketing_blocks.hpp"
#include "storage/system/device_handle.hpp"

namespace Operations {

namespace {

using namespace names;
using Schema::NonKestroArrayPhysicalDrive;

constexpr std::uint16_t solid_state = 1;

/// Of several names of the same kind the second counts: the first is the drive's own, the next that of its port.
std::string wwid_of(const VPDPage83& page) {
  std::string own;
  const auto identifiers = page.identifiers();
  for (const auto& [codeSet, type, identifier] : identifiers) {
    if (codeSet != VPDPage83::binary || type != VPDPage83::naa) continue;
    if (!own.empty()) return Conversion::arrayToString(identifier);
    own = Conversion::arrayToString(identifier);
  }
  if (!own.empty()) return own;
  for (const auto& [codeSet, type, identifier] : identifiers) {
    const bool is_text = codeSet == VPDPage83::ascii || codeSet == VPDPage83::utf8;
    if (is_text && type == VPDPage83::name) return {identifier.begin(), std::ranges::find(identifier, 0)};
    if (codeSet == VPDPage83::binary && type == VPDPage83::eui64) return Conversion::arrayToString(identifier);
  }
  return "";
}

struct Kind {
  std::string protocol;
  bool is_solid_state = false;
};

void publish_kind(Core::AttributeSource& drive, const Kind& kind, bool has_large_blocks) {
  const auto& [protocol, is_solid_state] = kind;
  drive.PublishChoice(ATTR_NAME_PROTOCOL, protocol);
  drive.PublishChoice(ATTR_NAME_MEDIA_TYPE, is_solid_state ? "SSD" : "HDD");
  drive.PublishChoice(ATTR_NAME_INTERFACE, protocol + (is_solid_state ? "_SSD" : "") + (has_large_blocks ? "_4K" : ""));
}

struct Capacity {
  std::uint64_t blocks = 0;
  std::uint16_t blockSize = 512;
};

void publish_capacity(Core::AttributeSource& drive, const Capacity& capacity) {
  drive.Publish(ATTR_NAME_TOTAL_BLOCKS, capacity.blocks);
  drive.Publish(ATTR_NAME_TOTAL_KB, capacity.blocks * capacity.blockSize >> 10);
  drive.Publish(ATTR_NAME_BLOCK_SIZE, capacity.blockSize);
  drive.Publish(ATTR_NAME_MARKETING_BLOCKS, marketingBlocksFor(drive));
}

using Core::SysMod::Patience;

/// Returns whether there was an answer, as does the next one.
bool ask_again(ConcreteSCSIDevice& device, ScsiCommand& question, Patience& patience) {
  return patience.ask([&] {
    question(device);
    return question.ending();
  }) == Core::SysMod::Ending::answered;
}

/// Without the answer the device isn't found, or not as what it is.
bool ask_for_presence(ConcreteSCSIDevice& device, ScsiCommand& question, Patience& patience) {
  const bool is_answered = ask_again(device, question, patience);
  if (!is_answered) search_gaps::add(Core::SysMod::place_in_words(device.handle()), unseen::only_itself);
  return is_answered;
}

class SasReader {
 public:
  explicit SasReader(NonKestroArrayPhysicalDrive& drive) : drive_(drive) {}

  bool read() {
    const auto question = ask<SCSIIdentify>(ask_for_presence);
    const auto& inquiry = question.result();
    if (!inquiry) return false;
    const bool is_disk = inquiry->type == 0;
    const Kind kind = is_disk ? publish_identity(*inquiry) : Kind();
    const auto capacity = read_capacity();
    if (is_disk) publish_kind(drive_, kind, capacity.value_or(Capacity()).blockSize == 4096);
    publish_capacity(drive_, capacity.value_or(Capacity()));
    return is_disk || capacity;
  }

 private:
  template <class Query>
  Query ask(decltype(ask_again)& send = ask_again) {
    Query question;
    question.PassThrough(true);
    question.SetTimeout(DriveQuestions::patience);
    send(drive_, question, patience_);
    return question;
  }

  Kind publish_identity(const StandardInquiry& inquiry) {
    const auto pages = ask<SupportedVPDPages>(ask_for_presence).pages();  // they tell a SATA drive from others
    drive_.Publish(ATTR_NAME_DRIVE_MODEL,
                   trimmed(std::string(field_text(inquiry.vendor)).append(field_text(inquiry.product))));
    drive_.Publish(ATTR_NAME_FIRMWARE_REVISION, trimmed(field_text(inquiry.revision)));
    if (pages[0x83]) drive_.Publish(ATTR_NAME_WWID, wwid_of(ask<VPDPage83>()));
    if (pages[0x80]) drive_.Publish(ATTR_NAME_SERIAL_NUMBER, trimmed(ask<VPDPage80>().serialNumber()));
    return {pages[0x89] ? "SATA" : "SAS", rotation_rate(pages[0xB1]) == solid_state};
  }

  std::uint16_t rotation_rate(bool has_characteristics) {
    if (has_characteristics) return ask<VPDPageB1>().result()->rotationRate;
    const auto geometry = ask<RigidDiskGeometryModePage>().result();
    return (geometry->page & 0x3F) == 4 ? geometry->rotationRate.value() : std::uint16_t{0};
  }

  /// Nothing when the drive doesn't tell it.
  std::optional<Capacity> read_capacity() {
    constexpr std::uint32_t too_many = 0xFFFFFFFF;
    const auto small = ask<SCSIReadCapacity10>().result();
    if (!small) return std::nullopt;
    if (small->lastBlock != too_many)
      return Capacity{std::uint64_t{small->lastBlock} + 1, static_cast<std::uint16_t>(small->blockSize)};
    const auto large = ask<SCSIReadCapacity16>().result();
    return large ? Capacity{large->lastBlock + 1, static_cast<std::uint16_t>(large->blockSize)} : Capacity();
  }

  NonKestroArrayPhysicalDrive& drive_;
  Patience patience_;
};

}  // namespace

bool identify(ConcreteSCSIDevice& device, SCSIIdentify& inquiry) {
  Patience patience;
  ask_for_presence(device, inquiry, patience);
  return static_cast<bool>(inquiry.result());
}

bool readSasDrive(NonKestroArrayPhysicalDrive& drive) { return SasReader(drive).read(); }

bool readSataDrive(NonKestroArrayPhysicalDrive& drive) {
  DriveQuestions questions;
  const auto& answer = questions.ask<ATAIdentify>(drive, 0).result();
  if (!answer) return false;
  const ATAIdentifyData& data = *answer;
  const bool has_large_blocks = data.sectorSize >> 12 & 1;
  if (const std::string wwid = Conversion::arrayToString(data.worldWideName); wwid.find_first_not_of('0') != wwid.npos)
    drive.Publish(ATTR_NAME_WWID, wwid);
  publish_kind(drive, {"SATA", data.rotationRate == solid_state}, has_large_blocks);
  publish_capacity(drive, {data.blocks, has_large_blocks ? std::uint16_t{4096} : std::uint16_t{512}});
  drive.Publish(ATTR_NAME_DRIVE_MODEL, trimmed(field_text(data.model)));
  drive.Publish(ATTR_NAME_SERIAL_NUMBER, trimmed(field_text(data.serialNumber)));
  const std::string_view firmware = trimmed_right(field_text(data.firmwareRevision));
  drive.Publish(ATTR_NAME_FIRMWARE_REVISION, firmware.size() == 8 ? firmware.substr(4) : firmware);
  return true;
}

}  // namespace Operations
