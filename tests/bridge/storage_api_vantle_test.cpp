// The engine's half of the system over the storage library and a simulated host.
#include <gtest/gtest.h>

#include <future>

#include "engine/hal/attribute_cache.hpp"
#include "engine/hal/flash_device.hpp"
#include "engine/hal/system_interface.hpp"
#include "simulator/kestro_array.hpp"
#include "storage/schema/mod_root.hpp"
#include "tests/bridge/storage_log.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/own_process.hpp"

namespace {

using hal::StorageApiInterface;
using simulator::Fault;
using simulator::Passage;

const hal::DeviceCommands::Bytes image = simulator::firmware_image("controller", "5.10", 40000);

/// A host with a controller that the engine has found.
struct Found {
  const Machine machine{"controller firmware=5.00", "sas-drive"};
  StorageLog log;
  const std::shared_ptr<StorageApiInterface> storage = hal::open_storage(&log);
  const std::string controller = [&] {
    storage->reenumerate();
    return *storage->getAttachedDevices("").begin();
  }();

  simulator::KestroArray& simulated() const { return machine->device<simulator::KestroArray>("controller"); }
};

TEST(Controller, IsFoundAndFlashedAndRunsItsNewFirmwareAfterAReboot) {
  const Machine machine{"controller firmware=5.00"};
  hal::StorageApiExtension hardware(hal::open_storage(nullptr));
  in_own_process([&] { EXPECT_TRUE(hardware.getAttachedDevices("").empty()) << "before the first look"; });
  SystemInterface system;
  const auto controller = [&]() -> hal::DeviceBase& {
    system.refreshHardwareInventory(hardware);
    return **system.getDeviceTree()->getChildren().begin();
  };
  EXPECT_TRUE(controller().isType(hal::TypeKestroArray));
  EXPECT_EQ(controller().getAttr(names::ATTR_NAME_FIRMWARE_VERSION), "5.00");
  EXPECT_TRUE(hardware.commands().KA_Flash(controller().getID(), image));
  EXPECT_EQ(controller().getAttr(names::ATTR_NAME_FIRMWARE_VERSION), "5.00");
  machine->reboot();
  EXPECT_EQ(controller().getAttr(names::ATTR_NAME_FIRMWARE_VERSION), "5.10");
}

TEST(Controller, IsNeverSaidToBeFlashedWithoutTheWholeImage) {
  std::vector<Passage> commands;
  {
    const Found found;
    const std::size_t before = found.machine->traffic.log().size();
    EXPECT_TRUE(found.storage->commands().KA_Flash(found.controller, image));
    commands = found.machine->traffic.log();
    commands.erase(commands.begin(), commands.begin() + static_cast<std::ptrdiff_t>(before));
    EXPECT_EQ(commands.size(), 7) << "pause, free, three segments, flash, resume";
  }
  for (const Passage& command : commands)
    for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::cut_short, Fault::nonsense}) {
      SCOPED_TRACE(testing::PrintToString(command) + ", fault " + std::to_string(static_cast<int>(fault)));
      Found found;
      found.machine->traffic.disturb(fault, [&](const Passage& passage) { return passage.block == command.block; });
      const bool flashed = found.storage->commands().KA_Flash(found.controller, image);
      EXPECT_EQ(flashed, found.simulated().firmware().pending() == "5.10");
      const bool carries_firmware = command.sent != 0 || command.block.at(6) == 0xF7;
      EXPECT_EQ(flashed, !carries_firmware || fault > Fault::failed);
      EXPECT_EQ(found.machine->traffic.log().back().block.at(6), 0x99) << "the controller works on";
      EXPECT_TRUE(found.storage->commands().KA_Flash(found.controller, image)) << "the fault is over";
    }
}

TEST(Controller, LeavesALineOnWhereItsFlashFailed) {
  Found found;
  found.machine->traffic.disturb(Fault::failed, [](const Passage& passage) { return passage.block.at(5) == 2; });
  EXPECT_FALSE(found.storage->commands().KA_Flash(found.controller, image));
  EXPECT_TRUE(
      found.log.has(found.controller + ": Collect Buffer, segment 2 of 3 ended with ATTR_VALUE_STATUS_FAILURE\n"))
      << found.log.text;
  EXPECT_TRUE(found.log.has("      Hardware component not found.\n"));

  auto damaged = image;
  damaged.back() ^= 1;
  EXPECT_FALSE(found.storage->commands().KA_Flash(found.controller, damaged));
  EXPECT_TRUE(found.log.has(found.controller + ": Flash Controller Firmware ended with")) << found.log.text;
  EXPECT_TRUE(found.log.has("      Invalid ROM image.\n"));
}

