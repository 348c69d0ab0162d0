// The pages of the feature reply: what a controller can do, by topic. One that the controller doesn't have reads as
// zero.
#pragma once

#include "base/payloads.hpp"
#include "base/reply.hpp"

namespace Schema {

using SenseFeature = Reply<payload::SENSE_FEATURE>;

struct FeaturePageNumber {
  std::uint8_t page, subPage;
};
template <class Page>
inline constexpr FeaturePageNumber featurePageNumber = Page::isNoFeaturePage;
#define FEATURE_PAGE(page, subPage, Payload) \
  template <>                                \
  inline constexpr FeaturePageNumber featurePageNumber<payload::Payload> = {page, subPage}
FEATURE_PAGE(0x01, 1, SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_1);
FEATURE_PAGE(0x01, 2, SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE);
FEATURE_PAGE(0x01, 3, SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_3);
FEATURE_PAGE(0x02, 1, SENSE_FEATURE_PAGE_2_RAID_SUB_PAGE_1);
FEATURE_PAGE(0x03, 1, SENSE_FEATURE_PAGE_3_BACKUP_SUB_PAGE_1);
FEATURE_PAGE(0x04, 1, SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1);
FEATURE_PAGE(0x04, 2, SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_2_ERASE);
FEATURE_PAGE(0x05, 1, SENSE_FEATURE_PAGE_5_CONNECTIVITY_SUB_PAGE_1);
FEATURE_PAGE(0x06, 1, SENSE_FEATURE_PAGE_6_DRIVE_SUB_PAGE_1);
FEATURE_PAGE(0x07, 1, SENSE_FEATURE_PAGE_7_ENCRYPTION_SUB_PAGE_1);
FEATURE_PAGE(0x08, 1, SENSE_FEATURE_PAGE_8_IO_SUB_PAGE_1);
FEATURE_PAGE(0x08, 2, SENSE_FEATURE_PAGE_8_AIO_SUB_PAGE_2);
FEATURE_PAGE(0x09, 1, SENSE_FEATURE_PAGE_9_POWER_MANAGEMENT_SUB_PAGE_1);
FEATURE_PAGE(0x0A, 1, SENSE_FEATURE_PAGE_A_SOFTWARE_RAID_SUB_PAGE_1);
FEATURE_PAGE(0x0B, 1, SENSE_FEATURE_PAGE_B_ORTHWICK_SUB_PAGE_1);
FEATURE_PAGE(0x0C, 1, SENSE_FEATURE_PAGE_C_MISC_SUB_PAGE_1);
FEATURE_PAGE(0x0D, 1, SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1);
FEATURE_PAGE(0x0E, 2, SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_2_PERFORM_DEVICE_MGMT);
FEATURE_PAGE(0x0E, 3, SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_3_OOB_COMMAND);
FEATURE_PAGE(0x0E, 4, SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_4_ID_CONTROLLER);
FEATURE_PAGE(0x0E, 5, SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_5_CONTROLLER_PARAMETERS);
FEATURE_PAGE(0x0E, 6, SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA);
FEATURE_PAGE(0x0E, 7, SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_7_BP_DISCOVERY_PROTOCOL);
FEATURE_PAGE(0x0E, 8, SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_8_MANUFACTURING_DATA);
FEATURE_PAGE(0x10, 1, SENSE_FEATURE_PAGE_10_PLDM_SUB_PAGE_1);
FEATURE_PAGE(0x11, 1, SENSE_FEATURE_PAGE_11_COMMAND_SUB_PAGE_1_MANAGED_SED);
#undef FEATURE_PAGE

/// Whether controllers fill in the whole page though they say that it is shorter.
template <class Page>
inline constexpr bool isToldTooShort = false;
template <>
inline constexpr bool isToldTooShort<payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE> = true;

/// The bytes of a page, its header included; none when the reply doesn't have it. One that isn't empty has `least`
/// bytes or more, whatever it says.
std::span<const std::uint8_t> senseFeaturePage(const SenseFeature& reply, FeaturePageNumber number,
                                               std::size_t least = 0);

/// `getSenseFeaturePage<payload::SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1>(reply)`. A page ends where it says, and what
/// lies behind its end reads as zero too. The page code tells one that is empty from one that isn't there.
template <MadeOfBytes Page>
Page getSenseFeaturePage(const SenseFeature& reply) {
  return record_at<Page>(senseFeaturePage(reply, featurePageNumber<Page>, isToldTooShort<Page> ? sizeof(Page) : 0));
}

}  // namespace Schema
