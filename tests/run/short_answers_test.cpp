// Whole runs in which a controller's answer ends before it says all that it has to say.
#include "simulator/kestro_array.hpp"
#include "tests/run/drive_package.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using simulator::Fault;
using simulator::KestroArray;
using simulator::Passage;

/// The answers that tell how long they are, and where they are cut: behind nothing, and at what decides on a flash.
struct Record {
  simulator::Match question;
  std::vector<std::size_t> places;
};
using Identify = payload::IDENTIFY_CONTROLLER;
const Record records[] = {
    {simulator::bmic(told::identify),
     {0, 1, offsetof(Identify, sRAMFirmwareRev), offsetof(Identify, sRAMFirmwareRev) + 1,
      offsetof(Identify, sROMFirmwareRev), offsetof(Identify, pbFeaturesSupported),
      offsetof(Identify, bActiveROMStatus), offsetof(Identify, dwYetMoreControllerFlags),
      offsetof(Identify, dwTotalStructureLength), offsetof(Identify, sVendorID),
      offsetof(Identify, dwFixedStructureLength), offsetof(Identify, dwEvenMoreControllerFlags),
      offsetof(Identify, dwEncryptionStatus), offsetof(Identify, dwExtraControllerFlags), offsetof(Identify, sFWTag),
      offsetof(Identify, sFWTag) + 1, offsetof(Identify, dwManagedSEDModeStatus), sizeof(Identify) - 1}},
    {simulator::bmic(told::features), {0, 2, 4, 8, 12, 16, 20}},
    {simulator::bmic(told::drive_status), {0, 1, 512}},
    {simulator::bmic(told::drive_configuration), {0, 4, 512}},
    {simulator::bmic(told::parameters), {0, 4, 256}},
    {simulator::bmic(told::subsystem), {0, 4, 1024}},
    {simulator::bmic(told::cache), {0, 4, 256}},
    {simulator::bmic(told::expansion), {0, 4, 256}},
    {simulator::bmic(told::surface_analysis), {0, 4, 512}},
    {simulator::bmic(0x65), {0, 4, 512}},
    {simulator::bmic(0xE5), {0, 4, 20}},
    {simulator::scsi(0x12), {0, 4, 5, 8, 10, 16, 20, 32, 34, 36, 60}},
    {simulator::scsi(0x5A), {0, 4, 8, 12}},
    {simulator::ata(0xEC), {0, 20, 46, 48, 54, 60, 94, 256}},
};

/// What keeps a device from being flashed, which a whole answer tells.
struct Gate {
  const char *name, *package, *host;
  void (*shut)(KestroArray& controller) = nullptr;

  friend std::ostream& operator<<(std::ostream& stream, const Gate& gate) { return stream << gate.name; }
};

void lock_firmware(KestroArray& controller) {
  told::identity(controller).pbFeaturesSupported[8] = 1;
  told::identity(controller).dwEncryptionStatus = 1 << 14;
}
void activate_firmware(KestroArray& controller) {
  told::add<payload::SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1>(controller, {});
  told::add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA>(controller, {.bOFASupport = 3});
  controller.tells<payload::OFA_INITIATE_STATUS_DATA>(told::activation, 3).bCurrentStatus = 1;
}

class ShortAnswer : public DrivePackage, public testing::WithParamInterface<Gate> {
 protected:
  ShortAnswer() : DrivePackage(GetParam().package) {}

  struct End {
    int status;
    bool is_flashed;
  };
  End run_on(const Machine& machine) {
    if (GetParam().shut) GetParam().shut(machine->device<KestroArray>("controller"));
    const int status = run({"--silent"});
    const simulator::Declaration& device = machine->device(GetParam().package).declaration();
    return {status, device.get("pending", "") + device.get("queued", "") != ""};
  }
};

TEST_P(ShortAnswer, OpensNoGate) {
  const Machine machine{GetParam().host};
  const End whole = run_on(machine);
  EXPECT_FALSE(whole.is_flashed) << output;
  const auto cut = [&](const simulator::Match& question, std::size_t place) {
    const Machine other{GetParam().host};
    other->traffic.disturb(Fault::cut_short, question, 100000, place);
    const End end = run_on(other);
    EXPECT_TRUE(!end.is_flashed && (end.status > 2 || end.status == whole.status)) << end.status << "\n" << output;
  };
  const std::vector<Passage> log = machine->traffic.log();
  for (const auto& [question, places] : records) {
    const auto times = std::ranges::count_if(log, question);
    if (times == 0) continue;
    for (const std::size_t place : places) {
      SCOPED_TRACE(testing::Message() << *std::ranges::find_if(log, question) << ", cut at " << place);
      cut(question, place);
      for (std::ptrdiff_t number = 0; number < times; ++number)  // only this one
        cut([=, asked = std::ptrdiff_t{0}](
                const Passage& passage) mutable { return question(passage) && asked++ == number; },
            place);
    }
  }
}