/// What is missing would be taken for zeros, and written back.
TEST(Controller, TellsItsBootStrapAsAWholeOrNotAtAll) {
  Found found;
  hal::DeviceCommands& commands = found.storage->commands();
  EXPECT_EQ(commands.KA_ReadBootStrap(found.controller, 2048).value_or(hal::DeviceCommands::Bytes()).size(), 2048);
  found.machine->traffic.disturb(Fault::cut_short, simulator::bmic(0x42), 1, 2045);
  EXPECT_FALSE(commands.KA_ReadBootStrap(found.controller, 2048));
}

TEST(Controller, IsReadAgainByItself) {
  Found found;
  const auto& firmware = names::ATTR_NAME_FIRMWARE_VERSION;
  EXPECT_TRUE(found.storage->commands().KA_Flash(found.controller, image));
  found.machine->reboot();
  found.storage->refresh();
  EXPECT_EQ(found.storage->getAttribute(found.controller, firmware), "5.00") << "a refresh reads only the device";
  found.storage->refresh(found.controller);
  EXPECT_EQ(found.storage->getAttribute(found.controller, firmware), "5.10");

  found.machine->traffic.disturb(Fault::failed, simulator::bmic(0x11), 2);
  found.storage->refresh(found.controller);
  EXPECT_TRUE(found.log.has(found.controller + ": OPERATION_READ_ARRAY_CONTROLLER_INFO ended with ATTR_VALUE_STATUS_"))
      << found.log.text;
}

TEST(Host, TellsInItsLogWhoWasAskedForControllers) {
  const Machine machine{"controller driver=legacy", "controller driver=legacy"};
  machine->entries["/proc/driver/zciss/zciss0"] = [] { return "Board ID: 0x08009005\nPCI ID: 0x028F9005\n"; };
  machine->entries["/proc/scsi/aacraid/0"] = [] { return "without a node"; };
  StorageLog log;
  hal::open_storage(&log)->reenumerate();
  for (const char* line :
       {"Asked /dev/zciss-c0d0 for controllers: it can't be opened\n",
        "Asked /proc/driver/zciss for controllers: 1 listed", "Asked /proc/driver/qnka for controllers: 2 listed\n",
        "Asked /proc/driver/qndka for controllers: 0 listed\n",
        "Asked /proc/scsi/aacraid for controllers: 1 listed, 0 found\n",
        "Asked nqnka.api for controllers: no answer, status ",
        "Asked smartpqi.api for controllers: no answer, status "})
    EXPECT_TRUE(log.has(line)) << line << log.text;
}

/// Each request, and whether it brought or did anything.
using Request = bool (*)(StorageApiInterface& storage, const std::string& id);
const std::pair<const char*, Request> requests[] = {
#define REQUEST(call)                                                                               \
  {                                                                                                 \
#call, [](StorageApiInterface & s, const std::string& id) { return static_cast<bool>(s.call); } \
  }
    REQUEST(exists(id)),
    REQUEST(getAttribute(id, names::ATTR_NAME_TYPE).size()),
    REQUEST(getAttachedDevices(id).size()),
    REQUEST(getAssociatedDevices(id).size()),
    REQUEST(commands().SCSI_Inquiry(id)),
    REQUEST(commands().SCSI_ModeSense(id, 9, 0, 24)),
    REQUEST(commands().SCSI_GetVPDPage(id, 0xD0, 60)),
    REQUEST(commands().SCSI_GetSupportedWriteBufferModes(id)),
    REQUEST(commands().SCSI_ReadBuffer(id, 2, 512)),
    REQUEST(commands().SCSI_WriteBuffer(id, image, 0x0E, 0, true)),
    REQUEST(commands().ATA_IdentifyDevice(id)),
    REQUEST(commands().ATA_ReadLogExt(id, 0, 0, 512)),
    REQUEST(commands().ATA_SMARTReadLog(id, 0, 0, 512)),
    REQUEST(commands().ATA_DownloadMicrocode(id, {image.data(), 512}, 0x0E, true)),
    REQUEST(commands().ATA_DeviceReset(id)),
    REQUEST(commands().NVME_WriteBuffer(id, image)),
    REQUEST(commands().NVME_ActivateWithoutReset(id).value_or(false)),
    REQUEST(commands().NVME_NDU_Check(id)),
    REQUEST(commands().BMIC_IdentifyController(id)),
    REQUEST(commands().BMIC_IdentifyPhysicalDrive(id)),
    REQUEST(commands().BMIC_WriteDeferredUpdate(id, image)),
    REQUEST(commands().BMIC_ReadDeferredUpdate(id)),
    REQUEST(commands().BMIC_SetDeferredUpdateStatus(id, 1)),
    REQUEST(commands().BMIC_SenseDeferredUpdateStatus(id)),
    REQUEST(commands().BMIC_PauseBackgroundActivity(id)),
    REQUEST(commands().BMIC_ResumeBackgroundActivity(id)),
    REQUEST(commands().BMIC_PauseHotplugEvents(id)),
    REQUEST(commands().BMIC_ResumeHotplugEvents(id)),
    REQUEST(commands().PerformRequeryOperation(id)),
    REQUEST(commands().KA_Flash(id, image)),
    REQUEST(commands().KA_ReadBootStrap(id, 2048)),
    REQUEST(commands().KA_WriteBootStrap(id, {image.data(), 1}, 0)),
    REQUEST(commands().SEP_Flash(id, image, false)),
    {"refresh", [](StorageApiInterface& s, const std::string& id) { return s.refresh(id), true; }},
    {"reenumerate", [](StorageApiInterface& s, const std::string& id) { return s.reenumerate(id), true; }},
#undef REQUEST
};

