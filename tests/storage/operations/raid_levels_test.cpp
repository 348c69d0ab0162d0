// Which logical drives a controller offers to make.
#include "storage/core/device_operation.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using namespace told;

/// Each RAID level with the sizes that a stripe can have, in blocks. The usual one has a star.
std::string offered(std::string_view settings, const Told& told, const std::function<void(Core::Device&)>& change) {
  const Machine machine{"controller " + std::string(settings)};
  const auto root = read(machine, told);
  Core::Device& controller = *root->children().front();
  // Runs after the reading because it changes attributes in the tree, which the reading itself
  // would set. What the controller tells must be changed before that, through told. An empty
  // function has to be skipped, as calling it would throw.
  if (change) change(controller);
  const Core::Capability offer = Core::DeviceOperation(OPERATION_READ_ARRAY_CONTROLLER_INFO).getCapability(controller);
  std::string text;
  for (const Core::Capability& levels : offer.children())
    for (const Core::Capability& level : levels.children()) {
      // The size of the literal includes its terminator, hence the minus 1: 16 letters are cut
      // off, and ATTR_VALUE_RAID_1ADM becomes 1ADM.
      text += (text.empty() ? "" : ", ") + level.getValueFor(ATTR_NAME_RAID).substr(sizeof "ATTR_VALUE_RAID_" - 1);
      // The sizes hang one step deeper, below the first child of a level. That child must be there
      // even when no size is offered.
      for (const Core::Capability& size : level.children().front().children())
        text += " " + size.getValueFor(ATTR_NAME_STRIPE_SIZE) +
                (size.hasAttributeAndIsTrue(ATTR_NAME_DEFAULT_VALUE) ? "*" : "");
    }
  return text;
}

TEST(RaidLevels, AreOfferedWithTheSizesOfAStripe) {
  const auto takes = [](std::uint16_t plain, std::uint16_t raid5, std::uint16_t raid6) {
    return [=](KestroArray& c) {
      identity(c).wMaximumRAID01StripeSize = plain;
      identity(c).wMaximumRAID45StripeSize = raid5;
      identity(c).wMaximumRAID6StripeSize = raid6;
      identity(c).dwYetMoreControllerFlags = 1;  // no parity
    };
  };
  const auto takes_from = [](std::uint16_t least) {
    return [=](Core::Device& controller) {
      controller.PublishFlag(ATTR_NAME_MIN_STRIP_SIZE_SUPPORTED, true);
      controller.Publish(ATTR_NAME_MIN_RAID_0_1_STRIP_SIZE, least);
    };
  };
  // Sizes double from the least one up to the greatest that the controller takes, but not beyond
  // 2048: 4096 from 512 gives 512, 1024 and 2048. Without a least size they start at 16, so a
  // limit of 24 leaves 16 alone. A least size of 0 could never grow by doubling, and the levels
  // are then offered without sizes.
  const struct {
    std::string_view settings;
    Told told;
    std::function<void(Core::Device&)> change;
    std::string_view offer;
  } cases[] = {
      {"", takes(4096, 0, 0), takes_from(512), "0 512* 1024 2048, 1 512* 1024 2048, 10 512* 1024 2048"},
      {"", takes(24, 0, 0), {}, "0 16, 1 16, 10 16"},
      {"", takes(4, 0, 0), takes_from(1), "0 1 2 4, 1 1 2 4, 10 1 2 4"},
      {"", takes(512, 0, 0), takes_from(0), "0, 1, 10"},
      {"",
       [&](KestroArray& c) {
         // Has to come first, because it also sets the flag for no parity, which the next line
         // takes back so that 5, 6, 50 and 60 are offered.
         takes(16, 32, 4096)(c);
         identity(c).dwYetMoreControllerFlags = 0;
         identity(c).pbFeaturesSupported[5] = 2;
       },
       [](Core::Device& controller) {
         controller.PublishFlag(ATTR_NAME_IS_QRV_SUPPORTED, true);
         controller.PublishFlag(ATTR_NAME_MIN_STRIP_SIZE_SUPPORTED, true);
         controller.Publish(ATTR_NAME_MIN_RAID_0_1_STRIP_SIZE, 16);
         controller.Publish(ATTR_NAME_MIN_PARITY_STRIP_SIZE, 32);
       },
       "0 16, 1 16, 1ADM 16, 10 16, 10ADM 16, 5 32, 6 32 64 128 256 512* 1024 2048, 50 32, "
       "60 32 64 128 256 512* 1024 2048"},
      {"pci=103C:3230:103C:3225",
       {},
       {},
       "0 16 32 64 128 256* 512, 1 16 32 64 128 256* 512, 10 16 32 64 128 256* 512, 5 16 32 64 128* 256 512, "
       "50 16 32* 64 128 256 512, 60 16 32* 64 128 256 512"},
      {"pci=103C:3230:103C:330B",
       {},
       {},
       "0 16 32 64 128 256* 512, 1 16 32 64 128 256* 512, 10 16 32 64 128 256* 512, 5 16 32* 64 128, "
       "50 16 32* 64 128, 60 16 32* 64 128"},
      {"",
       [](KestroArray& c) {  // passes its drives on
         // All three values belong to a controller in this mode, and no level at all may be
         // offered for it.
         identity(c).dwYetMoreControllerFlags = 1 << 20;
         identity(c).dwFixedStructureLength = 1024;
         identity(c).bCurrentControllerMode = 1;
       },
       {},
       ""},
  };
  for (const auto& [settings, told, change, offer] : cases) EXPECT_EQ(offered(settings, told, change), offer);
}

}  // namespace
