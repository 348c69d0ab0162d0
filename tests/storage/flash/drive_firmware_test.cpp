// New firmware for drives: the commands that bring it, who is refused, and what the operation says of it.
#include "base/nvme_driver.hpp"
#include "simulator/firmware.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using Core::OperationReturn;
using simulator::Fault;
using simulator::Passage;
using Texts = std::vector<std::string>;

constexpr std::string_view flashing = OPERATION_WRITE_FLASH_PHYSICAL_DRIVE;

constexpr const char *sas = "host-bus-adapter\nsas-drive", *sata = "host-bus-adapter\nsata-drive", *nvme = "nvme-drive",
                     *late_nvme = "nvme-drive activation=by-reset";

/// The command in short: what it does, where the piece begins and how long it is.
std::string text_of(const Passage& passage) {
  char text[64] = "?";
  const auto show = [&](const char* format, auto... values) { std::snprintf(text, sizeof text, format, values...); };
  const simulator::Bytes& block = passage.block;
  if (simulator::scsi(0x3B)(passage)) {
    show("%02X %u+%zu", block[1], unsigned{record_at<be24>(block, 3)}, passage.sent);
  } else if (simulator::ata(0x92)(passage)) {
    show("ata %02X %u+%zu", block[4], (block[10] | block[12] << 8) * 512u, passage.sent);
  } else if (simulator::nvme(0x11)(passage)) {
    show("image %u+%zu", record_at<Nvme_PassThrough>(block).dword11 * 4, passage.sent);
  } else if (simulator::nvme(0x10)(passage)) {
    const unsigned word = record_at<Nvme_PassThrough>(block).dword10;
    show("commit %u to %u, %u s", word >> 3, word & 7, passage.timeout);
  }
  return text;
}

/// A host whose first drive has been read.
struct Found {
  explicit Found(std::string_view host) : machine{host}, root(told::read(machine)) {
    for (const auto& each : Core::findDown<Schema::PhysicalDrive>(*root)) drive = each;
    for (const auto& each : Core::findDown<Schema::NonKestroArrayPhysicalDrive>(*root)) drive = each;
    read = machine->traffic.log().size();
  }

  using Arguments = std::vector<std::pair<std::string_view, Core::AttributeValue>>;
  OperationReturn flash(const Arguments& arguments) const {
    Core::DeviceOperation operation(flashing);
    for (const auto& [name, value] : arguments) operation.SetArgument(name, value);
    return drive->perform(operation);
  }

  /// Since the drive was read.
  Texts sent() const {
    Texts commands;
    const auto log = machine->traffic.log();
    std::transform(log.begin() + static_cast<std::ptrdiff_t>(read), log.end(), std::back_inserter(commands), text_of);
    return commands;
  }

  /// The firmware that runs, and the one that waits for a reset.
  std::string firmware() const {
    const std::string host = drive->hasAttributeAndIs(ATTR_NAME_PROTOCOL, ATTR_VALUE_PROTOCOL_NVME)   ? "nvme-drive"
                             : drive->hasAttributeAndIs(ATTR_NAME_PROTOCOL, ATTR_VALUE_PROTOCOL_SATA) ? "sata-drive"
                                                                                                      : "sas-drive";
    const auto& declaration = machine->device(host).declaration();
    return declaration.get("firmware", "old") + "/" + declaration.get("pending", "");
  }

  const Machine machine;
  const std::shared_ptr<Core::Device> root;
  std::shared_ptr<Core::Device> drive;
  std::size_t read = 0;
};

struct Case {
  const char* host;
  Found::Arguments arguments;  ///< besides the image
  Texts commands;
  const char* firmware;  ///< afterwards
  std::string_view reset = "";
};

void check(std::initializer_list<Case> cases, std::size_t size) {
  for (const auto& [host, arguments, commands, firmware, reset] : cases) {
    const Found found(host);
    ASSERT_TRUE(found.drive) << host;
    const std::string kind = std::string(host).substr(std::string(host).find('\n') + 1);
    const simulator::Bytes image = simulator::firmware_image(kind.substr(0, kind.find(' ')), "NEW", size);
    Found::Arguments all = arguments;
    all.emplace_back(ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(image));
    const OperationReturn result = found.flash(all);
    EXPECT_TRUE(result) << result.getValueFor(ATTR_NAME_STATUS);
    EXPECT_EQ(found.sent(), commands) << host;
    EXPECT_EQ(found.firmware(), firmware) << host;
    EXPECT_EQ(result.getValueFor(ATTR_NAME_NVME_RESET_REQUIRED_TO_ACTIVATE_FW), reset);
  }
}

