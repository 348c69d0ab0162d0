// How a RAID controller sets the write caches in its drives: all alike, or by the kind of drive and by its use.
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using namespace names;
using Parameters = payload::CONTROLLER_PARAMETERS;

/// In the order of the policies. The name of one goes on with the use of the drive.
constexpr std::string_view kinds[] = {ATTR_NAME_DWC_POLICY_SAS_HDD,  ATTR_NAME_DWC_POLICY_SAS_SSD,
                                      ATTR_NAME_DWC_POLICY_SATA_HDD, ATTR_NAME_DWC_POLICY_SATA_SSD,
                                      ATTR_NAME_DWC_POLICY_NVME_HDD, ATTR_NAME_DWC_POLICY_NVME_SSD};
// A kind's place in the table is also its index into the policy bytes, so neither may grow or be
// reordered without the other.
static_assert(std::size(kinds) == sizeof(Parameters::bDriveWriteCachePolicy));
// The NVMe kinds stand last, so stopping after four leaves out just them.
constexpr std::size_t kinds_without_nvme = 4;

// A policy takes two bits, and all four values have a name here.
constexpr Core::Code in_array[] = {{0, ATTR_VALUE_DWC_POLICY_DWC_DEFAULT},
                                   {1, ATTR_VALUE_DWC_POLICY_DWC_ENABLE},
                                   {2, ATTR_VALUE_DWC_POLICY_DWC_DISABLE},
                                   {3, ATTR_VALUE_DWC_POLICY_DWC_UNCHANGED}};
// Outside an array there is no unchanged policy. Code 3 isn't found in this shorter table and is
// published as the default.
constexpr auto elsewhere = std::span(in_array).first<3>();

// Each kind has one byte with a policy for each use: configured drives in bits 0 and 1,
// unconfigured ones in 2 and 3, HBA drives in 4 and 5. For example 0x27 reads as unchanged,
// enabled and disabled in that order.
void publish_policies(Schema::ArrayController& controller, const Parameters& parameters) {
  const auto has = [&](std::string_view attribute) { return controller.hasAttributeAndIsTrue(attribute); };
  // Mixed ports count only where modes are set by port, and they make up for missing RAID support
  // when configured drives are judged.
  const bool by_port = has(ATTR_NAME_HBA_MIXED_MODE_SUPPORTED),
             mixed = by_port && has(ATTR_NAME_CONTROLLER_PORT_SUPPORTS_MIXED);
  const bool nvme = has(ATTR_NAME_CONTROLLER_SUPPORTS_NVME_CONFIGURATION);
  const struct {
    std::string_view support, ending;
    bool isSupported;
    unsigned shift;
    std::span<const Core::Code> policies;
  } uses[] = {
      {ATTR_NAME_DWC_POLICY_SUPPORTS_CONFIGURED, "_CONFIGURED", mixed || has(ATTR_NAME_CONTROLLER_PORT_SUPPORTS_RAID),
       0, in_array},
      {ATTR_NAME_DWC_POLICY_SUPPORTS_UNCONFIGURED, "_UNCONFIGURED", mixed, 2, elsewhere},
      {ATTR_NAME_DWC_POLICY_SUPPORTS_HBA, "_HBA", by_port && has(ATTR_NAME_CONTROLLER_PORT_SUPPORTS_HBA), 4, elsewhere},
  };
  controller.PublishFlag(ATTR_NAME_DWC_POLICY_SUPPORTS_SAS, true);
  controller.PublishFlag(ATTR_NAME_DWC_POLICY_SUPPORTS_SATA, true);
  controller.PublishFlag(ATTR_NAME_DWC_POLICY_SUPPORTS_NVME, nvme);
  for (const auto& use : uses) {
    // The support flag is published for every use, but the policies only for a supported one: the
    // loop condition stops before the first kind otherwise.
    controller.PublishFlag(use.support, use.isSupported);
    for (std::size_t kind = 0; use.isSupported && kind < (nvme ? std::size(kinds) : kinds_without_nvme); ++kind)
      controller.Publish(std::string(kinds[kind]).append(use.ending),
                         Core::meaning_of(parameters.bDriveWriteCachePolicy[kind] >> use.shift & 3, use.policies,
                                          ATTR_VALUE_DWC_POLICY_DWC_DEFAULT));
  }
}

}  // namespace

// The policy attribute comes from publishPhysicalDriveInfo, which must have run before. With it
// each kind and use gets its own attribute; without it there is at most one setting for all
// drives.
void publishDriveWriteCache(const ControllerReplies& replies, const Parameters& parameters) {
  if (replies.controller.hasAttributeAndIsTrue(ATTR_NAME_DRIVE_WRITE_CACHE_POLICY_SUPPORT))
    return publish_policies(replies.controller, parameters);
  // With this bit set, the single setting isn't published at all and the attribute stays as it
  // was.
  if (Core::bit<&Identify::dwYetMoreControllerFlags, 14>(replies.identify)) return;
  // Without logical drives the answer is DISABLED, whatever the parameter bit says.
  const bool enabled =
      replies.logicalDriveCount() != 0 && Core::bit<&Parameters::bDriveConfigurationFlags, 0>(parameters);
  replies.controller.PublishChoice(ATTR_NAME_DRIVE_WRITE_CACHE, enabled ? "ENABLED" : "DISABLED");
}

}  // namespace Operations
