/*
 * Checks what is reported of a physical drive's health, erase state, wear, statistics and sanitize
 * abilities. `OneDrive` holds a simulated machine with one drive; a test bends the controller's
 * status through `tells`, or the traffic through `answer` and `disturb`, then reads the drive and
 * compares its attributes. Several subjects come twice, told by the controller and asked of the
 * drive itself. A failed question about an erase must not pass for good health.
 */
#include "storage/schema/non_kestroarray_physical_drive.hpp"
#include "tests/storage/operations/told_drive.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Fault;
using simulator::scsi;

/// Its drives are asked themselves whether they are being erased.
constexpr char old_controller[] = "controller pci=103C:323B:103C:3354";

TEST(DriveHealth, IsWhatItsLineInTheHostFileSays) {
  // Columns left out stay blank, and the attribute must then have no value: a healthy drive, for
  // example, tells neither an erase status nor a percentage.
  const struct {
    std::string state;
    std::string_view status, erase_status = "", pattern = "", percent = "";
  } cases[] = {{"ok", "OK"},
               {"failed", "FAILED"},
               {"failed-due-to-psa", "FAILED_DUE_TO_PSA"},
               {"predicts-failure", "PREDICTIVE_FAILURE"},
               {"not-supported", "NOT_SUPPORTED"},
               {"size-not-valid", "SIZE_NOT_VALID"},
               {"erase-queued", "QUEUED_FOR_ERASE", "QUEUED_FOR_ERASE", "OVERWRITE", "0"},
               {"erasing percent=40", "ERASE_IN_PROGRESS", "ERASING", "OVERWRITE", "40"},
               {"erased percent=100", "ERASE_COMPLETED", "COMPLETED", "", "100"},
               {"erase-failed", "ERASE_FAILED", "FAILED", "", "0"},
               {"erase-aborted", "ERASE_ABORTED", "ABORTED", "", "0"}};
  for (const std::string kind : {"sas-drive", "sata-drive"})
    for (const auto& [state, status, erase_status, pattern, percent] : cases) {
      SCOPED_TRACE(kind + " state=" + state);
      OneDrive drive("controller", kind + " state=" + state);
      expect(drive.read(), {{ATTR_NAME_STATUS, status},
                            {ATTR_NAME_ERASE_STATUS, erase_status},
                            {ATTR_NAME_ERASE_PATTERN, pattern},
                            {ATTR_NAME_ERASE_PERCENT_COMPLETE, percent}});
    }
}

TEST(DriveHealth, IsNotTakenForAMerePredictionWhenMoreIsWrong) {
  constexpr std::uint8_t prediction = 0b0111;
  const struct {
    std::string state;
    std::string_view status;
  } cases[] = {{"ok", "PREDICTIVE_FAILURE"},       {"failed", "FAILED"},
               {"not-supported", "NOT_SUPPORTED"}, {"size-not-valid", "SIZE_NOT_VALID"},
               {"erasing", "ERASE_IN_PROGRESS"},   {"erase-queued", "QUEUED_FOR_ERASE"}};
  // The prediction flags are set for every row, but they decide the status only where the state is
  // ok.
  for (const auto& [state, status] : cases) {
    OneDrive drive("controller", "sas-drive state=" + state);
    drive.tells([](DriveStatus& s) { s.bMoreDeviceFlags = prediction; });
    EXPECT_EQ(value_of(drive.read(), ATTR_NAME_STATUS), status);
    // 0x0600 is `known` and `worn_out` of the wear test below, 0x0400 + 0x0200. It is or-ed in
    // because the same field also carries the controller's word on an erase, which must survive.
    drive.tells([](DriveStatus& s) { s.wExtraDeviceFlags = s.wExtraDeviceFlags | 0x0600; });
    EXPECT_EQ(value_of(drive.read(), ATTR_NAME_STATUS), status);
  }
}