TEST(Requests, FailWhileADriverHangs) {
  const Found found;
  found.machine->traffic.disturb(Fault::unanswered, simulator::bmic(0xD2));
  auto flash =
      std::async(std::launch::async, [&] { return found.storage->commands().KA_Flash(found.controller, image); });
  found.machine->traffic.wait_for_hang();
  found.storage->lock_limit = std::chrono::milliseconds(5);
  for (const auto& [name, request] : requests)
    EXPECT_THROW(request(*found.storage, found.controller), StorageApiInterface::BusyException) << name;
  found.machine->traffic.end();
  EXPECT_FALSE(flash.get());
}

TEST(Requests, DoNothingForADeviceThatIsGone) {
  const Found found;
  const std::size_t before = found.machine->traffic.log().size();
  for (const auto& [name, request] : requests) {
    try {
      EXPECT_FALSE(request(*found.storage, "gone")) << name;
    } catch (const RuntimeExceptionBase& error) {
      EXPECT_TRUE(std::string_view(name).starts_with("re")) << name << ": " << error.what();
    }
  }
  EXPECT_EQ(found.machine->traffic.log().size(), before);
}

TEST(Requests, SayWhatADeviceDoesNotSupport) {
  Found found;
  EXPECT_FALSE(found.storage->commands().SEP_Flash(found.controller, image, false));
  EXPECT_TRUE(found.log.has("does not support OPERATION_WRITE_FLASH_SEP_FIRMWARE\n")) << found.log.text;
  EXPECT_FALSE(found.storage->commands().NVME_WriteBuffer(found.controller, image));
  EXPECT_TRUE(found.log.has("NVME Drive Won't Support Write flash operation \n"));
}

/// A type of device whose ids end in a blank.
struct Cage : Core::Device {
  Cage() : Device("cage") {}

 private:
  std::string key() const override { return ""; }
  std::string toStringImpl() const override { return pParent()->toString() + ",port "; }
};

TEST(Identities, AreFoundAgainWithoutTheirBlanks) {
  const Found found;
  const auto controller = Core::DeviceFactory::pRoot()->find(found.controller);
  Core::Device& cage = controller->receive(std::make_shared<Cage>());
  Core::Device& inner = cage.receive(std::make_shared<Cage>());
  controller->associate("neighbour", inner);
  const std::string id = found.controller + ",port";
  EXPECT_TRUE(found.storage->getAttachedDevices(found.controller).contains(id));
  EXPECT_EQ(found.storage->getAttribute(id, names::ATTR_NAME_TYPE), "cage");
  EXPECT_EQ(found.storage->getAttachedDevices(id), StorageApiInterface::Identities{id + " ,port"});
  EXPECT_TRUE(found.storage->getAssociatedDevices(found.controller).contains(id + " ,port"));
  found.storage->reenumerate();
  EXPECT_FALSE(found.storage->exists(id)) << "it isn't discovered";
}

}  // namespace
