// Drive firmware that a controller keeps and installs: the package, the operation that brings it, and who is refused.
#include "storage/service/deferred_update.hpp"

#include "base/ddff.hpp"
#include "base/text.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/common/output_streams.hpp"
#include "storage/service/drive_package.hpp"
#include "tests/storage/flash/flashable.hpp"

namespace {

using namespace names;
using Core::OperationReturn;
using simulator::Bytes;
using simulator::Fault;
using simulator::Passage;

constexpr std::string_view updating = OPERATION_PHYSICAL_DRIVE_WRITE_DEFERRED_UPDATE,
                           asking = OPERATION_SENSE_DEFERRED_UPDATE_STATUS;

std::string hex(std::span<const std::uint8_t> bytes) { return Conversion::arrayToString(bytes, " "); }

/// A command's block, and for the controller's own commands the code and the parameters.
std::vector<std::string> program_of(std::span<const std::uint8_t> package) {
  std::vector<std::string> program;
  for (std::uint32_t i = 0; !DDFF::instruction_in(package, i).empty() &&
                            i < record_at<payload::ZEPHAL_DDFF_FIXED>(package).DDFFRequest.dwInstructionCount;
       ++i) {
    const auto entry = DDFF::instruction_in(package, i);
    program.push_back(entry[0] == 'C' ? "C " + hex(entry.subspan(24, entry[23])) : hex(entry.subspan(24, entry[23])));
  }
  return program;
}

// --- The package by itself

TEST(DrivePackage, HoldsTheImageInPiecesAndCommandsThatSendThem) {
  const Machine machine{};
  const Bytes image(100, 'i');
  const std::string sense = "03 00 00 00 00 00", activate = "3B 0F 00 00 00 00 00 00 00 00";
  const struct {
    std::uint8_t mode;
    bool immediate;
    std::vector<std::string> program;
  } cases[] = {
      {7, false, {sense, "3B 07 00 00 00 00 00 00 40 00", "3B 07 00 00 00 40 00 00 24 00"}},
      {5, false, {sense, "3B 05 00 00 00 00 00 00 64 00"}},
      {239, false, {sense, "3B EF 00 00 00 00 00 00 40 00", "3B EF 00 00 00 40 00 00 24 00"}},
      {14, true, {sense, "3B 0E 00 00 00 00 00 00 40 00", "3B 0E 00 00 00 40 00 00 24 00", activate}},
  };
  for (const auto& [mode, immediate, expected] : cases) {
    const auto program = Operations::download_program(image, mode, 64, immediate);
    const auto package = Operations::make_package({}, "", program, image, immediate);
    EXPECT_EQ(program_of(package), expected) << int{mode};
    EXPECT_EQ(package.size(), 204 + 40 * expected.size() + image.size());
    const auto last = std::bit_cast<payload::DDFF_SCSI_INST>(program.back().bytes());
    EXPECT_EQ(last.dwSCSIParameterFlags, immediate ? 0x64u : 4u);
    EXPECT_EQ(last.dwDataOffset + last.dwDataLength, mode == 14 ? 0 : image.size());
  }
}

TEST(DrivePackage, TellsOfTheDriveAndItsFirmware) {
  const Machine machine{};
  const Bytes image(512, 'i');
  const auto records = [&](const DDFF::Texts& texts, bool immediate = false) {
    const auto program = Operations::download_program(image, 7, 512);
    return record_at<payload::ZEPHAL_DDFF_FIXED>(Operations::make_package(texts, "0101", program, image, immediate));
  };
  const auto full = records({.model = "VENDOR01PRODUCT-OF-30-CHARACTERS", .firmware = "ABCDE", .serial_number = "S7"});
  EXPECT_EQ(field_text(full.DDFFRequest.sComponentName), "VANTLEAPI 6.10.8.0              ");
  EXPECT_EQ(field_text(full.DDFFRequest.sMinimumEngineVersion), "0101");
  EXPECT_EQ(field_text(full.DDFFRequest.sDeviceVendorId), "VENDOR01");
  EXPECT_EQ(field_text(full.DDFFRequest.sDeviceProductId), "PRODUCT-OF-30-CH");
  EXPECT_EQ(field_text(full.DDFFRequest.sDeviceFWRevision), "ABCD");
  EXPECT_EQ(field_text(full.DDFFRequest.sDeviceSerialNumber), "S7");
  EXPECT_EQ(field_text(full.DDFFStatus.sOldRomVersion), "ABCD");
  EXPECT_EQ(full.DDFFStatus.dwStatus, DDFF::STATUS::DDFF_LOADING);
  const auto bare = records({.model = "VENDOR01"});
  EXPECT_EQ(field_text(bare.DDFFRequest.sDeviceProductId), "");
  EXPECT_EQ(field_text(bare.DDFFRequest.sComponentVersion), "    ");

  using namespace DDFF::REQUEST;
  const std::tuple<const char*, const char*, unsigned> versions[] = {
      {"1.0", "1.0", DDFF_FLAG_REFLASH},    {"1.0", "", DDFF_FLAG_REFLASH},    {"2.0", "10.0", 0}, {"1.0", "1.00", 0},
      {"10.0", "2.0", DDFF_FLAG_DOWNGRADE}, {"B2", "A9", DDFF_FLAG_DOWNGRADE}, {"A9", "B2", 0}};
  for (const auto& [running, next, flags] : versions) {
    EXPECT_EQ(records({.version = next, .firmware = running}).DDFFRequest.dwFlags, flags) << running << " " << next;
    EXPECT_EQ(records({.version = next, .firmware = running}, true).DDFFRequest.dwFlags, flags | DDFF_FLAG_IMMED);
  }
}

TEST(DrivePackage, IsShownAsFarAsItGoes) {
  const Machine machine{};
  const Bytes image(16, 'i');
  auto program = Operations::download_program(image, 5, 0);
  program.push_back(DDFF::sleep_instruction(2000));
  const Bytes package = Operations::make_package({.firmware = "FW01"}, "", program, image);
  const std::span<const std::uint8_t> whole = package;
  const auto text = [](std::span<const std::uint8_t> bytes) { return Operations::package_text(bytes); };
  EXPECT_TRUE(
      text(whole).starts_with("Zephal Header Request Offset: 92\nZephal Request Instruction Offset: 112\n"
                              "Zephal Request Instruction Count: 3\nZephal Request Instruction Size: 40\n"
                              "Zephal Total Size: 340\nZephal Header:\n0F 0E"))
      << text(whole);
  EXPECT_NE(text(whole).find("\nSCSI Instruction (2/3):\n"), std::string::npos);
  EXPECT_NE(text(whole).find("\nCTRL Instruction (3/3):\n"), std::string::npos);
  EXPECT_TRUE(text(whole).ends_with(" \n"));

  const std::string told = text(whole.subspan(48, 156));
  EXPECT_TRUE(told.starts_with("Zephal Header Request Offset: N/A\n"));
  EXPECT_NE(told.find("\nZephal Header:\nN/A\n\nZephal Status:\n"), std::string::npos);
  EXPECT_EQ(told.find("Instructions:"), std::string::npos);

  for (const std::size_t size : {0, 3, 47, 48, 100, 203, 205, 300})
    EXPECT_TRUE(text(whole.first(size)).ends_with("<TRUNCATED>")) << size;
  Bytes unknown = package;
  unknown[204] = 'X';  // this entry is left out
  unknown[92 + 104] = 0xFF;
  EXPECT_EQ(text(unknown).find("(1/"), std::string::npos);
  EXPECT_TRUE(text(unknown).ends_with("<TRUNCATED>"));
}

// --- The operations

/// A controller with one drive, which the operations are performed on.
struct Found : Flashable {
  explicit Found(std::string_view drive_line = "sas-drive") : Flashable("controller\n" + std::string(drive_line)) {}

