#include "storage/operations/marketing_blocks.hpp"

#include <algorithm>
#include <cstdint>

#include "base/attribute_names.hpp"
#include "base/text.hpp"

namespace Operations {

namespace {

constexpr struct {
  std::uint64_t actual, nominal;
} known_sizes[] = {
    // of drives with blocks of 512 bytes
    {644700, 675840},         {636508, 675840},         {1091000, 1126400},       {1082808, 1126400},
    {2051000, 2202010},       {2042808, 2202010},       {4110000, 4404020},       {8386000, 9017758},
    {8380080, 9017758},       {8377808, 9017758},       {8371888, 9017758},       {17765332, 19084088},
    {17765308, 19084088},     {71132960, 75497478},     {117210240, 125829120},   {117231408, 125829120},
    {143374738, 150994948},   {234441648, 251658240},   {286749488, 306184198},   {292968750, 314572800},
    {312581808, 335544320},   {488397168, 524288000},   {585937500, 629145600},   {585929308, 629145600},
    {781250000, 838860800},   {879097968, 943718400},   {976773168, 1048576000},  {1172123568, 1258291200},
    {1465149168, 1572864000}, {1953525168, 2147483648}, {3907029168, 4294967296}, {5860533168, 6442450944},
    {7814037168, 8589934592}};

/// Keeps one decimal of the size in GB, TB and so on, and takes that for GiB or TiB.
std::uint64_t nominal_blocks(std::uint64_t blocks, std::uint16_t block_size) {
  double size = static_cast<double>(blocks) * block_size, unit = 1;
  for (; size >= 1000; size /= 1000) unit *= 1024;
  const auto millionths = static_cast<std::uint64_t>(size * 1e6 + 0.5);  // what is less is noise
  const auto tenths = static_cast<double>(millionths / 100'000);
  constexpr double most = 0x1p62;  // no drive has as many
  return static_cast<std::uint64_t>(std::min(tenths / 10 * unit / block_size, most)) / 10 * 10 + 10;
}

}  // namespace

std::string marketingBlocksFor(const Core::AttributeSource& drive) {
  const auto blocks = leading_number<std::uint64_t>(drive.getValueFor(names::ATTR_NAME_TOTAL_BLOCKS));
  const auto block_size =
      drive.hasAttribute(names::ATTR_NAME_BLOCK_SIZE)
          ? static_cast<std::uint16_t>(leading_number<std::uint64_t>(drive.getValueFor(names::ATTR_NAME_BLOCK_SIZE)))
          : std::uint16_t{512};
  if (block_size == 0 || !drive.hasAttribute(names::ATTR_NAME_TOTAL_BLOCKS)) return "";
  for (const auto& [actual, nominal] : known_sizes)
    if (actual == blocks) return std::to_string(nominal);
  return std::to_string(nominal_blocks(blocks, block_size));
}

}  // namespace Operations
