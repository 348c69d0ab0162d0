// What holds for every operation that takes an image: it changes nothing unless it has a whole one that fits.
#include <filesystem>
#include <fstream>

#include "tests/storage/flash/flashable.hpp"
#include "tests/support/temporary_folder.hpp"

namespace {

using namespace names;
using Image = host::ConstBytes;

TEST(ImageArguments, AreJudgedBeforeAnythingIsWritten) {
  const Flashable found;
  auto& controller = found.controller();
  auto& processor = found.the<Schema::SEP>();
  auto& drive = found.the<Schema::PhysicalDrive>();
  auto& tape = found.the<Schema::TapeDrive>();
  auto& enclosure = found.the<Schema::StorageEnclosure>();
  constexpr auto mode = ATTR_NAME_SCSI_WRITE_BUFFER_MODE, piece = ATTR_NAME_SCSI_WRITE_TRANSFER_SIZE;
  constexpr std::size_t by_length_field = 0xFFFF, by_offset_field = 1 << 24;
  const struct {
    Core::Device& device;
    std::string_view operation;
    std::size_t longest;
    Flashable::Arguments others = {};
  } cases[] = {
      {controller, OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE, 0xFFFF * 16384},
      {controller, OPERATION_WRITE_FLASH_NVRAM, by_length_field, {{ATTR_NAME_BMIC_I2C_ID, 4}}},
      {controller, OPERATION_WRITE_FLASH_FBWC, by_length_field},
      {drive, OPERATION_WRITE_FLASH_DRIVE_KESTRO_CARRIER, by_length_field},
      {enclosure, OPERATION_WRITE_FLASH_BACKPLANE_PIC, by_length_field},
      {drive, OPERATION_WRITE_FLASH_PHYSICAL_DRIVE, by_offset_field + 32768},
      {tape, OPERATION_WRITE_FLASH_TAPE_DRIVE, by_offset_field + 32768},
      {tape, OPERATION_WRITE_FLASH_TAPE_DRIVE, by_offset_field - 1, {{mode, 4}}},
      {processor, OPERATION_WRITE_FLASH_SES_FIRMWARE, by_offset_field + 4096, {{mode, 7}}},
      {processor, OPERATION_WRITE_FLASH_SES_FIRMWARE, by_offset_field - 1, {{mode, 5}, {piece, 0}}},
      {processor, OPERATION_WRITE_FLASH_SEP_FIRMWARE, 0},
  };
  const std::uint8_t byte = 0;  // nobody looks at the others
  for (const auto& [device, operation, longest, others] : cases) {
    const auto status = [&, &device = device, &operation = operation,
                         &others = others](std::optional<Core::AttributeValue> image) {
      Flashable::Arguments arguments = others;
      if (image) arguments.emplace_back(ATTR_NAME_BUFFER_ADDRESS, *image);
      return found.perform(device, operation, arguments).getValueFor(ATTR_NAME_STATUS);
    };
    EXPECT_EQ(status({}), ATTR_VALUE_STATUS_ARGUMENT_MISSING) << operation;
    EXPECT_EQ(status(Image()), ATTR_VALUE_STATUS_ARGUMENT_INVALID) << operation;
    EXPECT_EQ(status(Image(static_cast<const std::uint8_t*>(nullptr), 512)), ATTR_VALUE_STATUS_ARGUMENT_INVALID)
        << operation;
    EXPECT_EQ(status("4096"), ATTR_VALUE_STATUS_ARGUMENT_INVALID) << operation;
    if (longest != 0) {
      EXPECT_EQ(status(Image(&byte, longest + 1)), ATTR_VALUE_STATUS_ARGUMENT_INVALID) << operation;
    }
    for (const std::string& command : found.sent()) EXPECT_TRUE(command.starts_with("controller 26")) << operation;
  }
}

/// There isn't so much memory.
TEST(ImageArguments, NameFilesThatAreReadOnlyWhenTheyFit) {
  const TemporaryFolder folder;
  const std::string path = folder / "image";
  std::ofstream(path).close();
  std::filesystem::resize_file(path, std::uintmax_t{1} << 42);
  const Flashable found;
  auto& controller = found.controller();
  auto& processor = found.the<Schema::SEP>();
  const struct {
    Core::Device& device;
    std::string_view operation;
    Flashable::Arguments arguments = {};
  } cases[] = {{controller, OPERATION_WRITE_FLASH_ARRAY_CONTROLLER_FIRMWARE},
               {controller, OPERATION_WRITE_FLASH_FBWC},
               {controller, OPERATION_WRITE_FLASH_SEP_FIRMWARE, {{ATTR_NAME_UNIQUE_ID, processor.toString()}}},
               {processor, OPERATION_WRITE_FLASH_SEP_FIRMWARE}};
  for (const auto& [device, operation, others] : cases) {
    Flashable::Arguments arguments = others;
    arguments.emplace_back(ATTR_NAME_FIRMWARE_FILE_NAME, path);
    const Core::OperationReturn result = found.perform(device, operation, arguments);
    EXPECT_EQ(result.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_ARGUMENT_INVALID) << operation;
    EXPECT_EQ(result.getValueFor(ATTR_NAME_ARGUMENT_NAME), ATTR_NAME_FIRMWARE_FILE_NAME) << operation;
  }
  EXPECT_EQ(found.sent(), std::vector<std::string>());
}

TEST(ImageArguments, ChooseModesThatTheDeviceHas) {
  const Flashable found;
  const simulator::Bytes image(1000);
  constexpr auto mode = ATTR_NAME_SCSI_WRITE_BUFFER_MODE, piece = ATTR_NAME_SCSI_WRITE_TRANSFER_SIZE,
                 buffer = ATTR_NAME_SCSI_WRITE_BUFFER_ID;
  const Flashable::Arguments for_both[] = {{{mode, 3}},
                                           {{mode, 8}},
                                           {{mode, 7 + 256}},
                                           {{mode, "seven"}},
                                           {{mode, 7}, {piece, 0}},
                                           {{mode, 7}, {piece, -1}},
                                           {{mode, 7}, {buffer, 256}}};
  const auto expect_refusal = [&](Core::Device& device, std::string_view operation, Flashable::Arguments arguments,
                                  std::string_view status) {
    arguments.emplace_back(ATTR_NAME_BUFFER_ADDRESS, Image(image));
    EXPECT_EQ(found.perform(device, operation, arguments).getValueFor(ATTR_NAME_STATUS), status)
        << operation << " " << (arguments[0].second.toString());
  };
  auto& tape = found.the<Schema::TapeDrive>();
  auto& processor = found.the<Schema::SEP>();
  for (const auto& arguments : for_both) {
    expect_refusal(tape, OPERATION_WRITE_FLASH_TAPE_DRIVE, arguments, ATTR_VALUE_STATUS_ARGUMENT_INVALID);
    expect_refusal(processor, OPERATION_WRITE_FLASH_SES_FIRMWARE, arguments, ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  }
  expect_refusal(tape, OPERATION_WRITE_FLASH_TAPE_DRIVE, {{mode, 15}}, ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  expect_refusal(processor, OPERATION_WRITE_FLASH_SES_FIRMWARE, {}, ATTR_VALUE_STATUS_ARGUMENT_MISSING);
  EXPECT_EQ(found.sent(), std::vector<std::string>());
}

}  // namespace
