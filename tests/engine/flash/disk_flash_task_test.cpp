/*
 * Runs whole flash tasks against simulated hardware and checks their status code, the commands
 * that were sent and the text that was reported. A test adds a drive with add, sets what the drive
 * and its controller will answer, and calls flash, which takes the inventory, runs one task and
 * leaves its report in said; commands then lists what was sent. The hook on_call lets the hardware
 * change its answers in the middle of a flash. In the expectations 20 stands for a finished flash,
 * 21 for one that waits for its activation, and 107 for a failure.
 */
#include "engine/flash/disk_flash_task.hpp"

#include <gtest/gtest.h>

#include "base/text.hpp"
#include "engine/runtime/extensions.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

using FlashType = hal::FlashDeviceBase::FlashType;
constexpr FlashType ndu = FlashType::ndu, deferred = FlashType::deferred;

/// What a drive is, besides a SAS drive behind a host bus adapter that takes modes 7 and 0Eh.
using Attributes = std::vector<std::pair<std::string_view, Hardware::Text>>;

/// It doesn't say when it runs new firmware.
const Attributes untold = {{names::PhysicalDriveAttrSPCRev, "6"}, {names::PhysicalDriveAttrActivateUcode, "0"}};

// The simulated hardware is shared by all steps of a test. Answers, failures and the hook stay in
// force until they are replaced, so loops set them again where a case depends on them.
struct DiskFlash : PackageRun, testing::Test {
  DiskFlash() {
    unsetenv("ZIDOVUD");
    // Tests that assign a whole new set of failures have to name this check again.
    hardware->failing = {"NVME_NDU_Check"};
  }

  /// With "array" the drive is behind a KestroArray controller that installs firmware itself; one in HBA mode doesn't.
  void add(const std::string& controller, const Attributes& attributes) {
    const std::string_view mode = controller == "hba mode" ? names::ATTR_VALUE_CONTROLLER_MODE_HBA
                                                           : names::ATTR_VALUE_CONTROLLER_MODE_KESTROARRAY;
    // Without this, attributes that an earlier case had set could remain on the drive.
    hardware->devices.erase("drive");
    hardware->add(
        controller,
        controller == "adapter" ? names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA : names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
        {{names::ATTR_NAME_CONTROLLER_MODE, mode}, {names::CtrlAttrImmediate, "1"}});
    Hardware::Attributes all = {{names::ATTR_NAME_DRIVE_MODEL, "VENDOR01MODEL-X"},
                                {names::PhysicalDriveAttrImmediate, "1"}};
    // The given attributes come last and win over the defaults, so a case can replace the model,
    // for instance.
    for (const auto& [symbol, value] : attributes) all[symbol] = value;
    add_drive("drive", all, controller);
  }

  /// The version that the drive tells from now on.
  void runs(std::string_view version) {
    Hardware::Bytes inquiry(95), identity(512);
    std::ranges::copy(version, inquiry.begin() + 32);
    // ATA text has the two bytes of each word swapped. The characters 0 to 3 of a version go to
    // offsets 47, 46, 49 and 48.
    for (std::size_t i = 0; i < version.size(); ++i) identity[46 + (i ^ 1)] = version[i];
    hardware->answers["SCSI_Inquiry drive"] = inquiry;
    hardware->answers["ATA_IdentifyDevice drive"] = identity;
  }

  // The inventory must follow add, since it reads the devices. The list of sent commands is
  // emptied after it, so that only those of the task are counted.
  int flash(FlashType type) {
    take_inventory();
    hardware->sent.clear();
    device("drive")->setFlashType(type, true);
    DiskFlashTask task(context, {device("drive")});
    task.run();
    said = task.toStr();
    return task.outcome().code();
  }

  /// All that was sent for the flash itself.
  std::string commands() const {
    std::vector<std::string> calls;
    // Pauses and resumptions of I/O are left out, so the expected lists don't depend on how often
    // they occur.
    for (const Hardware::Sent& sent : hardware->sent)
      if (!sent.call.starts_with("BMIC_PauseB") && !sent.call.starts_with("BMIC_ResumeB")) calls.push_back(sent.call);
    return Extensions::Container::join(calls, ", ");
  }

