// What marks and overwrites the partitions of a logical drive. Whatever else its blocks hold stays as it is.
#include "storage/service/partition_tables.hpp"

#include <ranges>

#include "storage/core/relatives.hpp"
#include "storage/schema/array_controller.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using simulator::Blocks;
using simulator::Fault;
using Configuration = payload::LOGICAL_DRIVE_CONFIG;

/// How long its blocks are, and the driver of its controller. That of the older ones has the controller write them.
using Kind = std::pair<std::size_t, std::string>;

struct PartitionedDrive : testing::TestWithParam<Kind> {
  const std::size_t size = GetParam().first;
  const Machine machine{"controller driver=" + GetParam().second, "sas-drive blocks=" + std::to_string(size),
                        "logical-drive", "logical-drive"};
  const std::shared_ptr<Schema::ModRoot> root = told::read(machine);
  const std::size_t before_test = machine->traffic.log().size();
  Schema::LogicalDrive& drive = *Core::findDown<Schema::LogicalDrive>(*root).at(0);
  Blocks& blocks = machine->device<simulator::LogicalDrive>("logical-drive").blocks;

  /// A block of sevens with a text in it.
  void put(std::uint64_t lba, std::size_t place, std::string_view text) {
    blocks[lba].assign(size, 7);
    std::ranges::copy(text, &blocks[lba][place]);
  }
  std::string text(std::uint64_t lba, std::size_t place, std::size_t length) {
    return {reinterpret_cast<const char*>(&blocks.at(lba).at(place)), length};
  }
  std::ptrdiff_t writes() const {
    const auto log = machine->traffic.log();
    return std::ranges::count_if(log | std::views::drop(before_test), [](const auto& each) { return each.sent != 0; });
  }
};
INSTANTIATE_TEST_SUITE_P(Blocks, PartitionedDrive,
                         testing::Values(Kind{512, "native"}, Kind{4096, "native"}, Kind{512, "aacraid"}));

TEST_P(PartitionedDrive, LosesItsBootRecordAndGetsItBack) {
  put(0, size - 2, "\x55\xAA");
  const Blocks before = blocks;
  EXPECT_TRUE(Schema::HasMBR(drive));
  EXPECT_TRUE(Schema::DeleteMBR(drive));
  EXPECT_EQ(text(0, size - 3, 3), "\x07\xDE\xAD");
  EXPECT_FALSE(Schema::HasMBR(drive));
  EXPECT_FALSE(Schema::DeleteMBR(drive)) << "it has none any more";
  EXPECT_EQ(writes(), 1);
  EXPECT_TRUE(Schema::RestoreMBR(drive));
  EXPECT_EQ(blocks, before);

  put(0, size - 4, "\x55\xAA");  // as the record of shorter blocks ends
  EXPECT_FALSE(Schema::DeleteMBR(drive));
  EXPECT_FALSE(Schema::RestoreMBR(drive));
  drive.Receive(names::ATTR_NAME_BLOCK_SIZE, "1");
  EXPECT_FALSE(Schema::DeleteMBR(drive));
  EXPECT_EQ(writes(), 2);
}

TEST_P(PartitionedDrive, LosesTheHeadersOfItsPartitionTableAndGetsThemBack) {
  constexpr std::string_view header = "EFI PART", deleted = "DEADDEAD";
  constexpr std::uint64_t second = 0x1'0000'0000;
  const auto put_headers = [&](std::uint64_t told, std::string_view at_the_end) {
    put(1, 0, header);
    std::ranges::copy(bytes_of(le64(told)), &blocks[1][32]);
    put(second, 0, at_the_end);
  };
  const struct {
    std::uint64_t told;
    std::string_view atTheEnd;
    std::vector<std::uint64_t> marked;
  } cases[] = {{second, header, {1, second}}, {second, "EFI part", {1}}, {0, header, {1}}};
  for (const auto& [told, at_the_end, marked] : cases) {
    put_headers(told, at_the_end);
    const Blocks before = blocks;
    EXPECT_EQ(Schema::DeleteGPT(drive), marked);
    EXPECT_EQ(text(1, 0, 8), deleted);
    EXPECT_EQ(text(second, 0, 8), marked.size() == 2 ? deleted : at_the_end);
    EXPECT_TRUE(Schema::DeleteGPT(drive).empty());
    EXPECT_TRUE(Schema::RestoreGPT(drive, marked));
    EXPECT_EQ(blocks, before);

    EXPECT_TRUE(Schema::ZeroGPT(drive));
    EXPECT_EQ(blocks[1], simulator::Bytes(size));
    EXPECT_EQ(blocks[second] == simulator::Bytes(size), marked.size() == 2);
  }

  put_headers(second, header);
  machine->traffic.disturb(Fault::cut_short, simulator::any_command(), 2);
  EXPECT_TRUE(Schema::DeleteGPT(drive).empty());
  EXPECT_FALSE(Schema::ZeroGPT(drive));
  EXPECT_EQ(text(1, 0, 8), header) << "what can't be read isn't written";
}

TEST_P(PartitionedDrive, IsChangedByItsControllerToo) {
  auto& controller = dynamic_cast<Schema::ArrayController&>(*root->children().at(0));
  const Configuration configuration{.dwSignature = 0x01020304, .wBlockSize = static_cast<std::uint16_t>(size)};
  const auto sign = [&](bool by_bytes) {
    return Schema::SetMBRSignatureIfZero(controller, 0, by_bytes, configuration);
  };
  for (const bool by_bytes : {false, true}) {
    put(0, 440, std::string_view("\0\0\0\0", 4));
    EXPECT_TRUE(sign(by_bytes));
    EXPECT_EQ(text(0, 439, 6), "\7\1\2\3\4\7");
    EXPECT_EQ(record_at<be16>(machine->traffic.log().back().block, 7), by_bytes ? size : 1);
  }
  const auto before = writes();
  EXPECT_TRUE(sign(false)) << "it has a signature";
  EXPECT_FALSE(Schema::ZeroMBR(controller, 0, {.wBlockSize = 520}));
  machine->traffic.disturb(Fault::not_ready, simulator::bmic(0x20));
  EXPECT_FALSE(Schema::ZeroMBR(controller, 0, configuration)) << "the question isn't repeated";
  machine->traffic.disturb(Fault::cut_short, simulator::bmic(0x20));
  EXPECT_FALSE(sign(false)) << "what didn't come would be overwritten";
  EXPECT_EQ(writes(), before);

  EXPECT_TRUE(Schema::ZeroMBR(controller, 0, configuration));
  EXPECT_EQ(blocks[0], simulator::Bytes(size));
  EXPECT_TRUE(machine->device<simulator::LogicalDrive>("logical-drive-2").blocks.empty());
}

}  // namespace
