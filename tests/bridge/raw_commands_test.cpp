// What reaches a device for each of the engine's own commands, and what becomes of its answers.
#include <gtest/gtest.h>

#include "base/sense_data.hpp"
#include "storage/schema/mod_root.hpp"
#include "tests/bridge/storage_log.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Texts = std::vector<std::string>;

/// A drive that reports sense data although all went well.
struct Drive : ScriptedTreeDevice {
  using ScriptedTreeDevice::ScriptedTreeDevice;
  Bytes sense;
  std::size_t longest = 1 << 20;  ///< of the data of an ATA command: it waits for the rest of a longer one

  bool sendSCSICommand(ScsiCommand& command) override {
    const bool arrived = ScriptedDevice::sendSCSICommand(command);
    std::ranges::copy(sense, command.Request().sense.begin());
    return arrived;
  }
  bool sendATACommand(ATACommand& command) override {
    const bool arrived = ScriptedDevice::sendATACommand(command);
    const bool waits = command.Request().data.size() > longest;
    std::ranges::copy(waits ? Bytes{0, 0, 0, 0, 0, 0, 0x58} : sense, command.Request().sense.begin());
    return arrived && !waits;
  }
};

/// A drive behind a controller or a host bus adapter.
class RawCommands : public testing::Test {
 protected:
  void put_behind(std::string_view parent_type, std::string_view adapter, std::string_view drive_type) {
    Core::Device& root = *Core::DeviceFactory::pRoot();
    root.Reset();
    controller = std::make_shared<ScriptedTreeDevice>(parent_type, "C");
    drive = std::make_shared<Drive>(drive_type, "D");
    root.receive(controller);
    controller->receive(drive);
    controller->Publish(names::ATTR_NAME_ADAPTER_TYPE, adapter);
    drive->Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
    drive->Publish(names::ATTR_NAME_DEVICE_NUMBER, 0x1234);
    for (const char* id : {"C", "D"}) storage->refresh(id);
  }
  void put_behind_controller() {
    put_behind(names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, names::ATTR_VALUE_ADAPTER_TYPE_KESTRO_ARRAY,
               names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE);
  }

  const Machine machine{};
  StorageLog log;
  const std::shared_ptr<hal::StorageApiInterface> storage = hal::open_storage(&log);
  std::shared_ptr<ScriptedTreeDevice> controller;
  std::shared_ptr<Drive> drive;
};

const Answer rejected = Answer::check(5, 0x24), lost{.commandStatus = 0x0B};

