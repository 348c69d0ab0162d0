// How large a logical drive is, and how its data lies on its drives.
#include "base/text.hpp"
#include "storage/operations/drive_extent.hpp"
#include "storage/operations/read/logical_drive/publishers.hpp"
#include "storage/schema/raid_layout.hpp"

namespace Operations {

namespace {

// Shared by the block count and the size in KB, so that the two agree.
constexpr auto useable_blocks = [](const Configuration& c) {
  return blocks_in(c.dwBlocksOnVolume, c.qwBigBlocksInLogicalDrive);
};
/// What lies on one drive before the data goes on on the next.
constexpr auto strip_kb = [](const Configuration& c) {
  // The first factor is widened before multiplying, so the product is formed in 64 bits. 128
  // blocks of 512 bytes give 64 KB; a remainder below 1 KB is dropped.
  return std::uint64_t{c.wDistributionBlocks} * c.wBlockSize / 1024;
};

constexpr Core::Rule<Configuration> rules[] = {
    {names::ATTR_NAME_HEADS, [](const Configuration& c) { return c.logicalDriveParamTable.bMaxHeads; }},
    {names::ATTR_NAME_SECTORS, [](const Configuration& c) { return c.logicalDriveParamTable.bSectorsPerTrack; }},
    {names::ATTR_NAME_CYLINDERS, [](const Configuration& c) { return c.logicalDriveParamTable.wMaxCylinders; }},
    {names::ATTR_NAME_BLOCK_SIZE, Core::as_number<&Configuration::wBlockSize>},
    {names::ATTR_NAME_USEABLE_BLOCKS, useable_blocks},
    {names::ATTR_NAME_VOLUME_SIZE_KB, [](const Configuration& c) { return useable_blocks(c) * c.wBlockSize / 1024; }},
    {names::ATTR_NAME_IS_BIG_LOGICAL_DRIVE, Core::as_mark<&Configuration::bKVTScratchPadLogicalDriveProperty, 0>},
    {names::ATTR_NAME_STRIPE_SIZE, Core::as_number<&Configuration::wDistributionBlocks>},
    {names::ATTR_NAME_STRIPE_SIZE_KB, strip_kb},
};

}  // namespace

// Offset, length and total are read again later: the progress of a rebuild is measured against the
// blocks per drive, and the halves of a split mirror are compared by offset and total.
void publishSizeInfo(Schema::LogicalDrive& drive, const Configuration& configuration) {
  Core::publish(drive, configuration, rules);
  const auto [offset, length] = extent_on_each_drive(drive, configuration);
  drive.Publish(names::ATTR_NAME_DATA_OFFSET, offset);
  drive.Publish(names::ATTR_NAME_BLOCKS_PER_DRIVE, length);
  // Counts the blocks on the assigned drives with parity and copies included: 4 drives with 1000
  // blocks each give 4000 at whatever RAID level.
  drive.Publish(names::ATTR_NAME_TOTAL_BLOCKS, length * configuration.wAssignedDrives);

  const auto array = Core::findUp<Schema::Array>(drive);
  // Without an array both values below are 0, and the logical drive counts as aligned.
  const auto of_array = [&](std::string_view attribute) {
    return array ? leading_number<std::uint64_t>(array->getValueFor(attribute)) : 0;
  };
  // With blocks of 512 bytes and an offset of 2048 the data starts at 1048576, which an alignment
  // of 262144 divides without remainder.
  const std::uint64_t alignment = of_array(names::ATTR_NAME_ALIGNMENT_SIZE),
                      start = of_array(names::ATTR_NAME_PHYSICAL_DRIVE_BLOCK_SIZE) * offset;
  // The test for 0 has to come first, as it keeps the remainder from dividing by zero.
  drive.PublishFlag(names::ATTR_NAME_ALIGNED, alignment == 0 || start % alignment == 0);
}

void publishStripeInfo(Schema::LogicalDrive& drive, const Configuration& configuration) {
  const Schema::RaidLayout layout = Schema::layoutOf(drive);
  // With a multiplier of 3 and strips of 128 blocks of 512 bytes, the full stripe is 384 blocks or
  // 192 KB.
  const std::uint64_t strips = Schema::CalcUserFullStripeMultiplier(layout);
  drive.Publish(names::ATTR_NAME_STRIPE_SIZE_FULL_VOLUME, strips * configuration.wDistributionBlocks);
  drive.Publish(names::ATTR_NAME_STRIPE_SIZE_FULL_VOLUME_KB, strips * strip_kb(configuration));

  // The flag is cleared ahead of the early return, so that its absence means that nothing could be
  // said, which differs from false.
  drive.Clear(names::ATTR_NAME_STRIPE_SIZE_TOO_LARGE_FOR_TRANSFORM);
  const auto controller = Core::findUp<Schema::ArrayController>(drive);
  const bool is_cache = Core::bit<&Configuration::bKVTScratchPadLogicalDriveProperty, 2>(configuration);
  if (!controller || is_cache) return;
  const auto memory_kb =
      leading_number<std::uint64_t>(controller->getValueFor(names::ATTR_NAME_TRANSFORMATION_CACHE_SIZE_KB));
  // A cache size of 0 counts as not known. A stripe exactly as large as the cache still fits: 4096
  // KB against 16 times 256 KB gives false.
  if (memory_kb != 0)
    drive.PublishFlag(names::ATTR_NAME_STRIPE_SIZE_TOO_LARGE_FOR_TRANSFORM,
                      memory_kb < Schema::CalcTransformationStripeMultiplier(layout) * strip_kb(configuration));
}

}  // namespace Operations