  std::string said;
};

const std::string_view sata = names::ATTR_VALUE_INTERFACE_SATA;

TEST_F(DiskFlash, SendsTheImageOnceAndWhole) {
  // The same drive gets different commands by its interface, its modes and its controller. Behind
  // a host bus adapter the image goes straight to the drive, in mode 14 when deferred and in mode
  // 7 otherwise; behind the array controller it goes inside a package, and a second command tells
  // the controller to install it.
  const struct {
    const char* controller;
    Attributes drive;
    FlashType type;
    int status;
    const char* commands;
  } cases[] = {
      {"adapter", {}, deferred, 21, "NVME_NDU_Check drive, SCSI_WriteBuffer drive 14 0 0"},
      {"adapter", {}, ndu, 20, "NVME_NDU_Check drive, SCSI_WriteBuffer drive 7 0 1"},
      {"adapter",
       {{names::ATTR_NAME_INTERFACE, sata}},
       ndu,
       20,
       "NVME_NDU_Check drive, ATA_DownloadMicrocode drive 3 1"},
      {"adapter",
       {{names::ATTR_NAME_INTERFACE, sata}, {names::PhysicalDriveAttrFastWrBufModes, "16"}},
       ndu,
       20,
       "NVME_NDU_Check drive, ATA_DownloadMicrocode drive 7 1"},
      {"adapter",
       {{names::ATTR_NAME_INTERFACE, sata},
        {names::PhysicalDriveAttrFastWrBufModes, "5"},
        {names::PhysicalDriveAttrPOA_SUP, "1"},
        {names::PhysicalDriveAttrHRA_SUP, "1"}},
       deferred,
       21,
       "NVME_NDU_Check drive, ATA_DownloadMicrocode drive 13 0"},
      {"adapter",
       {{names::ATTR_NAME_INTERFACE, "ATTR_VALUE_INTERFACE_NVME_SSD"}},
       deferred,
       21,
       "NVME_WriteBuffer drive, NVME_ActivateWithoutReset drive"},
      {"hba mode",
       {},
       deferred,
       21,
       "NVME_NDU_Check drive, BMIC_SetDeferredUpdateStatus drive 8, SCSI_WriteBuffer drive 14 0 0, "
       "PerformRequeryOperation hba mode"},
      {"array", {}, deferred, 21, "BMIC_WriteDeferredUpdate drive, BMIC_SetDeferredUpdateStatus drive 2"},
      {"array", {}, ndu, 20, "BMIC_WriteDeferredUpdate drive, BMIC_SetDeferredUpdateStatus drive 2"},
  };
  // The drive tells the new version, without which the flashes that aren't deferred couldn't end
  // with 20.
  runs("0002");
  for (const auto& each : cases) {
    // The array controller must report that it holds the package. The others get an answer of 156
    // zeros.
    hardware->answers["BMIC_SenseDeferredUpdateStatus drive"] =
        each.controller == std::string("array") ? waiting_package() : Hardware::Bytes(156);
    add(each.controller, each.drive);
    EXPECT_EQ(flash(each.type), each.status) << said;
    EXPECT_EQ(commands(), each.commands);
    std::string received;
    for (const auto& [call, data] : hardware->sent) {
      const bool package = call.starts_with("BMIC_WriteDeferredUpdate");
      // A package has records before the image, and its header tells where the image starts. Other
      // commands carry nothing but image bytes.
      const std::size_t start = package ? record_at<payload::DDFF_HEADER>(data).dwDataOffset.value() : 0;
      received.append(data.begin() + start, data.end());
    }
    // The data of all commands is joined before it is compared, so an image sent twice or a
    // missing piece would both show.
    EXPECT_EQ(received, image) << each.commands;
  }
}

