#include "storage/command/controller_command.hpp"

#include <gtest/gtest.h>

#include "base/attribute_names.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Texts = std::vector<std::string>;

/// A reply that says how long it is.
template <class Payload>
Answer telling(std::uint32_t length) {
  Payload reply{};
  reply.dwTotalStructureLength = length;
  return {.data = bytes_of(reply)};
}

TEST(ControllerCommand, AddressesWhatItIsAbout) {
  ScriptedDevice controller;
  SenseControllerCommand<SenseFeaturePagesTrait>()(controller);
  SenseControllerCommand<SenseBPDiscoveryProtocolGetCurrentTrait>(3)(controller);
  SensePhysicalDriveCommand<ExtendedDriveDataTrait>(0x0105)(controller);
  SensePhysicalDriveCommand<SenseMNPStatisticsTrait>(7)(controller);
  SenseLogicalDriveCommand<IdentifyLogicalDriveTrait>(300)(controller);
  SenseControllerCommand<SenseControllerCacheConfigStatisticsTrait>(2)(controller);
  SenseControllerCommand<SenseControllerCacheRamInfoTrait>()(controller);
  SetPhysicalDriveCommand<SetDeferredUpdateStatusTrait>(5, 300)(controller);
  SetPhysicalDriveCommand<WriteDeferredUpdateTrait>(Bytes(32768), {300, 2u << 16 | 1u << 8})(controller);
  NoTransferControllerCommand<FlashControllerFirmwareTrait>(2)(controller);
  const Texts expected{"2600FFFF000061020000",
                       "26000000000383006200",
                       "2600050000018400"
                       "1A01",
                       "260007000200A0020000",
                       "262C0000000010020001",
                       "260100010002C1020000",
                       "260100030000C1020000",
                       "27002C00000037000401",
                       "27002C02010036800001",
                       "270000000002F7000000"};
  EXPECT_EQ(controller.blocks(), expected);
  EXPECT_EQ(controller.sent[7].data, (Bytes{5, 0, 0, 0}));
}

TEST(ControllerCommand, LearnsHowLongRepliesAre) {
  using Bus = payload::SENSE_BUS_PARAMETERS;
  using Trait = SenseBusParametersTrait;
  const Machine machine{};
  ScriptedDevice controller;
  const auto lengths = [&](auto command, bool succeeds = true) {
    controller.sent.clear();
    EXPECT_EQ(command(controller), succeeds);
    EXPECT_EQ(command.result().bytes().size(), succeeds ? controller.sent.back().length : 0);
    std::vector<std::size_t> asked;
    for (const auto& sent : controller.sent) asked.push_back(sent.length);
    return asked;
  };
  using Lengths = std::vector<std::size_t>;

  // A reply that did not succeed teaches nothing.
  controller.answers = {{.commandStatus = 4}};
  EXPECT_EQ(lengths(SenseControllerCommand<Trait>(1), false), Lengths{1536});
  controller.answers = {Answer::check(6, 0x29), telling<Bus>(2048)};
  EXPECT_EQ(lengths(SenseControllerCommand<Trait>(1)), (Lengths{1536, 1536, 2048}));
  EXPECT_EQ(lengths(SenseControllerCommand<Trait>(2)), Lengths{2048});
  controller.answers = {telling<Bus>(3000)};
  EXPECT_EQ(lengths(SenseControllerCommand<Trait>(3)), (Lengths{2048, 3000}));

  // Nor does one that can't be fetched; and no more is asked for than a command block can.
  controller.answers = {telling<payload::ERASE_STATE>(1 << 20), {.sent = false}};
  EXPECT_EQ(lengths(SenseControllerCommand<SenseDriveEraseProgressTrait>(), false), (Lengths{1024, 0xFFFF}));
  controller.answers = {telling<payload::ERASE_STATE>(0)};
  EXPECT_EQ(lengths(SenseControllerCommand<SenseDriveEraseProgressTrait>()), Lengths{1024});

  // Only controllers that number many drives say how long replies about logical drives are.
  controller.answers = {telling<payload::LOGICAL_DRIVE_STATUS>(4096)};
  EXPECT_EQ(lengths(SenseLogicalDriveCommand<SenseLogicalDriveStatusTrait>(0)), Lengths{3584});
  controller.logicalUnits = 64;
  controller.answers = {telling<payload::LOGICAL_DRIVE_STATUS>(4096)};
  EXPECT_EQ(lengths(SenseLogicalDriveCommand<SenseLogicalDriveStatusTrait>(0)), (Lengths{3584, 4096}));
}