const Gate gates[] = {
    {"newer firmware", "controller", "controller firmware=9.99"},
    {"locked firmware", "controller", "controller", lock_firmware},
    {"an activation", "controller", "controller", activate_firmware},
    {"a drive's controller that activates firmware", "sas-drive", "controller\nsas-drive", activate_firmware},
    {"a failed logical drive", "sas-drive", "controller\nsas-drive\nsas-drive\nlogical-drive drives=1-2 state=failed"},
    {"a drive that is erased", "sas-drive", "controller\nsas-drive state=erasing"},
    {"a drive's newer firmware", "sas-drive", "host-bus-adapter\nsas-drive firmware=SA99"},
    {"a SATA drive's newer firmware", "sata-drive", "host-bus-adapter\nsata-drive firmware=SB99"},
    {"another maker's drive", "sas-drive", "host-bus-adapter\nsas-drive vendor=OTHER"},
    {"a processor's newer firmware", "enclosure-processor",
     "host-bus-adapter\nexpander\nenclosure-processor firmware=9.00"},
};
INSTANTIATE_TEST_SUITE_P(Gate, ShortAnswer, testing::ValuesIn(gates));

class ControllerPackage : public DrivePackage {
 protected:
  ControllerPackage() : DrivePackage("controller") {}
};

constexpr std::uint8_t identify_block[10] = {0x26, 0, 0, 0, 0, 0, told::identify};

/// It may run anything.
TEST_F(ControllerPackage, GoesToAControllerWithoutAVersionOnlyByForce) {
  const Machine machine{"controller"};
  const auto& controller = machine->device<KestroArray>("controller");
  payload::IDENTIFY_CONTROLLER told =
      record_at<payload::IDENTIFY_CONTROLLER>(machine->device("controller").execute({.block = identify_block}).data);
  std::ranges::fill(told.sRAMFirmwareRev, ' ');
  std::ranges::fill(told.sFWTag, ' ');
  machine->traffic.answer(simulator::bmic(told::identify), {bytes_of(told)});
  EXPECT_EQ(run({"--silent"}), 3) << output;
  EXPECT_EQ(run({"--silent", "--downgrade"}), 3) << output;
  EXPECT_EQ(controller.firmware().pending(), "");
  EXPECT_LT(run({"--silent", "--force"}), 2) << output;
  EXPECT_EQ(controller.firmware().pending(), "5.20");
}

/// Such a controller doesn't know it, and its drives are asked.
constexpr const char* old_controller = "controller pci=103C:323B:103C:3354";

void hide_erase(const Machine& machine, const char* drive) {
  machine->device(drive).tells = [](payload::PHYSICAL_DRIVE_STATUS& status) { status.wExtraDeviceFlags = 0; };
}

class SataDriveBehindOldController : public DrivePackage {
 protected:
  SataDriveBehindOldController() : DrivePackage("sata-drive") {}
};
TEST_F(SataDriveBehindOldController, IsLeftAloneWhileItDoesNotTellWhetherItIsErased) {
  const Machine machine{old_controller, "sata-drive state=erasing"};
  hide_erase(machine, "sata-drive");
  machine->traffic.answer(simulator::ata(0xB4), {.status = simulator::check_condition});  // without registers
  EXPECT_GT(run({"--silent"}), 2) << output;
  EXPECT_EQ(machine->device("sata-drive").declaration().get("queued", ""), "");
}

class SasDriveBehindOldController : public DrivePackage {};
TEST_F(SasDriveBehindOldController, IsReportedOnceWhenItsEraseFailed) {
  const Machine machine{old_controller, "sas-drive state=erase-failed"};
  hide_erase(machine, "sas-drive");
  const auto is_free = std::make_shared<bool>(false);
  const auto frees = [=](const Passage& passage) { return simulator::scsi(0x48)(passage) && (*is_free = true); };
  machine->traffic.answer(frees, {});
  simulator::Bytes well(32);
  well[0] = 0x70, well[7] = 24;
  machine->traffic.answer([=](const Passage& passage) { return *is_free && simulator::scsi(0x03)(passage); }, {well});
  EXPECT_GT(run({"--silent"}), 2) << output;
  EXPECT_NE(output.find("ERASE_FAILED"), output.npos) << output;
  EXPECT_EQ(machine->device("sas-drive").declaration().get("queued", ""), "");
  EXPECT_LT(run({"--silent"}), 2) << output;
}

}  // namespace