TEST(DriveHealth, StaysAnEraseWhenTheControllerDoesNotSayHowFarItIs) {
  // With a readable erase state, `erased` gives ERASE_COMPLETED and 100. Without it the status
  // falls back to an erase running at 0 percent, so the drive is not taken for finished.
  const Attributes erased = {
      {ATTR_NAME_STATUS, "ERASE_IN_PROGRESS"}, {ATTR_NAME_ERASE_STATUS, ""}, {ATTR_NAME_ERASE_PERCENT_COMPLETE, "0"}};
  OneDrive drive("controller", "sas-drive state=erased");
  drive.machine->traffic.disturb(Fault::failed, simulator::bmic(0xE5));
  expect(drive.read(), erased);
  // The command succeeds this time, but the offset lies far beyond the reply, so the result must
  // equal that of the failed command.
  payload::ERASE_STATE reply{.wOffsetToPhysicalDriveEraseState = 0xFFFFFFFF,
                             .wMaximumPhysicalDevicesSupported = 256,
                             .dwFixedStructureLength = 24};
  drive.machine->traffic.answer(simulator::bmic(0xE5), {bytes_of(reply)});
  expect(drive.read(), erased);
}

TEST(DriveHealth, IsAskedOfTheDriveWhereTheControllerCannotErase) {
  // 0x03 is REQUEST SENSE, and 0x85 is ATA PASS-THROUGH, by which a SATA drive is asked for the
  // same.
  const struct {
    std::string kind;
    std::uint8_t question;
  } kinds[] = {{"sas-drive", 0x03}, {"sata-drive", 0x85}};
  for (const auto& [kind, question] : kinds) {
    const auto ask = [&](const char* state, std::optional<Fault> fault = {}) {
      OneDrive drive(old_controller, kind + " state=" + state);
      // Without these flags the controller says nothing of an erase, so the status can come only
      // from the drive's own answer.
      drive.tells([](DriveStatus& s) { s.wExtraDeviceFlags = 0; });
      if (fault) drive.machine->traffic.disturb(*fault, scsi(question), 100);
      return value_of(drive.read(), ATTR_NAME_STATUS);
    };
    SCOPED_TRACE(kind);
    EXPECT_EQ(ask("ok"), "OK");
    EXPECT_EQ(ask("erasing"), "ERASE_IN_PROGRESS");
    EXPECT_EQ(ask("erase-failed"), "ERASE_FAILED");
    // A question that went unanswered leaves the state open, hence UNKNOWN and not OK.
    for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::not_ready})
      EXPECT_EQ(ask("ok", fault), "UNKNOWN") << static_cast<int>(fault);

    OneDrive drive(old_controller, kind);
    // A refusal for an invalid opcode is an answer: the drive does not know the command, so this
    // is not held against it and the status stays OK.
    drive.machine->traffic.answer(scsi(question), simulator::Answer::refusal(simulator::invalid_opcode));
    EXPECT_EQ(value_of(drive.read(), ATTR_NAME_STATUS), "OK");
  }

  OneDrive drive(old_controller, "sas-drive state=erasing percent=40");
  drive.tells([](DriveStatus& s) { s.wExtraDeviceFlags = 0; });
  expect(drive.read(), {{ATTR_NAME_SANITIZE_ERASE_RUNNING, "TRUE"},
                        {ATTR_NAME_ERASE_PATTERN, "SANITIZE_UNKNOWN"},
                        {ATTR_NAME_ERASE_PERCENT_COMPLETE, "40"}});
  drive.machine->traffic.disturb(Fault::cut_short, scsi(0x03));
  EXPECT_EQ(value_of(drive.read(), ATTR_NAME_STATUS), "UNKNOWN");

  // It tells first that it was reset.
  OneDrive reset(old_controller, "sas-drive");
  simulator::Bytes sense(32);
  // Fixed-format sense data with key 6, unit attention. Byte 7 counts the bytes after the first
  // eight, 8 + 24 = 32, the size of the reply. The reset is reported in place of the erase state,
  // so nothing is known of that.
  sense[0] = 0x70, sense[2] = 0x06, sense[7] = 24;
  reset.machine->traffic.answer(scsi(0x03), {sense});
  EXPECT_EQ(value_of(reset.read(), ATTR_NAME_STATUS), "UNKNOWN");

  // Half of the erase is done, and the sense data has the older format.
  OneDrive sata(old_controller, "sata-drive");
  // Status 2 is CHECK CONDITION, with which the ATA registers come back as sense data. The byte
  // 0x80 is the upper half of the progress, 0x8000 of 0x10000.
  sata.machine->traffic.answer(scsi(0x85), {.status = 2, .sense = {0x70, 0, 1, 0, 0x50, 0, 0, 10, 0x40, 0, 0x80, 0}});
  expect(sata.read(), {{ATTR_NAME_STATUS, "ERASE_IN_PROGRESS"}});

  OneDrive untold(old_controller, "sata-drive state=erasing");
  untold.tells([](DriveStatus& s) { s.wExtraDeviceFlags = 0; });
  untold.machine->traffic.answer(scsi(0x85), {.status = 2});  // without registers
  expect(untold.read(), {{ATTR_NAME_STATUS, "UNKNOWN"}});

  // 0x48 is SANITIZE. Left to the simulator, it leads to the restricted failure; a timeout or an
  // empty answer leads to the plain one. The status is still ERASE_FAILED after the empty answer.
  OneDrive let_go(old_controller, "sas-drive state=erase-failed");
  let_go.tells([](DriveStatus& s) { s.wExtraDeviceFlags = 0; });
  expect(let_go.read(), {{ATTR_NAME_ERASE_STATUS, "RESTRICTED_SANITIZE_FAILED"}});
  let_go.machine->traffic.disturb(Fault::timed_out, scsi(0x48));
  expect(let_go.read(), {{ATTR_NAME_ERASE_STATUS, "SANITIZE_FAILED"}});
  let_go.machine->traffic.answer(scsi(0x48), {});
  expect(let_go.read(), {{ATTR_NAME_STATUS, "ERASE_FAILED"}, {ATTR_NAME_ERASE_STATUS, "SANITIZE_FAILED"}});
}