TEST_F(DiskFlash, NeverTakesAFailureForSuccess) {
  const Attributes serial_ata = {{names::ATTR_NAME_INTERFACE, sata}};
  const Attributes up_to_date = {{names::ATTR_NAME_FIRMWARE_REVISION, "0002"}};
  // When only the last write fails, the version decides: a drive that now tells 0002 has activated
  // the image and the result is 20, with 0001 it is 107. The version proves nothing if the drive
  // ran 0002 before, or if the flash was deferred, so these are failures as well. An untold drive
  // that took all commands but still tells 0001 gives 101 and not 107.
  const struct {
    const char* controller;
    Attributes drive;
    FlashType type;
    std::set<std::string> failing;
    const char* version;  ///< that the drive tells after the flash
    int status;
  } cases[] = {
      {"adapter", {}, deferred, {"SCSI_WriteBuffer"}, "0002", 107},
      {"adapter", {}, deferred, {"last SCSI_WriteBuffer"}, "0002", 107},
      {"adapter", {}, ndu, {"SCSI_WriteBuffer"}, "0002", 107},
      {"adapter", {}, ndu, {"last SCSI_WriteBuffer"}, "0002", 20},
      {"adapter", {}, ndu, {"last SCSI_WriteBuffer"}, "0001", 107},
      {"adapter", up_to_date, ndu, {"last SCSI_WriteBuffer"}, "0002", 107},
      {"adapter", untold, ndu, {"last SCSI_WriteBuffer"}, "0001", 107},
      {"adapter", untold, ndu, {}, "0001", 101},
      {"adapter", {}, ndu, {}, "0001", 107},
      {"adapter", {{names::PhysicalDriveAttrFastWrBufModes, "0"}}, ndu, {}, "0002", 140},
      {"adapter", serial_ata, ndu, {"ATA_DownloadMicrocode"}, "0002", 107},
      {"adapter", serial_ata, ndu, {}, "0001", 107},
      {"adapter",
       {{names::ATTR_NAME_INTERFACE, "ATTR_VALUE_INTERFACE_NVME_SSD"}},
       deferred,
       {"NVME_WriteBuffer"},
       "0002",
       107},
      {"array", {{names::ATTR_NAME_DRIVE_MODEL, "VENDOR01"}}, deferred, {}, "0002", 107},
      {"array", {}, deferred, {"BMIC_WriteDeferredUpdate"}, "0002", 130},
      {"array", {}, deferred, {"BMIC_SetDeferredUpdateStatus"}, "0002", 107},
      {"array", {}, deferred, {}, "0002", 130},  // its answer to the question for the package's status is missing
      {"array", {}, ndu, {}, "0001", 107},
      {"array", untold, ndu, {}, "0001", 107},  // likewise
  };
  // One case starts with the version that is to be flashed, and without this option such a drive
  // would be passed over.
  add_option("--rewrite");
  for (const auto& each : cases) {
    add(each.controller, each.drive);
    // Replaces the failures of the case before, and with them the check that has to fail in all
    // cases.
    hardware->failing = each.failing;
    hardware->failing.insert("NVME_NDU_Check");
    runs(each.version);
    // The difference of the addresses is the number of the case, counted from zero.
    EXPECT_EQ(flash(each.type), each.status) << &each - cases << ": " << said << commands();
  }
  const std::string log = engineering_log(), ignored = "Ignoring failure of last (activating) command";
  EXPECT_NE(log.find(ignored), std::string::npos);
  // The first and the last find are at the same place only if the message was logged once in all
  // the cases.
  EXPECT_EQ(log.find(ignored), log.rfind(ignored)) << "only the one that ended well";
}

