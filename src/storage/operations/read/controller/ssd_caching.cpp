// Whether a RAID controller can use logical drives on solid-state drives as a cache for others, and for which.
#include <algorithm>

#include "storage/core/capability_mask.hpp"
#include "storage/operations/cached_volume.hpp"
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_number;
using Core::bit;
using Page = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE;
using Memory = payload::LU_CACHE_RAM_INFO;

// Stands in for the version on the feature page when the controller doesn't support such pages.
std::uint8_t version_in(const Identify& identify) { return identify.pbFeaturesSupported[7]; }

/// The first version doesn't tell which RAID levels it can cache.
template <unsigned Bit>
bool caches(const Identify& identify) {
  // The shift binds first, then the mask, then the version test. With version 2 and a sixth byte
  // of 0x0A, bits 1 and 3 are set: RAID 1 and 10 and RAID 6 and 60 can be cached, RAID 5 and 50
  // can't.
  return version_in(identify) >= 2 && identify.pbFeaturesSupported[6] >> Bit & 1;
}

// This bit decides several things: whether the byte of line sizes counts, whether the line size
// can be configured, and whether the rules for stripe sizes below apply.
constexpr auto tells_lines = bit<&Page::bFlags, 7>;
/// Lines of 64 KiB, twice or four times that. Without a word on it they have 64 KiB.
template <unsigned Bit>
bool has_lines(const Page& page) {
  // The 1 stands for bit 0, which is 64 KiB. A told value of 5 has bits 0 and 2 and means 64 and
  // 256 KiB.
  return (tells_lines(page) ? page.bSupportedCacheLineSizes : 1) >> Bit & 1;
}

// The first test reads the feature page, the second the identify reply. From the identify reply
// only lines of 64 KiB are known, so that row is always true there and the larger ones never.
constexpr FeatureFlag<Page> flags[] = {
    {names::ATTR_NAME_SSD_CACHING_RAID1_RAID10_ENABLED, bit<&Page::bFlags, 1>, caches<1>},
    {names::ATTR_NAME_SSD_CACHING_RAID5_RAID50_ENABLED, bit<&Page::bFlags, 2>, caches<2>},
    {names::ATTR_NAME_SSD_CACHING_RAID6_RAID60_ENABLED, bit<&Page::bFlags, 3>, caches<3>},
    {names::ATTR_NAME_SSD_CACHING_RAID5_WRITEBACK_ENABLED, bit<&Page::bFlags, 4>, caches<4>},
    {names::ATTR_NAME_SSD_CACHING_4K_DATA_VOLS_SUPPORTED, never, never},
    {names::ATTR_NAME_SSD_CACHING_4K_CACHE_VOLS_SUPPORTED, never, never},
    {names::ATTR_NAME_SSD_CACHING_CONFIG_CACHE_LINE_SUPPORTED, tells_lines, never},
    {names::ATTR_NAME_SSD_CACHING_64KB_CACHE_LINE_SUPPORTED, has_lines<0>, [](const Identify&) { return true; }},
    {names::ATTR_NAME_SSD_CACHING_128KB_CACHE_LINE_SUPPORTED, has_lines<1>, never},
    {names::ATTR_NAME_SSD_CACHING_256KB_CACHE_LINE_SUPPORTED, has_lines<2>, never},
};

// The two stripe sizes carry a condition on the same bit 7 that tells_lines reads. The strip sizes
// have none.
constexpr Core::Rule<Page> sizes[] = {
    {names::ATTR_NAME_SSD_CACHING_MAX_STRIP_SIZE_KB, as_number<&Page::dwMaxStripSize>},
    {names::ATTR_NAME_SSD_CACHING_MIN_STRIP_SIZE_KB, as_number<&Page::dwMinStripSize>},
    {names::ATTR_NAME_SSD_CACHING_MAX_STRIPE_SIZE_KB, as_number<&Page::dwMaxStripeSize>, bit<&Page::bFlags, 7, false>},
    {names::ATTR_NAME_SSD_CACHING_MIN_STRIPE_SIZE_KB, as_number<&Page::dwMinStripeSize>, bit<&Page::bFlags, 7, false>},
};

/// What holds for a controller that doesn't tell them.
Page usual_sizes() {
  // Starting from zero leaves bit 7 of the flags clear, as a page does that says nothing about
  // line sizes. The rules for stripe sizes depend on that bit.
  Page page{};
  page.dwMaxStripSize = page.dwMaxStripeSize = page.dwMinStripeSize = 64;
  page.dwMinStripSize = 8;
  return page;
}

constexpr Core::Rule<Memory> memory_rules[] = {
    {names::ATTR_NAME_SSD_CACHING_MEMORY_AVAILABLE, as_number<&Memory::dwMemoryAvailableForLUCacheBytes>},
    {names::ATTR_NAME_SSD_CACHING_MEMORY_USED, as_number<&Memory::dwMemoryUsedForLUCacheBytes>},
};

/// How the controller finds in a cache what it holds. It tells of up to four ways.
struct Algorithm {
  // Read straight from the reply, so the order and width of these members are its layout and
  // mustn't change.
  std::uint8_t type, bytes_per_line;
  le16 header_size;
  std::uint8_t volumes_per_cache, cache_bits, volume_bits;  ///< the bits number the lines of a volume
};