  OperationReturn perform(std::string_view name, const Arguments& arguments) const {
    return Flashable::perform(drive, name, arguments);
  }
  std::string firmware_after_reboot() const {
    machine->reboot();
    return machine->device<simulator::ScsiDevice>("sas-drive").firmware().running();
  }

  Schema::PhysicalDrive& drive = the<Schema::PhysicalDrive>();
};

const auto memory = ATTR_NAME_BUFFER_ADDRESS, mode = ATTR_NAME_SCSI_WRITE_BUFFER_MODE,
           piece = ATTR_NAME_SCSI_WRITE_TRANSFER_SIZE;

TEST(DeferredUpdate, IsInstalledAtTheNextReboot) {
  for (const int way : {5, 7, 14}) {
    const Found found;
    const Bytes image = simulator::firmware_image("sas-drive", "NEW", 70000);
    const OperationReturn result = found.perform(updating, {{memory, host::ConstBytes(image)}, {mode, way}});
    EXPECT_TRUE(result) << result.getValueFor(ATTR_NAME_STATUS);
    std::vector<std::string> sent = found.sent();
    ASSERT_GE(sent.size(), 4);
    sent.erase(sent.begin(), sent.end() - 4);
    EXPECT_EQ(sent, (std::vector<std::string>{
                        "controller 27 00 00 03 01 00 36 80 00 00", "controller 27 00 00 03 02 00 36 80 00 00",
                        "controller 27 00 00 03 03 00 36 80 00 00", "controller 27 00 00 00 00 00 37 00 04 00"}));
    payload::SENSE_DEFERRED_UPDATE_STATUS status{};
    EXPECT_TRUE(found.perform(asking, {{memory, &status}}));
    EXPECT_EQ(status.DDFFStatus.dwStatus, DDFF::STATUS::DDFF_PENDING);
    EXPECT_EQ(field_text(status.DDFFREquest.sDeviceFWRevision), "SA01");
    EXPECT_EQ(found.firmware_after_reboot(), "NEW") << way;
  }
}

TEST(DeferredUpdate, OffersItsModesWithTheirArguments) {
  const Found found;
  Core::DeviceOperation operation(updating);
  operation.setDefaultArguments(found.drive);
  EXPECT_EQ(operation.getArgValue(mode) + " " + operation.getArgValue(piece), "7 32768");
  std::string offered;
  const Core::Capability tree = operation.getCapability(found.drive);
  for (const Core::Capability& each : tree.children().front().children()) {
    offered += each.getValueFor(mode) + ":";
    for (const Core::Capability& argument : each.children())
      offered += " " + argument.getValueFor(ATTR_NAME_MAXIMUM_VALUE);
    offered += "\n";
  }
  EXPECT_EQ(offered, "5: 16777215\n7: 131072 4294967295\n14: 131072 4294967295\n239: 131072 4294967295\n");
}

TEST(DeferredUpdate, SendsNothingWhenAnArgumentIsWrong) {
  const Bytes bytes(DDFF::most_bytes);
  const auto image = [&](std::size_t size) {
    return std::pair(memory, Core::AttributeValue(host::ConstBytes(bytes.data(), size)));
  };
  const std::pair<std::string_view, Core::AttributeValue> nowhere(
      memory, host::ConstBytes(static_cast<const std::uint8_t*>(nullptr), 512));
  const auto missing = ATTR_VALUE_STATUS_ARGUMENT_MISSING, invalid = ATTR_VALUE_STATUS_ARGUMENT_INVALID;
  const struct {
    Found::Arguments arguments;
    std::string_view status, argument;
  } cases[] = {
      {{}, missing, memory},
      {{image(0)}, invalid, memory},
      {{nowhere}, invalid, memory},
      {{{memory, "1000"}}, invalid, memory},
      {{image(512), {mode, "some"}}, invalid, mode},
      {{image(512), {mode, 7 + 256}}, invalid, mode},
      {{image(512), {piece, "some"}}, invalid, piece},
      {{image(512), {piece, 0}}, invalid, piece},
      {{image(bytes.size())}, invalid, memory},
      {{image(bytes.size()), {mode, 5}}, invalid, memory},
      {{image(1 << 20), {piece, 1}}, invalid, memory},
  };
  const Found found;
  for (const auto& [arguments, status, argument] : cases) {
    const OperationReturn result = found.perform(updating, arguments);
    EXPECT_EQ(result.getValueFor(ATTR_NAME_STATUS), status) << &arguments - &cases[0].arguments;
    EXPECT_EQ(result.getValueFor(ATTR_NAME_ARGUMENT_NAME), argument);
  }
  std::uint8_t too_short[155];
  for (const Found::Arguments& arguments : {Found::Arguments{}, {{memory, &too_short[0]}}, {image(156)}})
    EXPECT_EQ(found.perform(asking, arguments).getValueFor(ATTR_NAME_ARGUMENT_NAME), memory);
  EXPECT_EQ(found.sent(), std::vector<std::string>());
}

/// The first piece of a package would take the place of the one that waits.
TEST(DeferredUpdate, LeavesWhatWaitsWhenTheControllerHasNoRoomForTheProgram) {
  const Found found;
  const Bytes first = simulator::firmware_image("sas-drive", "ONE", 512),
              second = simulator::firmware_image("sas-drive", "TWO", 1 << 20);
  EXPECT_TRUE(found.perform(updating, {{memory, host::ConstBytes(first)}}));
  const auto update = [&](int piece_size) {
    return found.perform(updating, {{memory, host::ConstBytes(second)}, {piece, piece_size}});
  };
  EXPECT_EQ(update(32768).getValueFor(ATTR_NAME_ARGUMENT_NAME), piece);
  EXPECT_EQ(found.machine->device<simulator::ScsiDevice>("sas-drive").firmware().queued(), "ONE");
  EXPECT_TRUE(update(131072));

  auto& identity = told::identity(found.machine->device<simulator::KestroArray>("controller"));
  identity.dwExtraControllerFlags = identity.dwExtraControllerFlags | 1 << 8;
  found.root->Reenumerate();
  EXPECT_TRUE(update(32768)) << "it has more";
  EXPECT_EQ(found.firmware_after_reboot(), "TWO");
}

TEST(DeferredUpdate, LeavesNothingToInstallWhenACommandFails) {
  const Bytes image = simulator::firmware_image("sas-drive", "NEW", 70000);
  for (const Fault fault : {Fault::refused, Fault::failed, Fault::timed_out}) {
    for (const int last : {1, 2, 3, 4}) {
      const Found found;
      found.machine->traffic.disturb(fault, [&](const Passage& passage) {
        return last == 4 ? simulator::bmic(0x37)(passage) : simulator::bmic(0x36)(passage) && passage.block[4] == last;
      });
      const OperationReturn result = found.perform(updating, {{memory, host::ConstBytes(image)}, {mode, 14}});
      EXPECT_FALSE(result);
      EXPECT_TRUE(result.hasAttribute(ATTR_NAME_LOW_LEVEL_STATUS) || result.hasAttribute(ATTR_NAME_SCSI_SENSE_KEY));
      EXPECT_EQ(found.sent().size(), last);
      EXPECT_EQ(found.firmware_after_reboot(), "SA01") << last;
    }
  }
}

TEST(DeferredUpdate, LeavesTheCallersMemoryAloneWithoutAnAnswer) {
  const told::CommandCache remembers;
  const Found found;
  payload::SENSE_DEFERRED_UPDATE_STATUS status{};
  EXPECT_TRUE(found.perform(asking, {{memory, &status}}));
  found.machine->traffic.disturb(Fault::failed, simulator::bmic(0x27));
  status.DDFFStatus.dwStatus = 77;
  const OperationReturn result = found.perform(asking, {{memory, &status}});
  EXPECT_EQ(result.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_FAILURE);
  EXPECT_TRUE(result.hasAttribute(ATTR_NAME_SCSI_SENSE_KEY));
  EXPECT_EQ(status.DDFFStatus.dwStatus, 77u);
}

/// What is logged meanwhile.
template <class Action>
std::string log_of(Action action) {
  const auto log = std::make_shared<Common::OutputStreamToBuffer>();
  Common::DebugLogger::RegisterDebugOutputStream(8191, log);
  action();
  Common::DebugLogger::UnRegisterAllDebugOutputStreams();
  return log->buffer();
}

TEST(DeferredUpdate, IsToldInTheLogAsTheControllerHoldsIt) {
  const Found found;
  const auto told = [&] { return log_of([&] { EXPECT_TRUE(Operations::verify(found.drive)); }); };
  const std::string before = told();
  const Bytes image = simulator::firmware_image("sas-drive", "NEW", 512);
  EXPECT_TRUE(found.perform(updating, {{memory, host::ConstBytes(image)}}));
  const std::string after = told();
  EXPECT_NE(after.find("Sense Deferred Update Status DUMP:"), after.npos);
  EXPECT_NE(after.find("Zephal Request Instruction Count: 5\n"), after.npos) << after;
  EXPECT_EQ(before.find("Zephal Request Instruction Count: 5\n"), before.npos) << before;

  found.machine->traffic.disturb(Fault::failed, simulator::bmic(0x27));
  const std::string failed = log_of([&] { EXPECT_FALSE(Operations::verify(found.drive)); });
  EXPECT_NE(failed.find("Sense Deferred Update Status FAILED"), failed.npos) << failed;
  EXPECT_NE(failed.find("  Sense Key: 4"), failed.npos) << failed;
}

/// The kinds of commands in the package, which the log shows because the controller refuses it.
std::string kinds_in_package(const Found& found, int way) {
  found.machine->traffic.disturb(Fault::failed, simulator::bmic(0x36));
  const Bytes image(512, 'i');
  const std::string text = log_of([&] {
    EXPECT_FALSE(found.perform(updating, {{memory, host::ConstBytes(image)}, {mode, way}}));
  });
  std::string kinds;
  for (std::size_t at = 0; (at = text.find(" Instruction (", at)) != text.npos; ++at) kinds += text[at - 4];
  return kinds;
}

/// "S" is a command for the drive, "C" one for the controller: a sleep or a reset.
TEST(DeferredUpdate, HasADriveResetThatNeedsIt) {
  for (const char* const drive : {"sas-drive", "sata-drive"}) EXPECT_EQ(kinds_in_package(Found(drive), 7), "SSCSS");
  const Found late("sas-drive activation=by-reset");
  EXPECT_EQ(kinds_in_package(late, 14), "SSSCSS");
  EXPECT_EQ(kinds_in_package(late, 7), "SSCCSS");
  const auto extended = [](const Passage& passage) { return passage.block[0] == 0x12 && passage.block[2] == 0x86; };
  late.machine->traffic.disturb(Fault::failed, extended);
  EXPECT_EQ(kinds_in_package(late, 5), "SSCCCSS");
  late.drive.Clear(ATTR_NAME_INTERFACE);
  EXPECT_EQ(kinds_in_package(late, 5), "SSCCCSS");
  late.machine->traffic.answer(simulator::scsi(0x12), {.data = {0, 0, 5}});
  EXPECT_EQ(kinds_in_package(late, 7), "SSCSS");
}

TEST(DeferredUpdate, IsRefusedForDrivesThatTheControllerCannotInstallItOn) {
  const Found found;
  Core::Device &drive = found.drive, &controller = *drive.pParent();
  const auto reason = [&](std::string_view operation) { return refusal(drive, operation); };
  EXPECT_EQ(reason(asking), "");
  EXPECT_EQ(reason(updating), ATTR_VALUE_UNAVAILABLE_REASON_FW_REVISION_LENGTH_NOT_SUPPORTED_BY_DDFF) << "blanks count";
  drive.Receive(ATTR_NAME_FIRMWARE_REVISION, "SA01");
  EXPECT_EQ(reason(updating), "");
  const Core::Device::Devices ports = drive.getAssociation(ASSOCIATION_PORT_DEVICE);
  ASSERT_FALSE(ports.empty());
  Core::Device& port = *ports.front();

  const auto type = ATTR_VALUE_UNAVAILABLE_REASON_DRIVE_TYPE_NOT_SUPPORTED_BY_DDFF,
             passed_on = ATTR_VALUE_UNAVAILABLE_REASON_DRIVE_TYPE_HBA;
  const struct {
    Core::Device& device;
    std::string_view attribute, value, reason, reason_for_asking;
  } cases[] = {
      {port, ATTR_NAME_PORT_MODE, ATTR_VALUE_PORT_MODE_MIXED, passed_on, ""},
      {port, ATTR_NAME_PENDING_PORT_MODE, ATTR_VALUE_PENDING_PORT_MODE_HBA, passed_on, ""},
      {controller, ATTR_NAME_PENDING_CONTROLLER_MODE, ATTR_VALUE_PENDING_CONTROLLER_MODE_HBA, passed_on, ""},
      {drive, ATTR_NAME_DRIVE_TYPE, ATTR_VALUE_DRIVE_TYPE_HBA_MODE, passed_on, ""},
      {drive, ATTR_NAME_FIRMWARE_REVISION, "SA01 ",
       ATTR_VALUE_UNAVAILABLE_REASON_FW_REVISION_LENGTH_NOT_SUPPORTED_BY_DDFF, ""},
      {drive, ATTR_NAME_PROTOCOL, ATTR_VALUE_PROTOCOL_NVME, type, type},
      {controller, ATTR_NAME_OFA_STATUS, ATTR_VALUE_OFA_STATUS_INITIATE_PENDING,
       ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE, ""},
      {controller, ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_OK, ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK,
       ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
  };
  for (const auto& [device, attribute, value, reason_for_updating, reason_for_asking] : cases) {
    const Core::AttributeSource::Attributes before = device.attributes();
    device.Receive(attribute, value);
    EXPECT_EQ(reason(updating), reason_for_updating) << value;
    EXPECT_EQ(reason(asking), reason_for_asking) << value;
    device.Clear(attribute);
    if (const auto old = before.find(attribute); old != before.end()) device.Receive(attribute, old->second);
  }
  drive.Receive(ATTR_NAME_PROTOCOL, ATTR_VALUE_PROTOCOL_SATA);
  EXPECT_EQ(reason(asking), "");
  controller.Receive(ATTR_NAME_DDFF_VERSION, ATTR_VALUE_DDFF_VERSION_SAS_ONLY);
  EXPECT_EQ(reason(asking), type);
  controller.Clear(ATTR_NAME_DDFF_VERSION);
  EXPECT_EQ(reason(asking), ATTR_VALUE_UNAVAILABLE_REASON_DDFF_VERSION_NOT_AVAILABLE);
}

}  // namespace