/// It changes over at once or by a reboot, and may call the latter a failure.
TEST_F(DiskFlash, SendsAnNvmeDriveItsImageASecondTime) {
  const std::string sent = "NVME_WriteBuffer drive", activated = ", NVME_ActivateWithoutReset drive",
                    again = ", " + sent;
  // A failed activation leads to a second write. That one may fail when the first write had
  // succeeded, or when the drive asks for a reset; only without both is the flash a failure.
  const struct {
    bool first, activation, second, wants_reset;
    int status;
    std::string commands;
  } cases[] = {
      {true, true, false, false, 21, sent + activated},
      {true, false, true, false, 21, sent + activated + again},
      {true, false, false, false, 21, sent + activated + again},  // it has the image since the first time
      {false, true, true, false, 21, sent + again},
      {false, true, false, true, 21, sent + again},
      {false, true, false, false, 107, sent + again},
  };
  add("adapter", {{names::ATTR_NAME_INTERFACE, "ATTR_VALUE_INTERFACE_NVME_SSD"}});
  for (const auto& each : cases) {
    hardware->wants_reset = each.wants_reset;
    // The hook chooses the failures as a call comes in, so they hold for that same call. The count
    // of images lives in the lambda and starts at zero again with each case.
    hardware->on_call = [&, images = 0](const std::string& call) mutable {
      // Removes what was set for the call before, or a failed first write would make the second
      // fail too.
      hardware->failing.clear();
      if (call == sent && !(++images == 1 ? each.first : each.second)) hardware->failing = {"NVME_WriteBuffer"};
      if (!each.activation) hardware->failing.insert("NVME_ActivateWithoutReset");
    };
    EXPECT_EQ(flash(deferred), each.status) << said;
    EXPECT_EQ(commands(), each.commands);
  }
}

/// It took the package and was told to install it, and may be slow to check it.
TEST_F(DiskFlash, CountsOnAControllerOnlyWhileItHoldsThePackage) {
  // These are values of byte 8 in the controller's answer. Only pending means that it has checked
  // the package and will install it.
  constexpr std::uint8_t unknown = 0, loading = 1, pending = 2, cancelled = 8, failed = 0x20;
  runs("0001");
  for (const std::uint8_t status : {unknown, loading, pending, cancelled, failed}) {
    add("array", {});
    Hardware::Bytes& answer = hardware->answers["BMIC_SenseDeferredUpdateStatus drive"] = waiting_package();
    answer[8] = status;
    // A status that stays at loading ends as a failure too, because the task can't wait for it
    // forever.
    EXPECT_EQ(flash(deferred), status == pending ? 21 : 107) << int{status} << said;
    // The same answers for a flash that isn't deferred. The drive still tells 0001, so even a
    // pending package gives no more than 101.
    add("array", untold);
    EXPECT_EQ(flash(ndu), status == pending ? 101 : 107) << int{status} << said;
  }
  // The status is that of a waiting package, but its version isn't the one that was sent.
  hardware->answers["BMIC_SenseDeferredUpdateStatus drive"] = waiting_package("0003");
  EXPECT_EQ(flash(deferred), 107) << "it holds another one" << said;

  int questions = 0;
  Hardware::Bytes& answer = hardware->answers["BMIC_SenseDeferredUpdateStatus drive"] = waiting_package();
  answer[8] = loading;
  // The third question is the first to be answered with pending. A task that gave up at the first
  // loading would fail here.
  hardware->on_call = [&](const std::string& call) {
    if (call.starts_with("BMIC_SenseDeferredUpdateStatus") && ++questions == 3) answer[8] = pending;
  };
  EXPECT_EQ(flash(deferred), 21) << said;
}