TEST(DriveHealth, IsNeverGoodOfADriveThatIsErasedWhateverFails) {
  for (const std::string line : {"sas-drive state=erasing", "sata-drive state=erasing"})
    for (const bool only_drive_knows : {false, true}) {
      // Each call is given a machine of its own, and returns the drive's status with the log of
      // the commands sent.
      const auto status = [&](std::optional<Fault> fault, const simulator::Passage& command, OneDrive&& one) {
        if (only_drive_knows) one.tells([](DriveStatus& s) { s.wExtraDeviceFlags = 0; });
        if (fault)
          one.machine->traffic.disturb(
              *fault, [&](const auto& each) { return each == command; }, 100);
        const auto root = told::read(one.machine);
        const auto drives = Core::findDown<Schema::PhysicalDrive>(*root);
        // A drive that is not found is acceptable, but needs a text of its own, since an empty
        // status is forbidden below.
        return std::pair(drives.empty() ? "absent" : value_of(*drives[0], ATTR_NAME_STATUS),
                         one.machine->traffic.log());
      };
      // The undisturbed run supplies the commands; each is then failed in every way listed, one
      // per run, so a command added later is covered without changing the test.
      const auto [healthy_run, commands] = status({}, {}, {old_controller, line});
      EXPECT_EQ(healthy_run, "ERASE_IN_PROGRESS");
      for (const simulator::Passage& command : commands)
        for (const Fault fault :
             {Fault::refused, Fault::timed_out, Fault::failed, Fault::not_ready, Fault::cut_short}) {
          const std::string found = status(fault, command, {old_controller, line}).first;
          EXPECT_TRUE(found != "" && found != "OK" && found != "PREDICTIVE_FAILURE") << line << ", " << command;
        }
    }
}