std::vector<Algorithm> algorithms_of(const Reply<Memory>& memory) {
  // The length doesn't count its own field, so that is added to get the end within the reply.
  // Without an answer the length is 0, and no entry fits before the end.
  const std::size_t end = memory->wValidDataLength + sizeof memory->wValidDataLength;
  std::vector<Algorithm> algorithms;
  // An entry has to start before the reserved part and lie wholly within the valid data. One that
  // the end cuts through is left out.
  for (std::size_t place = offsetof(Memory, bAlgo0Type);
       place < offsetof(Memory, reserved1) && place + sizeof(Algorithm) <= end; place += sizeof(Algorithm))
    algorithms.push_back(memory.part<Algorithm>(place));
  return algorithms;
}

void publish_algorithm(Schema::ArrayController& controller, std::size_t number, const Algorithm& algorithm) {
  // The number is the place in the reply, from 0, and becomes part of the attribute's name. It
  // isn't the type of the algorithm.
  const std::string name = std::string(names::ATTR_NAME_SSD_CACHING_ALGO) + std::to_string(number);
  controller.Publish(name + "_TYPE", algorithm.type);
  controller.Publish(name + "_BYTES_PER_CACHE_LINE", algorithm.bytes_per_line);
  controller.Publish(name + "_FIXED_HEADER_SIZE", algorithm.header_size);
  controller.Publish(name + "_DATAVOLS_PER_CACHEVOL", algorithm.volumes_per_cache);
  controller.Publish(name + "_MAXCACHEVOL_BITS", algorithm.cache_bits);
  controller.Publish(name + "_MAXDATAVOL_BITS", algorithm.volume_bits);
}

// Reads the flags that publishLUCacheSupport has published before, largest first. 64 is what
// remains when neither larger size is supported.
std::uint64_t longest_line_kib(const Schema::ArrayController& controller) {
  return controller.hasAttributeAndIsTrue(names::ATTR_NAME_SSD_CACHING_256KB_CACHE_LINE_SUPPORTED)   ? 256
         : controller.hasAttributeAndIsTrue(names::ATTR_NAME_SSD_CACHING_128KB_CACHE_LINE_SUPPORTED) ? 128
                                                                                                     : 64;
}

void publish_volume_limits(Schema::ArrayController& controller, const std::vector<Algorithm>& algorithms) {
  // In KiB: 16 << 20 is 16777216 KiB, or 16 GiB.
  constexpr std::uint64_t smallest_volume_kib = 16 << 20;
  controller.Publish(names::ATTR_NAME_SSD_CACHING_MIN_CACHEABLE_DATA_VOLUME_SIZE_KB, smallest_volume_kib);
  // The version is compared as the published text. Version 1 looks for the algorithm of type 2,
  // any other version for type 1.
  const std::uint8_t type = controller.hasAttributeAndIs(names::ATTR_NAME_SSD_CACHING_VERSION, "1") ? 2 : 1;
  const auto used = std::ranges::find(algorithms, type, &Algorithm::type);
  // Without a matching algorithm, or with one of 0 bits, no largest size is published, while the
  // smallest is there regardless. Halving turns blocks into KiB.
  if (used != algorithms.end() && used->volume_bits != 0)
    controller.Publish(names::ATTR_NAME_SSD_CACHING_MAX_CACHEABLE_DATA_VOLUME_SIZE_KB,
                       largest_cached_volume(longest_line_kib(controller), used->volume_bits) / 2);
}

}  // namespace

void publishLUCacheSupport(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  if (!controller.support.isKestroArrayMode) return;
  // Both the program's own mask and the controller have to allow it.
  const bool supported = Interface::StorageMod::GlobalCapabilityMaskClass::m_KestroCacheSupport &&
                         replies.supports(bit<&Page::bFlags, 5>, bit<&Identify::pbFeaturesSupported, 48>);
  controller.PublishFlag(names::ATTR_NAME_SSD_CACHING_SUPPORTED, supported);
  controller.PublishFlag(names::ATTR_NAME_SSD_CACHING_ENABLED, supported);
  // Nothing below is published or renewed for a controller without support, so the two flags above
  // have to be set before this.
  if (!supported) return;

  const Page page = replies.page<Page>();
  // The page's length leaves out its header, so that is added. A field counts as reached when its
  // first byte lies within the page.
  const auto reaches = [&](std::size_t offset) {
    return page.PageHeader.wPageLength + sizeof page.PageHeader > offset;
  };
  // A page that ends before this field gives version 0 instead of whatever the field holds.
  const std::uint8_t told_version = reaches(offsetof(Page, bLUCacheVersion)) ? page.bLUCacheVersion : std::uint8_t{0};
  controller.Publish(names::ATTR_NAME_SSD_CACHING_VERSION,
                     replies.senseFeatureSupported ? told_version : version_in(replies.identify));
  publish(replies, flags);
  // One field decides for all the sizes: if the page doesn't reach the least stripe size, the
  // usual values replace the whole set, so told and assumed sizes are never mixed.
  Core::publish(controller, reaches(offsetof(Page, dwMinStripeSize)) ? page : usual_sizes(), sizes);

  // A missing answer isn't a failure of the operation. The memory attributes aren't published
  // then, and the list of algorithms is empty.
  const auto memory = ask<SenseControllerCacheRamInfoTrait>(controller);
  if (memory) Core::publish(controller, *memory, memory_rules);
  const auto algorithms = algorithms_of(memory);
  for (std::size_t number = 0; number < algorithms.size(); ++number)
    publish_algorithm(controller, number, algorithms[number]);
  // Has to be last, as it reads back the version and the line sizes published above.
  publish_volume_limits(controller, algorithms);
}

}  // namespace Operations