/// It would undo the flash at the next boot.
TEST_F(DiskFlash, BeginsOnlyWhenTheControllerKeepsNoOtherFirmware) {
  // If the controller can't cancel, its status decides: 0 means that it holds nothing and the
  // flash may begin, while a pending package or no answer at all stops it.
  const struct {
    bool cancels;
    std::optional<std::uint8_t> status;
    int outcome;
  } cases[] = {{true, 8, 20}, {true, {}, 20}, {false, 0, 20}, {false, 2, 107}, {false, {}, 107}};
  for (const auto& [cancels, status, outcome] : cases) {
    // With these two attributes the image is written straight to the drive although it is behind
    // an array controller.
    add("array", {{names::PhysicalDriveAttrTFWDL, "1"}});
    hardware->devices["array"].attributes[names::CtrlAttrFlashDirect] = "1";
    runs("0002");
    hardware->failing = {"NVME_NDU_Check", cancels ? "" : "BMIC_SetDeferredUpdateStatus"};
    // The answer of the case before has to go, so that a case without a status leaves the question
    // unanswered.
    hardware->answers.erase("BMIC_SenseDeferredUpdateStatus drive");
    if (status) (hardware->answers["BMIC_SenseDeferredUpdateStatus drive"] = waiting_package())[8] = *status;
    EXPECT_EQ(flash(ndu), outcome) << cancels << testing::PrintToString(status) << said;
    // Both sides must agree: the image is sent exactly when the outcome isn't 107. A refusal that
    // came after the image would be too late.
    EXPECT_EQ(commands().find("SCSI_WriteBuffer") == std::string::npos, outcome == 107) << commands();
  }
}

/// Another package, or an end to this one, would come in its way. It may say too late that it was told to begin.
TEST_F(DiskFlash, LeavesAloneAControllerThatIsStillFlashingTheDrive) {
  constexpr std::uint8_t pending = 2, running = 4, done = 0x10;
  const std::string question = "BMIC_SenseDeferredUpdateStatus drive", begin = "BMIC_SetDeferredUpdateStatus drive 2";
  // An empty answer means that the controller doesn't reply while it works. Forty questions are
  // waited out, but a thousand are more than the task's patience, and it then ends with 107.
  const struct {
    std::optional<std::uint8_t> answer;  ///< from the beginning on
    int seconds;                         ///< until it is done
    int status;
  } cases[] = {{running, 40, 20}, {running, 1000, 107}, {{}, 10, 20}, {{}, 1000, 107}, {pending, 40, 20}};
  // All cases run twice, because the command to begin may report a failure although the controller
  // has begun.
  for (const char* failing : {"", "BMIC_SetDeferredUpdateStatus"})
    for (const auto& [answer, seconds, status] : cases) {
      add("array", {});
      runs("0001");
      hardware->failing = {"NVME_NDU_Check", failing};
      hardware->answers[question] = Hardware::Bytes(156);
      int questions = 0;
      hardware->on_call = [&, answer = answer, seconds = seconds](const std::string& call) {
        // Before this command the controller reports zeros, so the task finds it idle. From here
        // on it gives the answer of the case, and the questions are counted anew.
        if (call == begin) {
          hardware->answers.erase(question);
          if (answer) (hardware->answers[question] = waiting_package())[8] = *answer;
          questions = 0;
        }
        // A controller that first says pending starts its work only at the fifth question. The
        // task must not take the early answer for the final one.
        if (call == question && ++questions == 5 && answer == pending) hardware->answers[question][8] = running;
        // One question stands for one second. When the count is reached the controller reports
        // done and the drive tells the new version, both at once.
        if (call != question || questions != seconds) return;
        (hardware->answers[question] = waiting_package())[8] = done;
        runs("0002");
      };
      SCOPED_TRACE(testing::Message() << failing << testing::PrintToString(answer) << seconds);
      EXPECT_EQ(flash(ndu), status) << said;
      // Exactly one package and one command to begin, even after a failure: no second try and no
      // cancelling.
      EXPECT_EQ(commands(), "BMIC_WriteDeferredUpdate drive, " + begin);
      // The warning has to be there when the task stops waiting, since the controller may still be
      // writing, and must be absent when the flash has ended.
      EXPECT_EQ(said.find("Don't reboot the host yet") != said.npos, status == 107) << said;
    }
}

