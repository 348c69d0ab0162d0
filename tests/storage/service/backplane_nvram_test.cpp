// The memories of backplanes: which there are, what is written to them, and what is saved of them.
#include <fstream>

#include "tests/storage/flash/flashable.hpp"
#include "tests/support/temporary_folder.hpp"

namespace {

using namespace names;
using simulator::Fault;
using simulator::Passage;
using Texts = std::vector<std::string>;

constexpr std::string_view writing = OPERATION_WRITE_FLASH_NVRAM, saving = OPERATION_READ_NVRAM;

// The order of the members matters: controller and memories refer into the machine of found, and
// whole refers to image. The memories are those of the simulated controller itself, so a test can
// fill them beforehand or see what a write left there.
struct BackplaneNvram : testing::Test {
  std::string status(std::string_view operation, const Flashable::Arguments& arguments) const {
    return found.perform(controller, operation, arguments).getValueFor(ATTR_NAME_STATUS);
  }
  void set_family(std::string_view family) {
    controller.Publish(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY,
                       "ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_" + std::string(family));
  }

  const Flashable found{"controller\nenclosure\nenclosure\nsas-drive"};
  Schema::ArrayController& controller = found.controller();
  std::map<std::uint8_t, std::array<std::uint8_t, 256>>& memories =
      found.machine->device<simulator::KestroArray>("controller").backplane_memories;
  const simulator::Bytes image = simulator::firmware_image("backplane", "2", 256);
  const host::ConstBytes whole{image};
};

TEST_F(BackplaneNvram, IsWrittenAndReadBack) {
  const auto write = [&](int number, host::ConstBytes bytes) {
    return status(writing, {{ATTR_NAME_BMIC_I2C_ID, number}, {ATTR_NAME_BUFFER_ADDRESS, bytes}});
  };
  EXPECT_EQ(write(4, whole), ATTR_VALUE_STATUS_SUCCESS);
  EXPECT_EQ(write(5, whole.first(10)), ATTR_VALUE_STATUS_SUCCESS) << "what follows isn't compared";
  // Each write (27) is followed by a read (26) of the same memory. The third byte is its number
  // and the last but one pair the length: 01 00 is 256 and 00 0A is 10. The read takes all 256
  // bytes even after a short write, and the first 10 are compared.
  EXPECT_EQ(found.sent(),
            (Texts{"controller 27 00 04 01 00 00 46 01 00 00", "controller 26 00 04 00 00 00 46 01 00 00",
                   "controller 27 00 05 01 00 00 46 00 0A 00", "controller 26 00 05 00 00 00 46 01 00 00"}));
  EXPECT_TRUE(std::ranges::equal(memories[4], image));

  // Each fault hits either the write or the read that follows, and both have to fail the
  // operation. A write that the controller ignores is noticed by the comparison alone.
  for (const Fault fault : {Fault::ignored, Fault::failed, Fault::refused})
    for (const int direction : {0x27, 0x26}) {
      if (fault == Fault::ignored && direction == 0x26) continue;
      // An image left from the round before would match and hide a write that was ignored.
      memories.clear();
      found.machine->traffic.disturb(
          fault, [=](const Passage& passage) { return passage.block[0] == direction && passage.block[6] == 0x46; });
      EXPECT_NE(write(4, whole), ATTR_VALUE_STATUS_SUCCESS) << static_cast<int>(fault) << ", " << direction;
    }
}

TEST_F(BackplaneNvram, IsSavedToAFile) {
  const TemporaryFolder folder;
  const std::string path = folder / "saved";
  // The old content is longer than the image. A failed save must leave all 1000 bytes, and a good
  // one must leave none of them behind the image.
  std::ofstream(path) << std::string(1000, 'x');
  std::ranges::copy(image, memories[4].begin());
  const auto save = [&](const std::string& file) {
    return found.perform(controller, saving, {{ATTR_NAME_BMIC_I2C_ID, 4}, {ATTR_NAME_OUTPUT_FILE_NAME, file}});
  };
  const auto content = [&] {
    std::ifstream file(path, std::ios::binary);
    return simulator::Bytes(std::istreambuf_iterator<char>(file), {});
  };
  // The memory has to be read in full before the file is opened for writing, or a failed or short
  // read would already have emptied it.
  for (const Fault fault : {Fault::failed, Fault::cut_short}) {
    found.machine->traffic.disturb(fault, simulator::bmic(0x46));
    EXPECT_FALSE(save(path));
    EXPECT_EQ(content().size(), 1000) << "it is left alone when there is nothing to save";
  }
  EXPECT_TRUE(save(path));
  EXPECT_EQ(content(), image);

  EXPECT_TRUE(save("")) << "no file is asked for";
  // The first path fails when it is opened. /dev/full opens well and refuses the data afterwards,
  // so errors of the writing itself have to be noticed too.
  for (const auto& [file, error] : {std::pair(folder / "no/folder", ENOENT), {"/dev/full", ENOSPC}}) {
    const Core::OperationReturn result = save(file);
    EXPECT_EQ(result.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_FAILURE) << file;
    EXPECT_EQ(result.getValueFor(ATTR_NAME_OPERATION_FAILURE_REASON_ERRNO), std::to_string(error)) << file;
  }
}

TEST_F(BackplaneNvram, HasANumberThatTheControllerKnows) {
  const auto invalid = ATTR_VALUE_STATUS_ARGUMENT_INVALID, missing = ATTR_VALUE_STATUS_ARGUMENT_MISSING,
             success = ATTR_VALUE_STATUS_SUCCESS;
  // The firmware family decides which numbers are valid, and writing can differ from saving:
  // CRENSHOLM saves 8 but doesn't write it. 264 would become 8 if it were cut to a byte, so the
  // range has to be checked before the number is narrowed.
  const struct {
    const char *family, *number;
    std::string_view write, save;
  } cases[] = {{"OKRALUN", "1", invalid, invalid},   {"OKRALUN", "8", success, success},
               {"CRENSHOLM", "1", success, success}, {"CRENSHOLM", "8", invalid, success},
               {"OKRALUN", "257", invalid, invalid}, {"CRENSHOLM", "264", invalid, invalid},
               {"ZANTRO", "four", invalid, invalid}, {"ZANTRO", "", invalid, invalid}};
  for (const auto& [family, number, write, save] : cases) {
    set_family(family);
    memories.clear();
    EXPECT_EQ(status(writing, {{ATTR_NAME_BMIC_I2C_ID, number}, {ATTR_NAME_BUFFER_ADDRESS, whole}}), write) << number;
    // The simulator makes an entry for a memory that is written, so an empty map shows that a
    // refused number never reached the controller.
    EXPECT_EQ(memories.size(), write == success ? 1 : 0);
    EXPECT_EQ(status(saving, {{ATTR_NAME_BMIC_I2C_ID, number}, {ATTR_NAME_OUTPUT_FILE_NAME, ""}}), save) << number;
  }
  // An argument that is absent gets another status than one with a bad value. The file name may be
  // empty, as above, but it has to be there.
  EXPECT_EQ(status(writing, {{ATTR_NAME_BUFFER_ADDRESS, whole}}), missing);
  EXPECT_EQ(status(saving, {{ATTR_NAME_OUTPUT_FILE_NAME, ""}}), missing);
  EXPECT_EQ(status(saving, {{ATTR_NAME_BMIC_I2C_ID, 4}}), missing);
}

TEST_F(BackplaneNvram, IsOfferedWhereThereIsOne) {
  // Gives the offered numbers, each with a blank after it, or the reason for refusal if the
  // capability has no children. The numbers hang below the last of the children.
  const auto numbers = [&](std::string_view operation) {
    std::string text;
    const Core::Capability tree = Core::DeviceOperation(operation).getCapability(controller);
    if (tree.children().empty()) return tree.getValueFor(ATTR_NAME_UNAVAILABLE_REASON);
    for (const Core::Capability& value : tree.children().back().children())
      text += value.getValueFor(ATTR_NAME_BMIC_I2C_ID) + " ";
    return text;
  };
  const std::string none(ATTR_VALUE_UNAVAILABLE_REASON_NVRAM_NOT_FOUND),
      unsupported(ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED);
  set_family("ZANTRO");
  EXPECT_EQ(numbers(writing), "1 4 5 8 ");
  EXPECT_EQ(numbers(saving), "1 4 5 ");
  EXPECT_EQ(refusal(controller, writing), "");
  // An enclosure without bays loses its number, here the 4 of the first one.
  found.machine->device<simulator::Enclosure>("enclosure").tells = [](auto& box) { box.bBayCount = 0; };
  EXPECT_EQ(numbers(saving), "1 5 ");
  found.machine->device<simulator::Enclosure>("enclosure-2").tells = [](auto& box) { box.bBayCount = 0; };
  set_family("OKRALUN");
  // For this family 8 can still be written. It isn't offered for saving, although the test above
  // shows that a save with it is accepted.
  EXPECT_EQ(numbers(writing), "8 ");
  EXPECT_EQ(refusal(controller, saving), none);
  set_family("ARDENVIK");
  EXPECT_EQ(numbers(writing), none);
  EXPECT_EQ(refusal(controller, writing), none);
  // Old firmware is reported ahead of the missing memories, so the reason changes although there
  // is still nothing to save.
  controller.Publish(ATTR_NAME_FIRMWARE_VERSION, "0.01");
  EXPECT_EQ(refusal(controller, saving), ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE);
  // The old firmware version is still published, so this shows that an unsupported family is
  // reported before it.
  set_family("QUORTEL");
  EXPECT_EQ(refusal(controller, writing), unsupported);
  EXPECT_EQ(refusal(controller, saving), unsupported);
}

}  // namespace