TEST(DriveHealth, IsNotAskedOfADriveThatFailed) {
  OneDrive drive(old_controller, "sas-drive medium=solid-state state=failed");
  drive.read();
  for (const simulator::Passage& command : drive.machine->traffic.log()) EXPECT_NE(command.device, "sas-drive");
}

TEST(DriveHealth, IsNotKnownOfADriveThatIsNotRead) {
  // No machine is read here, so the module is initialised by hand before the first device is made.
  Interface::StorageMod::InitializeModule();
  const auto drive = std::make_shared<Schema::PhysicalDrive>("", 0, Schema::PhysicalDrive::unassigned);
  EXPECT_EQ(value_of(*drive, ATTR_NAME_STATUS), "UNKNOWN");
  // An OK is planted, so that the refresh must take it back rather than merely leave the first
  // value.
  drive->Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_OK);
  drive->Refresh();  // there is no controller above it
  EXPECT_EQ(value_of(*drive, ATTR_NAME_STATUS), "UNKNOWN");
}

/// The drive as it is read when its controller has these flags.
Schema::PhysicalDrive& read_with(OneDrive& one, std::initializer_list<std::string_view> flags) {
  // The first read builds the tree; the flags then go on the drive's parent, and only the drive is
  // refreshed, which sees them. The other way round, the refresh would run without them.
  Schema::PhysicalDrive& drive = one.read();
  for (const std::string_view flag : flags) drive.pParent()->PublishFlag(flag, true);
  drive.Refresh();
  return drive;
}

TEST(DriveWear, IsToldByTheController) {
  // The first two are bits of `flags`, but `log_full` is the top bit of `used`; with it set there
  // is no use or lifetime to tell.
  constexpr std::uint16_t known = 0x0400, worn_out = 0x0200, log_full = 0x8000;
  // `used` is in hundredths of a percent: 1234 is 12.34 %. The days left follow from the use so
  // far: 5000 h * (10000 - 1234) / 1234 = 35518 h, which is 1479 whole days; with 9500 it is 263
  // h, 10 days, below 56. Beyond 100 % the days are 0, not a negative number.
  const struct {
    std::uint16_t flags, used;
    Attributes expected;
  } cases[] = {
      {known,
       1234,
       {{ATTR_NAME_EXINFO_POWER_ON_HOURS, "5000"},
        {ATTR_NAME_EXINFO_SSD_UTILIZATION, "12.340000"},
        {ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, "1479"},
        {ATTR_NAME_EXINFO_HAS_56DAY_WARNING, "FALSE"},
        {ATTR_NAME_EXINFO_HAS_UTILIZATION_WARNING, "NONE"}}},
      {known,
       9500,
       {{ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, "10"},
        {ATTR_NAME_EXINFO_HAS_56DAY_WARNING, "TRUE"},
        {ATTR_NAME_EXINFO_HAS_UTILIZATION_WARNING, "5PERCENT"}}},
      {known,
       12000,
       {{ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, "0"},
        {ATTR_NAME_EXINFO_HAS_UTILIZATION_WARNING, "2PERCENT"}}},
      {known,
       log_full,
       {{ATTR_NAME_EXINFO_LOG_FULL, "TRUE"},
        {ATTR_NAME_EXINFO_SSD_UTILIZATION, ""},
        {ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, ""}}},
      {known | worn_out,
       1234,
       {{ATTR_NAME_EXINFO_HAS_SMART_TRIP_SSD_WEAROUT, "TRUE"},
        {ATTR_NAME_EXINFO_SSD_UTILIZATION, "12.340000"},
        {ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, ""}}},
      {0, 1234, {{ATTR_NAME_EXINFO_SUPPORTED, "FALSE"}, {ATTR_NAME_EXINFO_POWER_ON_HOURS, ""}}},
  };
  for (const auto& [flags, used, expected] : cases) {
    SCOPED_TRACE(used);
    OneDrive drive("controller", "sas-drive");
    drive.tells([&, told_flags = flags, told_used = used](DriveStatus& s) {
      s.bDeviceType = 9;  // the drive itself isn't asked
      s.dwRPM = 1;
      s.wExtraDeviceFlags = told_flags;
      s.wPowerOnHours = 5000;
      s.wPercentEnduranceUsed = told_used;
    });
    expect(read_with(drive, {ATTR_NAME_GASGAUGE_SUPPORTED}), expected);
  }
}

