// How large a drive is.
#include "storage/operations/marketing_blocks.hpp"
#include "storage/operations/read/drive/publishers.hpp"

namespace Operations {

void publishCapacity(const DriveReply& reply) {
  const auto& [drive, controller, s] = reply;
  const std::uint64_t block_size = s.wLogicalBlockSize, blocks = reply.totalBlocks();
  drive.Publish(names::ATTR_NAME_RIS_BLOCKS, s.dwReservedBlocks);
  drive.Publish(names::ATTR_NAME_RIS_KB, s.dwReservedBlocks * block_size / 1024);
  drive.Publish(names::ATTR_NAME_BLOCK_SIZE, block_size);
  drive.Publish(names::ATTR_NAME_TOTAL_BLOCKS, blocks);
  drive.Publish(names::ATTR_NAME_TOTAL_KB, blocks * block_size / 1024);
  drive.Publish(names::ATTR_NAME_MARKETING_BLOCKS, marketingBlocksFor(drive));
  drive.Publish(names::ATTR_NAME_NATIVE_BLOCK_SIZE,
                static_cast<std::uint32_t>(block_size << s.bLogicalBlocksPerPhysicalBlockExponent % 32));
}

}  // namespace Operations