TEST(DriveFirmware, ReachesADriveByScsiCommands) {
  const auto mode = ATTR_NAME_SCSI_WRITE_BUFFER_MODE, piece = ATTR_NAME_SCSI_WRITE_TRANSFER_SIZE,
             subcommand = ATTR_NAME_ATA_PASSTHRU_DOWNLOAD_MICROCODE_SUBCOMMAND,
             ata_piece = ATTR_NAME_ATA_PASSTHRU_DOWNLOAD_MICROCODE_TRANSFER_SIZE;
  const Texts deferred = {"0E 0+32768", "0E 32768+32768", "0E 65536+4608", "0F 0+0"};
  check(
      {{sas, {}, deferred, "NEW/"},
       {"controller\nsas-drive", {}, deferred, "NEW/"},
       {sas, {{mode, 14}, {piece, 40000}}, {"0E 0+40000", "0E 40000+30144"}, "old/NEW"},
       {sas, {{mode, 7}, {piece, 65536}}, {"07 0+65536", "07 65536+4608"}, "NEW/"},
       {sas, {{mode, 5}, {piece, 512}}, {"05 0+70144"}, "NEW/"},
       {sata, {{subcommand, 3}}, {"ata 03 0+32768", "ata 03 32768+32768", "ata 03 65536+4608"}, "NEW/"},
       {sata, {{subcommand, 7}}, {"ata 07 0+70144"}, "NEW/"},
       {sata, {{subcommand, 0xEF}, {ata_piece, 65536}}, {"ata 0E 0+65536", "ata 0E 65536+4608", "ata 0F 0+0"}, "NEW/"}},
      137 * 512);
}

TEST(DriveFirmware, ReachesAnNvmeDriveAndRunsWhenTheCommitSays) {
  const auto action = ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION;
  check(
      {{nvme, {}, {"image 0+4096", "image 4096+4", "commit 0 to 0, 60 s"}, "old/"},
       {nvme,
        {{action, ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_REPLACE_ACTIVATE_ON_RESET}, {ATTR_NAME_NVME_FIRMWARE_SLOT, 2}},
        {"image 0+4096", "image 4096+4", "commit 1 to 2, 60 s"},
        "old/NEW",
        ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_RESET},
       {"nvme-drive stored=NEXT",
        {{action, ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_ACTIVATE_ON_RESET}},
        {"commit 2 to 0, 60 s"},
        "old/NEXT",
        ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_RESET},
       {"nvme-drive stored=NEXT",
        {{action, ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_ACTIVATE_WITHOUT_RESET}},
        {"commit 3 to 0, 60 s"},
        "NEXT/",
        ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_NONE}},
      4100);
}

TEST(DriveFirmware, IsNotSentInAWayThatTheDriveOrTheCommandDoesNotHave) {
  const simulator::Bytes bytes((16 << 20) + 4096);
  const auto image = [&](std::size_t size) {
    return std::pair(ATTR_NAME_BUFFER_ADDRESS, Core::AttributeValue(host::ConstBytes(bytes.data(), size)));
  };
  const auto mode = ATTR_NAME_SCSI_WRITE_BUFFER_MODE, piece = ATTR_NAME_SCSI_WRITE_TRANSFER_SIZE,
             subcommand = ATTR_NAME_ATA_PASSTHRU_DOWNLOAD_MICROCODE_SUBCOMMAND,
             ata_piece = ATTR_NAME_ATA_PASSTHRU_DOWNLOAD_MICROCODE_TRANSFER_SIZE,
             action = ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION;
  const auto missing = ATTR_VALUE_STATUS_ARGUMENT_MISSING, invalid = ATTR_VALUE_STATUS_ARGUMENT_INVALID;
  const struct {
    const char* host;
    std::vector<std::pair<Found::Arguments, std::string_view>> attempts;
  } cases[] = {
      {sas,
       {{{}, missing},
        {{image(0)}, invalid},
        {{{ATTR_NAME_BUFFER_ADDRESS, "1000"}}, invalid},
        {{image(1024), {mode, 15}}, invalid},
        {{image(1024), {mode, 4}}, invalid},
        {{image(1024), {mode, 7 + 256}}, invalid},
        {{image(1024), {piece, 0}}, invalid},
        {{image(bytes.size())}, invalid},
        {{image(bytes.size()), {mode, 5}}, invalid}}},
      {sata,
       {{{{subcommand, 7}}, missing},
        {{image(1024), {subcommand, 15}}, invalid},
        {{image(1025), {subcommand, 7}}, invalid},
        {{image(1024), {subcommand, 3}, {ata_piece, 1000}}, invalid}}},
      {late_nvme,
       {{{}, missing},
        {{image(0)}, invalid},
        {{image(4098)}, invalid},
        {{image(4096), {ATTR_NAME_NVME_FIRMWARE_SLOT, "first"}}, invalid},
        {{image(4096), {action, ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_REPLACE_ACTIVATE}}, invalid},
        {{{action, ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_ACTIVATE_WITHOUT_RESET}}, invalid}}},
  };
  for (const auto& [host, attempts] : cases) {
    const Found found(host);
    ASSERT_TRUE(found.drive) << host;
    for (const auto& [arguments, status] : attempts)
      EXPECT_EQ(found.flash(arguments).getValueFor(ATTR_NAME_STATUS), status)
          << host << ", attempt " << &arguments - &attempts.front().first;
    EXPECT_EQ(found.sent(), Texts()) << host;
  }
}

