/*
 * Checks which image in a folder is chosen for a device and which version an image's name gives.
 * Images are told apart by name alone: name_of writes records in hex, the finder reads a folder of
 * empty files with such names, and its index operator returns the full path of the best fit or an
 * empty string.
 */
#include "engine/xml/firmware_image_finder.hpp"

#include <gtest/gtest.h>

#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"
#include "tests/support/hardware.hpp"
#include "tests/support/temporary_folder.hpp"

using KestroComponent::FirmwareImageFinder;

namespace {

/// The name of an image with these records.
std::string name_of(const std::vector<std::string>& records) {
  std::string name;
  for (const std::string& record : records) {
    // Each record becomes the hex digits of its characters and ends in 00, so v1 gives 763100. The
    // extension is in capitals, which the finder must accept too.
    for (const char c : record) name += Extensions::Number::toHex(c);
    name += "00";
  }
  return name + ".BIN";
}

TEST(FirmwareImageFinder, FindsTheImageThatFitsBest) {
  Hardware hardware;
  hardware.add("PD", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE, {{names::ATTR_NAME_DRIVE_MODEL, "QN XY100"}});
  hardware.add("SEP", names::ATTR_VALUE_TYPE_SEP, {{names::ATTR_NAME_PRODUCT_ID, "XY100"}});
  const hal::FlashDevice::Disk drive("PD", &hardware);
  const hal::FlashDevice::SEP processor("SEP", &hardware);

  const std::string own = name_of({"tdisk", "iXY100", "vA1B2"}), other = name_of({"tdisk", "iXY200"});
  const std::string any = name_of({"tdisk", "vA1B2"}), controllers = name_of({"tctrl", "iXY100"});
  // An image for the drive's own model beats one that names no model, and one for another model or
  // type is passed over. An image alone in its folder is taken for any device, even if its type
  // differs or its name has no records. Two unsuitable ones give nothing.
  const struct {
    std::vector<std::string> files;
    std::string for_drive, for_processor;
  } cases[] = {
      {{}, "", ""},
      {{other, controllers, any, own, "readme.txt", "a.bin.old"}, own, ""},
      {{other, any, controllers}, any, ""},
      {{other, controllers}, "", ""},
      {{controllers, "readme.txt"}, controllers, controllers},
      {{"zzzz.lod"}, "zzzz.lod", "zzzz.lod"},
  };
  for (const auto& [files, for_drive, for_processor] : cases) {
    const TemporaryFolder folder;
    for (const std::string& file : files)
      FileManager::FileHandler(folder / file, FileManager::FileHandler::Mode::write);
    const FirmwareImageFinder finder(folder.path());
    EXPECT_EQ(finder[drive], for_drive.empty() ? "" : folder / for_drive);
    EXPECT_EQ(finder[processor], for_processor.empty() ? "" : folder / for_processor);
  }
}

TEST(FirmwareImageFinder, ReadsTheVersionOfAName) {
  // The dot in the folder's name must not be taken for the start of the extension.
  EXPECT_EQ(FirmwareImageFinder::getImageVersion("a.b/746469736b0069585931303000764131423200.bin"), "A1B2");
  // Two version records: the last one counts, and the single digit left over at the end is
  // ignored.
  EXPECT_EQ(FirmwareImageFinder::getImageVersion("0076410000764232"
                                                 "7"),
            "B2")
      << "the second one, not ended";
  EXPECT_EQ(FirmwareImageFinder::getImageVersion("firmware.bin"), "");
  EXPECT_EQ(FirmwareImageFinder::getImageVersion(""), "");
}

}  // namespace