TEST(BmicCommand, RepeatsWhileTheControllerIsBusy) {
  const Machine machine{};
  struct {
    Answer answer;
    std::size_t sent;
  } const cases[] = {{Answer::check(6, 0x29), 61}, {Answer::check(2, 0x04), 61},
                     {Answer::check(5, 0x04), 61}, {Answer::check(5, 0x24), 1},
                     {{.commandStatus = 4}, 1},    {{.lowLevelStatus = 5, .sent = false}, 1}};
  for (const auto& [answer, sent] : cases) {
    ScriptedDevice controller;
    controller.answers.assign(100, answer);
    SenseControllerCommand<IdentifyControllerTrait> identify;
    EXPECT_FALSE(identify(controller));
    EXPECT_EQ(controller.sent.size(), sent);
    identify.SetNumMaxRetries(0);
    EXPECT_FALSE(identify(controller));
    EXPECT_EQ(controller.sent.size(), sent + 1);
  }
}

TEST(BmicCommand, WaitsInVainOnceAndOnceMoreToResumeWhatWasPaused) {
  const Machine machine{};
  ScriptedDevice controller;
  const auto times_sent = [&](BmicCommand&& command, std::deque<Answer> answers) {
    controller.answers = std::move(answers);
    controller.sent.clear();
    command(controller);
    return controller.sent.size();
  };
  using Pause = NoTransferControllerCommand<PauseBackgroundActivityTrait>;
  using Resume = NoTransferControllerCommand<ResumeBackgroundActivityTrait>;
  const std::deque<Answer> busy(100, Answer::check(2, 0x04)), back = {Answer::check(6, 0x29)};
  EXPECT_EQ(times_sent(Pause(), busy), 61);
  EXPECT_EQ(times_sent(Pause(), busy), 1);
  EXPECT_EQ(times_sent(Resume(), busy), 61);
  EXPECT_EQ(times_sent(Resume(), busy), 1);
  EXPECT_EQ(times_sent(Pause(), back), 2);
  EXPECT_EQ(times_sent(Pause(), busy), 61);
}

TEST(SCSIStatus, TellsSuccessFromFailure) {
  const std::string_view text = "ATTR_VALUE_STATUS_DEVICE_FLASH_ERROR";
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x2C, 0xFF, "replaced");
  SCSIStatus::AddStatusDescription(0xFF, 2, 5, 0x2C, 0xFF, text);
  Answer described = Answer::check(5, 0x2C, 3);
  described.commandStatus = 0xFF;
  SCSIStatus::AddStatusDescription(77, text);
  struct {
    Answer answer;
    bool succeeds;
    std::string_view description;
  } const cases[] = {
      {{}, true, names::ATTR_VALUE_STATUS_SUCCESS},
      {{.commandStatus = 2}, true, names::ATTR_VALUE_STATUS_SUCCESS},
      {{.commandStatus = 4}, false, names::ATTR_VALUE_STATUS_FAILURE},
      {{.sent = false}, false, names::ATTR_VALUE_STATUS_FAILURE},
      {{.commandStatus = 2, .sent = false}, false, names::ATTR_VALUE_STATUS_FAILURE},
      {{.lowLevelStatus = 5, .sent = false}, false, names::ATTR_VALUE_STATUS_COMMUNICATION_ERROR},
      {{.lowLevelStatus = 77, .sent = false}, false, text},
      {Answer::check(5, 0x2C), false, names::ATTR_VALUE_STATUS_FAILURE},
      {described, false, text},
  };
  for (const auto& [answer, succeeds, description] : cases) {
    ScriptedDevice device;
    device.answers = {answer};
    ScsiCommand command({0, 0, 0, 0, 0, 0});
    EXPECT_EQ(command(device), succeeds);
    EXPECT_EQ(command.statusDescription(), description);
  }
  SCSIStatus::RemoveStatusDescription(77);
  SCSIStatus::RemoveStatusDescription(0xFF, 2, 5, 0x2C, 0xFF);
  ScriptedDevice device;
  described.sense.key_specific = {0x80, 0x40, 1};
  device.answers = {{.lowLevelStatus = 77, .sent = false}, described};
  ScsiCommand command({0, 0, 0, 0, 0, 0});
  EXPECT_FALSE(command(device));
  EXPECT_EQ(command.statusDescription(), names::ATTR_VALUE_STATUS_COMMUNICATION_ERROR);
  EXPECT_FALSE(command(device));
  EXPECT_EQ(command.statusDescription(), names::ATTR_VALUE_STATUS_FAILURE);
  EXPECT_EQ(command.wSenseKeyInfo(), 0x4001);
}

}  // namespace