TEST(DriveWear, IsToldByTheDriveWhereTheControllerCannot) {
  simulator::Bytes wear_log(512);
  wear_log[18] = 0x10;  // 4096 hours
  wear_log[26] = 0x04;  // 10.24 %
  // The same estimate as above: 4096 h * (10000 - 1024) / 1024 = 35904 h = 1496 days.
  const Attributes of_wear_log = {{ATTR_NAME_EXINFO_SUPPORTED, "TRUE"},
                                  {ATTR_NAME_EXINFO_POWER_ON_HOURS, "4096"},
                                  {ATTR_NAME_EXINFO_SSD_UTILIZATION, "10.240000"},
                                  {ATTR_NAME_EXINFO_LOG_FULL, "FALSE"},
                                  {ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, "1496"}};
  // The keys of `logs` hold page and subpage: 0x1100 is page 0x11, listed as 11. In the first row
  // the last four bytes of page 0x15 are 0x00401640 = 4200000 minutes = 70000 hours, and page 0x11
  // ends with 20 %. That leaves 70000 * 80 / 20 = 280000 h, or 11666 days.
  const struct {
    const char* kind;
    std::map<std::uint16_t, simulator::Bytes> logs;
    std::string_view list;
    Attributes expected;
  } cases[] = {
      {"sas-drive",
       {{0x1100, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 20}}, {0x1500, {0, 0, 0, 0, 0, 0, 0, 0, 0x00, 0x40, 0x16, 0x40}}},
       "00 11 15 ",
       {{ATTR_NAME_EXINFO_SUPPORTED, "TRUE"},
        {ATTR_NAME_EXINFO_POWER_ON_HOURS, "70000"},
        {ATTR_NAME_EXINFO_SSD_UTILIZATION, "20.000000"},
        {ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, "11666"}}},
      {"sas-drive", {{0x3600, wear_log}}, "00 36 ", of_wear_log},
      {"sas-drive",
       {{0x2F00, {0, 0, 0, 0, 0, 0, 0, 0, 0x5D, 0x73}}, {0x3600, wear_log}},
       "00 2f 36 ",
       {{ATTR_NAME_EXINFO_HAS_SMART_TRIP_SSD_WEAROUT, "TRUE"},
        {ATTR_NAME_EXINFO_POWER_CYCLES, "1567817728"},
        {ATTR_NAME_EXINFO_SSD_REMAINING_DAYS_UNTIL_WEAROUT, ""}}},
      {"sas-drive", {}, "00 ", {{ATTR_NAME_EXINFO_SUPPORTED, "FALSE"}, {ATTR_NAME_EXINFO_POWER_ON_HOURS, ""}}},
      {"sata-drive", {{0xB600, wear_log}}, "00 b6 ", of_wear_log},
      {"sata-drive", {{0x0401, simulator::Bytes(512)}}, "00 04 ", {{ATTR_NAME_EXINFO_SUPPORTED, "FALSE"}}},
  };
  for (const auto& [kind, logs, list, expected] : cases) {
    SCOPED_TRACE(std::string(kind) + ", logs " + std::string(list));
    OneDrive one("controller", std::string(kind) + " medium=solid-state");
    one.device().logs = logs;
    const Schema::PhysicalDrive& drive = one.read();
    EXPECT_EQ(drive.getValueFor(ATTR_NAME_EXINFO_SUPPORTED_LOG_PAGE_LIST), list);
    expect(drive, expected);
    // Within one read no command block may be sent to the drive twice. `kind` is also the device's
    // name in the traffic; the check for emptiness keeps the loop from passing with nothing to
    // compare.
    std::vector<simulator::Bytes> questions;
    for (const auto& passage : one.machine->traffic.log())
      if (passage.device == kind) questions.push_back(passage.block);
    EXPECT_FALSE(questions.empty());
    for (const auto& question : questions) EXPECT_EQ(std::ranges::count(questions, question), 1);

    // The same drive behind a plain adapter becomes another type of device and must tell the same,
    // with no controller to help.
    const Machine without_controller{"host-bus-adapter", std::string(kind) + " medium=solid-state"};
    without_controller->device<simulator::ScsiDevice>(kind).logs = logs;
    const auto root = told::read(without_controller);
    const auto& behind_adapter = *Core::findDown<Schema::NonKestroArrayPhysicalDrive>(*root).at(0);
    EXPECT_EQ(behind_adapter.getValueFor(ATTR_NAME_EXINFO_SUPPORTED_LOG_PAGE_LIST), list);
    expect(behind_adapter, expected);
  }
}