TEST(DriveFirmware, IsNotActivatedWhenAPieceWasRefused) {
  const struct {
    const char* host;
    simulator::Match command;
    Texts sent;
    std::string_view detail;
  } cases[] = {{sas, simulator::scsi(0x3B), {"0E 0+32768"}, ATTR_NAME_SCSI_SENSE_KEY},
               {nvme, simulator::nvme(0x11), {"image 0+4096"}, ATTR_NAME_NVME_COMMAND_STATUS}};
  const simulator::Bytes bytes(70000);
  for (const auto& [host, command, sent, detail] : cases) {
    const Found found(host);
    ASSERT_TRUE(found.drive) << host;
    found.machine->traffic.disturb(Fault::failed, command);
    const OperationReturn result = found.flash({{ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(bytes)}});
    EXPECT_EQ(result.getValueFor(ATTR_NAME_STATUS), ATTR_VALUE_STATUS_FAILURE);
    EXPECT_TRUE(result.hasAttribute(detail));
    EXPECT_EQ(found.sent(), sent);
  }
}

TEST(DriveFirmware, WaitsForTheResetThatTheDriveNames) {
  const Found found("nvme-drive stored=NEXT");
  ASSERT_TRUE(found.drive);
  const std::pair<std::uint16_t, std::string_view> answers[] = {
      {0x10B, ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_CONVENTIONAL},
      {0x110, ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_NVM_SUBSYSTEM},
      {0x111, ATTR_VALUE_NVME_RESET_REQUIRED_TO_ACTIVATE_FW_RESET},
      {0x011, ""}};
  std::uint16_t status = 0;
  for (const auto& [answer, reset] : answers) {
    found.machine->traffic.answer([&status, answer](const Passage&) { return status == answer; },
                                  {.nvme_status = answer});
    status = answer;
    const OperationReturn result = found.flash(
        {{ATTR_NAME_NVME_FIRMWARE_COMMIT_ACTION, ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_ACTIVATE_WITHOUT_RESET}});
    EXPECT_FALSE(result);
    EXPECT_EQ(result.getValueFor(ATTR_NAME_NVME_RESET_REQUIRED_TO_ACTIVATE_FW), reset);
  }
}