TEST_F(RawCommands, SendImagesInSegments) {
  put_behind_controller();
  const Texts three = {"3B070000000000800000", "3B070000800000800000", "3B070001000000117000"};
  const Texts deferred = {"3B0E0000000000020000", "3B0F0000000000000000"};
  const struct {
    int mode;
    bool activate;
    std::size_t size;
    std::string_view interface;
    std::deque<Answer> answers;
    Texts blocks;
    bool all, may_run;
  } cases[] = {
      {0x07, false, 70000, names::ATTR_VALUE_INTERFACE_SAS, {}, three, true, false},
      {0x07, true, 70000, names::ATTR_VALUE_INTERFACE_SAS, {{}, {}, lost}, three, false, true},
      {0x07, true, 70000, names::ATTR_VALUE_INTERFACE_SAS, {{}, {}, rejected}, three, false, false},
      {0x07, false, 70000, names::ATTR_VALUE_INTERFACE_SAS, {{}, {}, lost}, three, false, false},
      {0x07, true, 70000, names::ATTR_VALUE_INTERFACE_SAS, {{}, rejected}, {three[0], three[1]}, false, false},
      {0x05, true, 70000, names::ATTR_VALUE_INTERFACE_SAS, {}, {"3B050000000001117000"}, true, false},
      {0x0E, true, 512, names::ATTR_VALUE_INTERFACE_SAS, {}, deferred, true, false},
      {0x0E, true, 512, names::ATTR_VALUE_INTERFACE_SAS, {{}, lost}, deferred, false, true},
      {0x0E, false, 512, names::ATTR_VALUE_INTERFACE_SAS, {}, {deferred[0]}, true, false},
      {0x0E, false, 512, names::ATTR_VALUE_INTERFACE_NVME_SSD, {{}, rejected}, deferred, false, false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    drive->sent.clear();
    drive->answers = each.answers;
    drive->Publish(names::ATTR_NAME_INTERFACE, each.interface);
    const Bytes image(each.size, 0xA5);
    const hal::ImageSent sent = storage->commands().SCSI_WriteBuffer("D", image, each.mode, 0, each.activate);
    EXPECT_EQ(drive->blocks(), each.blocks);
    EXPECT_EQ(sent.all, each.all);
    EXPECT_EQ(sent.may_run, each.may_run);
  }

  drive->sent.clear();
  EXPECT_TRUE(storage->commands().ATA_DownloadMicrocode("D", Bytes(100 * 1024), 0x0E, true));
  EXPECT_EQ(drive->sent.size(), 5) << "64, 64, 64 and 8 blocks, and the activation";
  EXPECT_FALSE(storage->commands().ATA_DownloadMicrocode("D", Bytes(1000), 0x0E, true));
  EXPECT_EQ(drive->sent.size(), 5);
}

TEST_F(RawCommands, AreSentTwiceUnlessTheDeviceRejectsThem) {
  put_behind_controller();
  const Answer broken = Answer::check(4, 0x44);
  const struct {
    std::deque<Answer> answers;
    std::size_t sent;
    bool good;
  } cases[] = {{{broken}, 2, true},
               {{broken, broken}, 2, false},
               {{rejected}, 1, false},
               {{{.sent = false}, {.sent = false}}, 2, false},
               {{{.commandStatus = 2}}, 1, true}};
  for (const auto& [answers, sent, good] : cases) {
    SCOPED_TRACE(testing::PrintToString(answers.size()));
    drive->sent.clear();
    drive->answers = answers;
    EXPECT_EQ(storage->commands().SCSI_Inquiry("D").has_value(), good);
    EXPECT_EQ(drive->sent.size(), sent);
  }
}

TEST_F(RawCommands, AskAgainWhileADeviceHasNewsToTell) {
  put_behind(names::ATTR_VALUE_TYPE_HBA, names::ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA,
             names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE);
  const std::deque<Answer> news(8, Answer::check(6, 0x29));
  for (const auto& [then, good] : {std::pair(lost, true), {news[0], false}}) {
    drive->sent.clear();
    drive->answers = news;
    drive->answers.insert(drive->answers.end(), {then, good ? Answer{} : then});
    EXPECT_EQ(storage->commands().SCSI_Inquiry("D").has_value(), good);
    EXPECT_EQ(drive->sent.size(), 10);
  }
}

TEST_F(RawCommands, BringData) {
  put_behind_controller();
  Bytes pages(1024, 1);
  std::fill_n(pages.begin() + 512, 512, 2);
  drive->answers = {{.data = pages}, {.data = pages}};
  EXPECT_EQ(storage->commands().ATA_SMARTReadLog("D", 6, 1, 512), Bytes(512, 2)) << "only the page that was asked for";
  EXPECT_EQ(storage->commands().SCSI_ReadBuffer("D", 2, 1024), pages);
  EXPECT_FALSE(storage->commands().ATA_ReadLogExt("D", 4, 0, 1000));

  controller->answers = {{.data = pages}, {.data = pages, .commandStatus = 2}};
  EXPECT_EQ(storage->commands().KA_ReadBootStrap("C", 1024), pages);
  EXPECT_FALSE(storage->commands().KA_ReadBootStrap("C", 1024)) << "a part of it is missing";
  controller->sent.erase(controller->sent.begin());
  EXPECT_TRUE(storage->commands().KA_WriteBootStrap("C", Bytes{7}, 0x7FD));
  EXPECT_EQ(controller->blocks(), (Texts{"26000000000042"
                                         "00D401000000000000",
                                         "2700FD07010042"
                                         "00D401000000000000"}));
  EXPECT_EQ(controller->sent[1].data, Bytes{7});
  EXPECT_TRUE(log.has(": SendingC Kestro Array Read Boot Strap request to device C\n")) << log.text;
}

TEST_F(RawCommands, GoToDrivesBehindAnAdapterAsRequests) {
  put_behind(names::ATTR_VALUE_TYPE_HBA, names::ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA,
             names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE);
  Bytes ata{0x72, 0, 0, 0, 0, 0, 0, 14, 9, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x50};
  const auto with = [&](std::size_t place, std::uint8_t value) {
    Bytes changed = ata;
    changed[place] = value;
    return changed;
  };
  const std::pair<Bytes, bool> cases[] = {
      {{}, true},           {ata, true}, {with(11, 1), true}, {with(11, 4), false}, {with(21, 0x51), false},
      {{0x70, 0, 5}, false}};
  for (const auto& [sense, good] : cases) {
    drive->sense = sense;
    EXPECT_EQ(storage->commands().ATA_DeviceReset("D"), good) << testing::PrintToString(sense);
  }
  EXPECT_TRUE(log.has("failed *\n    senseData 03:00 ..... 0x00050070\n")) << log.text;
  drive->sense.clear();
  drive->answers = {{.sent = false}};
  EXPECT_FALSE(storage->commands().ATA_DeviceReset("D")) << "all is zero, but nothing was sent";
}

TEST_F(RawCommands, GoToSataDrivesBehindOtherAdaptersAsAtaCommands) {
  put_behind(names::ATTR_VALUE_TYPE_HBA, names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA,
             names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE);
  drive->Publish(names::ATTR_NAME_PROTOCOL, names::ATTR_VALUE_PROTOCOL_SATA);
  storage->refresh("D");
  EXPECT_FALSE(storage->commands().SCSI_Inquiry("D"));
  EXPECT_TRUE(drive->sent.empty());

  Bytes done{0x72, 0, 0, 0, 0, 0, 0, 14, 9, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x50}, aborted = done;
  aborted[11] = 4;
  aborted[21] = 0x51;
  const Answer unsent{.sent = false}, broken{.lowLevelStatus = 5, .sent = false};
  const struct {
    Bytes sense;
    Answer answer;
    bool good;
    std::string_view why;
  } cases[] = {{{}, {}, true, "the host keeps the registers back when all went well"},
               {{}, unsent, false, "nothing was sent"},
               {done, unsent, true, "the registers know it better"},
               {done, broken, false, "they came by a command that broke off"},
               {aborted, unsent, false, ""},
               {{0x70, 0, 5, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x20}, unsent, false, "the adapter doesn't know the command"},
               {{4, 0, 0, 0, 0, 0, 0x51}, unsent, false, ""}};
  for (const auto& [sense, answer, good, why] : cases) {
    drive->sense = sense;
    drive->answers = {answer};
    EXPECT_EQ(storage->commands().ATA_DownloadMicrocode("D", Bytes(512), 0x07, false), good)
        << testing::PrintToString(sense) << " " << why;
  }
  EXPECT_TRUE(log.has("CurrentTaskFile[00:07] 07 01 00 00 00 00 92 00 \n")) << log.text;
  EXPECT_TRUE(log.has("failed  \n    i32LowLevelStatus ... 0x00000005\n")) << log.text;

  drive->sense.clear();
  drive->sent.clear();
  drive->longest = 512;
  EXPECT_TRUE(storage->commands().ATA_DownloadMicrocode("D", Bytes(1024), 0x0E, true));
  EXPECT_EQ(drive->blocks(), (Texts{"0E02000000009200", "0E01000000009200", "0E01000100009200", "0F00000000009200"}));
  drive->sent.clear();
  EXPECT_FALSE(storage->commands().ATA_DownloadMicrocode("D", Bytes(1024), 0x07, true));
  EXPECT_EQ(drive->sent.size(), 1) << "this mode has no segments";
}

TEST_F(RawCommands, HandPackagesToTheController) {
  put_behind_controller();
  constexpr std::size_t chunk = 32768;
  Bytes package(2 * chunk + 1, 0xA5);
  package[chunk] = 1;
  const Texts blocks = {"27003403010036800012", "27003403020036800012", "27003403030036800012"};
  controller->answers = {{}, {}, {.commandStatus = 2}};  // it needn't take what the last one is filled up with
  EXPECT_TRUE(storage->commands().BMIC_WriteDeferredUpdate("D", package));
  EXPECT_EQ(controller->blocks(), blocks);
  Bytes sent;
  for (const auto& each : controller->sent) sent.insert(sent.end(), each.data.begin(), each.data.end());
  package.resize(3 * chunk);
  EXPECT_EQ(sent, package);

  controller->sent.clear();
  controller->answers = {{}, rejected};
  EXPECT_FALSE(storage->commands().BMIC_WriteDeferredUpdate("D", package));
  EXPECT_EQ(controller->blocks(), (Texts{blocks[0], blocks[1]}));

  controller->sent.clear();
  EXPECT_FALSE(storage->commands().BMIC_WriteDeferredUpdate("D", Bytes(255 * chunk + 1)));
  EXPECT_FALSE(storage->commands().BMIC_WriteDeferredUpdate("D", {}));
  EXPECT_TRUE(controller->sent.empty()) << "its numbers have a byte each";
  EXPECT_TRUE(log.has("A package of 8355841 bytes can't be sent")) << log.text;

  EXPECT_TRUE(storage->commands().BMIC_SetDeferredUpdateStatus("D", 5));
  EXPECT_EQ(storage->commands().BMIC_SenseDeferredUpdateStatus("D")->size(), 156);
  EXPECT_EQ(storage->commands().BMIC_ReadDeferredUpdate("D")->size(), chunk);
  EXPECT_TRUE(log.has("returning 32768 bytes\n")) << log.text;
  EXPECT_EQ(controller->blocks(), (Texts{"27003400000037000412", "26003400000027009C12", "26000000123426000101"}));
}

TEST_F(RawCommands, PauseAndResumeAController) {
  put_behind_controller();
  EXPECT_FALSE(storage->commands().BMIC_PauseHotplugEvents("C")) << "its status isn't known to be good";
  EXPECT_TRUE(log.has("CONTROLLER_STATUS_NOT_OK\n")) << log.text;
  EXPECT_TRUE(storage->commands().BMIC_PauseBackgroundActivity("C"));
  EXPECT_TRUE(storage->commands().BMIC_ResumeBackgroundActivity("C"));
  controller->answers = {rejected};
  EXPECT_FALSE(storage->commands().BMIC_PauseBackgroundActivity("C"));
  EXPECT_EQ(controller->blocks(), (Texts{"27000000000098000000", "27000000000099000000", "27000000000098000000"}));
}

}  // namespace