TEST(DriveStatistics, AreWhatTheControllerCounts) {
  // 119 minutes of reference time are one full hour. A counter of 0xFFFFFFFF is taken as not known
  // and left blank, and 1 << 40 sectors need more than 32 bits to come through whole.
  payload::SENSE_MNP_STATISTICS counted{
      .dwReferenceTime = 119, .dwReadErrorsHard = 0xFFFFFFFF, .qwSectorsWritten = 1ull << 40, .wSpinRetries = 3};
  OneDrive one("controller", "sas-drive");
  one.machine->traffic.answer(simulator::bmic(0xA0), {bytes_of(counted)});
  expect(one.read(), {{ATTR_NAME_MNP_SERVICE_HOURS, ""}});
  one.tells([](DriveStatus& s) { s.bDriveStamped = 1; });
  expect(one.read(), {{ATTR_NAME_STATUS, "OK"},
                      {ATTR_NAME_MNP_SERVICE_HOURS, "1"},
                      {ATTR_NAME_MNP_HARD_READ_ERRORS, ""},
                      {ATTR_NAME_MNP_SECTORS_WRITTEN, "1099511627776"},
                      {ATTR_NAME_MNP_SPIN_UP_ERRORS, "3"}});
}

TEST(DriveSanitize, IsToldByTheController) {
  // 0x87 means no support although its low bits are set, and the methods are then blank, not
  // FALSE.
  const struct {
    const char* kind;
    std::uint8_t support, policy;
    Attributes expected;
  } cases[] = {
      {"sas-drive",
       0x15,
       0x08,
       {{ATTR_NAME_SANITIZE_ERASE_SUPPORTED, "TRUE"},
        {ATTR_NAME_SANITIZE_WHITELISTED_DRIVE, "FALSE"},
        {ATTR_NAME_SANITIZE_METHOD_OVERWRITE_SUPPORTED, "TRUE"},
        {ATTR_NAME_SANITIZE_METHOD_BLOCK_ERASE_SUPPORTED, "FALSE"},
        {ATTR_NAME_SANITIZE_METHOD_CRYPTO_SCRAMBLE_SUPPORTED, "TRUE"},
        {ATTR_NAME_SANITIZE_UNRESTRICTED_SUPPORTED, "TRUE"},
        {ATTR_NAME_SANITIZE_LOCK, ""},
        {ATTR_NAME_SANITIZE_ESTIMATED_TIME, "120"},
        {ATTR_NAME_SANITIZE_CRYPTO_SCRAMBLE_ESTIMATED_TIME, ""}}},
      {"sata-drive",
       0x22,
       0x18,
       {{ATTR_NAME_SANITIZE_WHITELISTED_DRIVE, "TRUE"},
        {ATTR_NAME_SANITIZE_LOCK, "ANTIFREEZE"},
        {ATTR_NAME_SANITIZE_LOCK_FREEZE_ERROR, "TRUE"}}},
      {"sas-drive",
       0x87,
       0,
       {{ATTR_NAME_SANITIZE_ERASE_SUPPORTED, "FALSE"}, {ATTR_NAME_SANITIZE_METHOD_OVERWRITE_SUPPORTED, ""}}},
  };
  for (const auto& [kind, support, policy, expected] : cases) {
    OneDrive one("controller", kind);
    one.tells([told_support = support, told_policy = policy](DriveStatus& s) {
      s.bSanitizeEraseSupport = told_support;
      s.bSanitizePolicy = told_policy;
      s.wMaxBlockEraseTime = 120;
      // 0xFFFF stands for a time not told, so the crypto estimate is blank while the block erase
      // time of 120 is shown.
      s.wMaxCryptoEraseTime = 0xFFFF;
    });
    expect(read_with(one, {ATTR_NAME_CONTROLLER_SANITIZE_SUPPORTED, ATTR_NAME_SANITIZE_LOCK_ANTIFREEZE_SUPPORTED}),
           expected);
  }
}