/// It ran the same version before.
TEST_F(DiskFlash, TakesNoVersionForTheEndOfARewrite) {
  constexpr std::uint8_t running = 4, cancelled = 8, done = 0x10, failed = 0x20;
  const std::string question = "BMIC_SenseDeferredUpdateStatus drive";
  add_option("--rewrite");
  runs("0002");
  // The drive tells 0002 before and after, so only the controller's own report of done may give
  // 20. Running and no answer end with 107 when the time is over.
  for (const auto& [end, status] :
       {std::pair(std::optional(done), 20), {cancelled, 107}, {failed, 107}, {running, 107}, {{}, 107}}) {
    add("array", {{names::ATTR_NAME_FIRMWARE_REVISION, "0002"}});
    hardware->answers[question] = Hardware::Bytes(156);
    hardware->on_call = [&, end = end](const std::string& call) {
      // The installation ends at the moment it is begun; until then the controller answers with
      // zeros.
      if (call != "BMIC_SetDeferredUpdateStatus drive 2") return;
      hardware->answers.erase(question);
      if (end) (hardware->answers[question] = waiting_package())[8] = *end;
    };
    EXPECT_EQ(flash(ndu), status) << testing::PrintToString(end) << said;
  }
}

TEST_F(DiskFlash, BeginsOnlyWhenTheControllerIsDoneWithTheDrive) {
  add("array", {});
  (hardware->answers["BMIC_SenseDeferredUpdateStatus drive"] = waiting_package())[8] = 4;
  // Status 4 means that the controller is still flashing, so the drive is refused before a single
  // command is sent.
  EXPECT_EQ(flash(deferred), 103) << said;
  EXPECT_EQ(commands(), "");
  // The option lifts this refusal for a package, which the controller installs by itself.
  add_option("--force-ignore-bad-dev-status");
  EXPECT_EQ(flash(deferred), 21) << said;

  // Now the image would go straight to the drive, and there a busy controller stops the flash in
  // spite of the option.
  add("array", {{names::PhysicalDriveAttrTFWDL, "1"}});
  hardware->devices["array"].attributes[names::CtrlAttrFlashDirect] = "1";
  EXPECT_EQ(flash(ndu), 107) << said;
  EXPECT_EQ(commands(), "NVME_NDU_Check drive") << "half an image would be left";
}

TEST_F(DiskFlash, TriesAllWaysInTheirOrder) {
  add("array", {{names::PhysicalDriveAttrFastWrBufModes, "24"}});
  runs("0001");
  (hardware->answers["BMIC_SenseDeferredUpdateStatus drive"] = waiting_package())[8] = 0x20;
  EXPECT_EQ(flash(ndu), 107);
  EXPECT_NE(engineering_log().find("The last firmware that its controller had for this drive couldn't be installed"),
            std::string::npos);
  const std::string once = "BMIC_WriteDeferredUpdate drive, BMIC_SetDeferredUpdateStatus drive 2, ";
  // The package is sent and begun twice, as each installation ends with the failed status 20h. The
  // last command, with 8, cancels it, so that the controller doesn't keep it for later.
  EXPECT_EQ(commands(), once + once + "BMIC_SetDeferredUpdateStatus drive 8");

  add("adapter", {{names::ATTR_NAME_INTERFACE, sata}, {names::PhysicalDriveAttrFastWrBufModes, "11"}});
  hardware->failing.insert("ATA_DownloadMicrocode");
  EXPECT_EQ(flash(ndu), 107);
  const std::string mode_3 = ", ATA_DownloadMicrocode drive 3 1", mode_14 = ", ATA_DownloadMicrocode drive 14 1";
  // Each mode is tried three times before the next one gets its turn.
  EXPECT_EQ(commands(), "NVME_NDU_Check drive" + mode_3 + mode_3 + mode_3 + mode_14 + mode_14 + mode_14);
}

