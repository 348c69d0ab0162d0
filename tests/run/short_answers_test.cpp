// Whole runs in which an answer ends before it says all that it has to say.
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

/// What the search can't do without: which devices there are, and who they are.
bool is_of_search(const Passage& passage) {
  const std::uint8_t opcode = passage.block.at(0);
  return simulator::nvme(0x06)(passage) || opcode == 0x12 || (opcode >= 0xC2 && opcode <= 0xC4);
}

struct Host {
  const char *package, *devices;

  friend std::ostream& operator<<(std::ostream& stream, const Host& host) {
    const std::string_view devices = host.devices;
    return stream << host.package << " on " << devices.substr(0, devices.find('\n'));
  }
};

class SearchedHost : public DrivePackage, public testing::WithParamInterface<Host> {
 protected:
  SearchedHost() : DrivePackage(GetParam().package) {}

  /// What the administrator gets to see on the newest machine.
  std::string result() {
    const int status = run({"--silent"});
    return std::to_string(status) + "\n" + output;
  }

  const Machine healthy{GetParam().devices};
  const std::string usual = result();
};

TEST_P(SearchedHost, LosesNothingWhenAnAnswerIsCutShortOnce) {
  EXPECT_LT(usual[0], '2') << usual;
  const std::vector<Passage> log = healthy->traffic.log();
  std::set<std::pair<std::string, simulator::Bytes>> questions;
  for (const Passage& passage : log)
    if (is_of_search(passage)) questions.emplace(passage.device, passage.block);
  EXPECT_GT(questions.size(), 1);
  for (const auto& [device, block] : questions)
    for (const std::size_t place : {0, 4, 32}) {
      const Machine machine{GetParam().devices};
      const auto is_cut = [&](const Passage& passage) { return passage.device == device && passage.block == block; };
      machine->traffic.disturb(Fault::cut_short, is_cut, 1, place);
      EXPECT_EQ(result(), usual) << device << testing::PrintToString(block) << place;
    }
}

/// Some are like that.
TEST_P(SearchedHost, LosesNothingWhenItsDevicesAlwaysTellALengthThatIsTooLarge) {
  const Machine machine{GetParam().devices};
  for (const Passage& passage : healthy->traffic.log()) {
    const bool is_page = passage.block.at(0) == 0x12 && passage.block.at(1) == 1;
    if (!is_of_search(passage) || (!is_page && passage.block.at(0) < 0xC2)) continue;
    simulator::Answer answer = machine->device(passage.device).execute({.block = passage.block, .wanted = 0xFFFF});
    if (answer.status == 0) answer.data.at(3) += 48;
    machine->traffic.answer(
        [passage](const Passage& other) {
          constexpr std::size_t before_length = 3;
          return other.device == passage.device && other.block.size() == passage.block.size() &&
                 std::equal(other.block.begin(), other.block.begin() + before_length, passage.block.begin());
        },
        answer);
  }
  EXPECT_EQ(result(), usual);
}

const Host hosts[] = {{"sas-drive", "controller\nsas-drive\nsas-drive\nlogical-drive drives=2"},
                      {"sas-drive", "controller driver=aacraid\nsas-drive\nlogical-drive"},
                      {"sas-drive", "host-bus-adapter\nsas-drive\nsas-drive"},
                      {"sata-drive", "host-bus-adapter\nsata-drive"},
                      {"enclosure-processor", "host-bus-adapter\nexpander\nenclosure-processor"},
                      {"nvme-drive", "nvme-drive"}};
INSTANTIATE_TEST_SUITE_P(Host, SearchedHost, testing::ValuesIn(hosts));

class DriveOnExpander : public DrivePackage {};

/// An expander says in its answer what became of the question: it failed, or the expander is busy. Or the answer ends
/// before it says how many phys there are.
TEST_F(DriveOnExpander, IsFoundThoughTheExpanderIsNotWellForAMoment) {
  constexpr std::uint8_t report_general = 0x00, discover = 0x10, good = 0x00, failed = 0x02, busy = 0x05;
  const std::pair<std::uint8_t, std::uint8_t> cases[] = {
      {report_general, good}, {report_general, failed}, {report_general, busy}, {discover, failed}, {discover, busy}};
  for (const auto& [function, result] : cases) {
    const Machine machine{"host-bus-adapter\nexpander\nsas-drive"};
    machine->traffic.answer(
        [function = function, asked = 0](const Passage& passage) mutable {
          return passage.device == "expander" && passage.block.at(1) == function && asked++ == 0;
        },
        {{0x41, function, result}});
    EXPECT_EQ(run({"--silent"}), 0) << output;
    EXPECT_EQ(output.find("didn't answer"), output.npos) << output;
  }
}

/// It fails for each phy that nothing hangs on.
TEST_F(DriveOnExpander, IsFoundThoughTheExpanderFailsForItsOtherPhys) {
  const Machine machine{"host-bus-adapter\nexpander\nsas-drive"};
  const auto asks = [](std::uint8_t function) {
    return [=](const Passage& passage) { return passage.device == "expander" && passage.block.at(1) == function; };
  };
  machine->traffic.answer(asks(0x00), {{0x41, 0x00, 0, 0, 0, 0, 0, 0, 0, 36}});
  machine->traffic.answer([=](const Passage& passage) { return asks(0x10)(passage) && passage.block.at(9) != 0; },
                          {{0x41, 0x10, 0x02}});
  EXPECT_EQ(run({"--silent"}), 0) << output;
  EXPECT_EQ(output.find("didn't answer"), output.npos) << output;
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