TEST(DriveSanitize, IsToldByTheDriveWhereTheControllerCannot) {
  simulator::Bytes page(60);
  page[3] = 0x38;
  page[29] = 90;    // the time to overwrite it
  page[42] = 0x06;  // overwrite and block erase
  page[46] = 1;     // overwrite unrestricted
  const auto page_of = [](std::uint8_t number) {
    return [=](const simulator::Passage& passage) { return passage.block[0] == 0x12 && passage.block[2] == number; };
  };
  const Attributes of_page = {{ATTR_NAME_SANITIZE_WHITELISTED_DRIVE, "TRUE"},
                              {ATTR_NAME_SANITIZE_METHOD_OVERWRITE_SUPPORTED, "TRUE"},
                              {ATTR_NAME_SANITIZE_METHOD_BLOCK_ERASE_SUPPORTED, "FALSE"},
                              {ATTR_NAME_SANITIZE_UNRESTRICTED_SUPPORTED, "TRUE"},
                              {ATTR_NAME_SANITIZE_ESTIMATED_TIME, "90"}};
  OneDrive sas(old_controller, "sas-drive");
  expect(sas.read(), {{ATTR_NAME_SANITIZE_ERASE_SUPPORTED, "FALSE"}});
  // 0xA3 asks which commands are supported. The 3 says that this one is, 10 is the length of its
  // block, and 0x48 is SANITIZE, followed by a usage mask.
  sas.machine->traffic.answer(scsi(0xA3), {{0, 3, 0, 10, 0x48, 0x9F}});
  expect(sas.read(), {{ATTR_NAME_SANITIZE_WHITELISTED_DRIVE, "FALSE"},
                      {ATTR_NAME_SANITIZE_METHOD_BLOCK_ERASE_SUPPORTED, "TRUE"},
                      {ATTR_NAME_SANITIZE_UNRESTRICTED_SUPPORTED, "FALSE"}});
  // The list of pages names 0xD0 and has a length of 2; once the page itself answers, its values
  // are the ones shown.
  sas.machine->traffic.answer(page_of(0x00), {{0, 0, 0, 2, 0x00, 0xD0}});
  sas.machine->traffic.answer(page_of(0xD0), {page});
  expect(sas.read(), of_page);
  sas.tells([](DriveStatus& s) { s.bDeviceFlags = 0; });
  expect(sas.readAgain(), {{ATTR_NAME_SANITIZE_ESTIMATED_TIME, ""}});

  OneDrive sata(old_controller, "sata-drive");
  sata.device().logs[0xD000] = page;
  expect(sata.read(), of_page);

  OneDrive known(old_controller, "sata-drive");
  // The drive offers the same log as the one before, so only this page of the controller makes the
  // difference: its word goes before the drive's.
  add<payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1>(known.machine->device<KestroArray>("controller"),
                                                           {.bFlags1 = 1 << 2});
  known.device().logs[0xD000] = page;
  expect(known.read(), {{ATTR_NAME_SANITIZE_ERASE_SUPPORTED, "FALSE"}});  // as the controller says
}

}  // namespace