TEST(DriveFirmware, IsRefusedWhileTheDriveOrItsControllerIsUnfit) {
  const Found behind_controller("controller\nsas-drive"), behind_adapter(sas);
  const auto reason = [](Core::Device& device) {
    const auto refusal = Core::operation(flashing).filter.refusal(device);
    return refusal ? refusal->getValueFor(ATTR_NAME_UNAVAILABLE_REASON) : "";
  };
  EXPECT_EQ(reason(*behind_controller.root), ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_APPLICABLE);
  Core::Device &drive = *behind_controller.drive, &other = *behind_adapter.drive;
  Core::Device &controller = *drive.pParent(), &adapter = *other.pParent();
  EXPECT_EQ(reason(drive), "");
  const struct {
    Core::Device &one, &two;
    std::string_view attribute, value, reason, reason_behind_adapter;
  } cases[] = {// each adds to those before it
               {drive, other, ATTR_NAME_DRIVE_SED_SECURITY_STATUS, ATTR_VALUE_DRIVE_SED_SECURITY_STATUS_LOCKED,
                ATTR_VALUE_UNAVAILABLE_REASON_PHYSICAL_DRIVE_SED_LOCKED,
                ATTR_VALUE_UNAVAILABLE_REASON_PHYSICAL_DRIVE_SED_LOCKED},
               {drive, other, ATTR_NAME_STATUS, ATTR_VALUE_STATUS_PREDICTIVE_FAILURE,
                ATTR_VALUE_UNAVAILABLE_REASON_HAS_FAILED_PHYSICAL_DRIVE,
                ATTR_VALUE_UNAVAILABLE_REASON_PHYSICAL_DRIVE_SED_LOCKED},
               {controller, adapter, ATTR_NAME_OFA_STATUS, ATTR_VALUE_OFA_STATUS_INITIATE_PENDING,
                ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE, ATTR_VALUE_UNAVAILABLE_REASON_PHYSICAL_DRIVE_SED_LOCKED},
               {controller, adapter, ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_OK,
                ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK,
                ATTR_VALUE_UNAVAILABLE_REASON_PHYSICAL_DRIVE_SED_LOCKED}};
  for (const auto& [one, two, attribute, value, reason_behind_controller, reason_behind_adapter] : cases) {
    one.Publish(attribute, value);
    two.Publish(attribute, value);
    EXPECT_EQ(reason(drive), reason_behind_controller) << attribute;
    EXPECT_EQ(reason(other), reason_behind_adapter) << attribute;
  }
}

/// The arguments that the drive can have now, each with its values and a star behind the usual one.
std::string choices(Core::Device& drive) {
  std::string text;
  const Core::Capability tree = Core::DeviceOperation(flashing).getCapability(drive);
  for (const Core::Capability& argument : tree.children()) {
    const std::string& name = argument.getValueFor(ATTR_NAME_ATTRIBUTE_NAME);
    text += name.substr(sizeof "ATTR_NAME_" - 1) + ":";
    for (const Core::Capability& value : argument.children())
      text += " " + value.getValueFor(name) + (value.hasAttributeAndIsTrue(ATTR_NAME_DEFAULT_VALUE) ? "*" : "");
    text += "\n";
  }
  for (std::size_t at; (at = text.find("ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_")) != text.npos;)
    text.erase(at, sizeof "ATTR_VALUE_NVME_FIRMWARE_COMMIT_ACTION_" - 1);
  return text;
}

TEST(DriveFirmware, IsOfferedInTheWaysThatTheDriveHas) {
  const Found fast(nvme), late(late_nvme), by_sas(sas), by_sata(sata), behind_controller("controller\nsas-drive");
  const std::string actions = "NVME_FIRMWARE_COMMIT_ACTION: REPLACE_NO_ACTIVATE* REPLACE_ACTIVATE_ON_RESET ",
                    modes = "SCSI_WRITE_BUFFER_MODE: 5 7* 14 239\n";
  EXPECT_EQ(choices(*fast.drive), actions + "ACTIVATE_ON_RESET ACTIVATE_WITHOUT_RESET\nNVME_FIRMWARE_SLOT: 1* 2\n");
  const std::tuple<int, bool, const char*> slots[] = {{4, true, " 2* 3 4"}, {1, true, " 1*"}, {0, false, ""}};
  for (const auto& [count, is_first_fixed, offered] : slots) {
    late.drive->Publish(ATTR_NAME_NVME_FW_SLOT_COUNT, count);
    late.drive->PublishFlag(ATTR_NAME_NVME_FW_SLOT_1_READ_ONLY, is_first_fixed);
    EXPECT_EQ(choices(*late.drive), actions + "ACTIVATE_ON_RESET\nNVME_FIRMWARE_SLOT:" + offered + "\n");
  }
  EXPECT_EQ(choices(*by_sas.drive), modes);
  EXPECT_EQ(choices(*by_sata.drive), modes + "ATA_PASSTHRU_DOWNLOAD_MICROCODE_SUBCOMMAND: 3 7 14 239\n");
  EXPECT_EQ(choices(*behind_controller.drive), modes);
  behind_controller.drive->Publish(ATTR_NAME_PROTOCOL, ATTR_VALUE_PROTOCOL_NVME);
  EXPECT_EQ(choices(*behind_controller.drive), "SCSI_WRITE_BUFFER_MODE: 239*\n");
  EXPECT_EQ(choices(*by_sas.root), "");
}

}  // namespace