TEST_F(DiskFlash, FlashesOnlyTheDriveThatWasChosenAndIsWell) {
  using Drive = Hardware::Attributes;
  // A serial number still matches if one of the two is the beginning of the other, so S12345
  // agrees with S1234 but not with S1299. One that has become empty doesn't match. If none was
  // known at the choice, the model must be the same. A drive that has the new version by now gives
  // 2, as there is nothing left to do.
  const struct {
    const char* serial_number;  ///< at the choice
    Drive now;
    const char* array_status;
    int status;
  } cases[] = {
      {"S12345", {{names::ATTR_NAME_SERIAL_NUMBER, "S12345678"}}, "", 20},
      {"S12345", {{names::ATTR_NAME_SERIAL_NUMBER, "S1234"}}, "", 20},
      {"S12345", {{names::ATTR_NAME_SERIAL_NUMBER, "S1299"}}, "", 103},
      {"S12345", {{names::ATTR_NAME_SERIAL_NUMBER, ""}}, "", 103},
      {"S12345", {}, "degraded", 103},
      {"", {}, "", 20},
      {"", {{names::ATTR_NAME_DRIVE_MODEL, "QN OTHER"}}, "", 103},
      {"S12345", {{names::ATTR_NAME_FIRMWARE_REVISION, "0002"}}, "", 2},
  };
  runs("0002");
  for (const auto& each : cases) {
    add("adapter", {{names::ATTR_NAME_SERIAL_NUMBER, each.serial_number}});
    hardware->add("volume", names::ATTR_VALUE_TYPE_ARRAY, {{names::ATTR_NAME_STATUS, each.array_status}});
    hardware->devices["drive"].associates = {"volume"};
    // The changes are made when the drive is enumerated again, after the inventory and before the
    // image. They stand for a drive that was exchanged or updated in between.
    hardware->on_call = [&](const std::string& call) {
      if (call != "reenumerate drive") return;
      for (const auto& [name, value] : each.now) hardware->devices["drive"].attributes[name] = value;
    };
    EXPECT_EQ(flash(ndu), each.status) << &each - cases << said;
    // Every outcome but 20 has to be reached without a command sent.
    EXPECT_EQ(commands().empty(), each.status != 20);
  }
}

TEST_F(DiskFlash, FlashesOnlyTheVersionThatThePackageNames) {
  // The only image left tells version 0003, which isn't the one the package names. The flash must
  // end before a command is sent.
  write_file("746469736b0076303030330000.bin", "version 0003");
  std::filesystem::remove(folder / "746469736b00.bin");
  add("adapter", {});
  EXPECT_EQ(flash(ndu), 150);
  EXPECT_EQ(commands(), "");
}

/// By its place for a person, and for one who looks for the command in the log by its identity.
TEST_F(DiskFlash, NamesTheDriveThatFails) {
  // In the last case no command fails, but the question for the package's status has no answer, so
  // that question is the one named.
  const struct {
    const char *controller, *failing, *name;
  } cases[] = {
      {"adapter", "SCSI_WriteBuffer", "\tDevice Drive Sdrive (Generic HBA  in Slot ) of type 11 failed to flash\n"},
      {"array", "BMIC_WriteDeferredUpdate", "\tDevice drive of type 4 failed BMIC WriteDeferredUpdate\n"},
      {"array", "", "\tDevice drive of type 4 failed BMIC SenseDeferredUpdateStatus\n"},
  };
  for (const auto& [controller, failing, name] : cases) {
    add(controller, {});
    hardware->failing.insert(failing);
    flash(deferred);
    // Taken out again, or the next case would stop at the same command.
    hardware->failing.erase(failing);
    EXPECT_NE(said.find(name), std::string::npos) << said;
  }
}

TEST_F(DiskFlash, NamesTheDriveWhileADriverHangs) {
  add("adapter", {});
  // Once the image has been sent the driver hangs for good, since the flag is never cleared again.
  hardware->on_call = [&](const std::string& call) { hardware->hangs |= call.starts_with("SCSI_WriteBuffer"); };
  EXPECT_EQ(flash(ndu), 140);
  // The report has to begin with the drive's name, so the position is compared with 0.
  EXPECT_EQ(said.find("[Drive Sdrive (Generic HBA  in Slot )]: 140"), 0u) << said;
  EXPECT_NE(engineering_log().find("Completed flash of device: drive "), std::string::npos) << engineering_log();
}

}  // namespace
