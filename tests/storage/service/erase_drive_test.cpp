// What erases a drive is tried on several drives: the others have to stay as they are.
#include "storage/service/erase_drive.hpp"

#include "tests/storage/operations/told_drive.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Fault;
using simulator::Passage;

constexpr std::uint16_t crypto_scramble = 4 << 5, block_erase = 5 << 5 | 1 << 3, overwrite = 5 << 5 | 2 << 3,
                        pattern_2 = 1 << 5, erasing = 2;

void erases_drives(KestroArray& controller) {
  add<payload::SENSE_FEATURE_PAGE_4_BACKGROUND_SUB_PAGE_1>(controller, {.bFlags1 = 1 << 2});
}

/// Three drives behind a controller; the one in the middle is erased.
class Drives {
 public:
  /// One that can't erase them is an old one, or of a line whose drives nobody asks.
  enum Controller { able, old, unable };
  Drives(Controller controller, const std::string& kind)
      : machine{controller == old ? "controller pci=103C:323B:103C:3354" : "controller", kind, kind, kind},
        kind_(kind) {
    root = read(machine, controller == able ? erases_drives : Told());
  }

  Core::OperationReturn erase(std::uint16_t request, Core::OperationReturn result = Core::OperationReturn()) {
    Operations::DoSanitizeErase(*inTree(), request, result);
    return result;
  }
  std::shared_ptr<Schema::PhysicalDrive> inTree() const { return Core::findDown<Schema::PhysicalDrive>(*root).at(1); }
  /// The state and the method of each drive that is being erased.
  std::vector<unsigned> erased() const {
    std::vector<unsigned> words;
    for (const char* const number : {"", "-2", "-3"}) {
      const unsigned word = machine->device<simulator::ScsiDevice>(kind_ + number).erase_word();
      words.push_back((word & 7) == 0 ? 0 : word);
    }
    return words;
  }
  /// The commands that would erase a drive.
  std::vector<Passage> sent() const {
    std::vector<Passage> commands = machine->traffic.log();
    std::erase_if(commands, [](const Passage& each) { return !is_erase(each); });
    return commands;
  }
  static bool is_erase(const Passage& command) {
    const auto& block = command.block;
    const bool ata = (block[0] == 0x85 && block[14] == 0xB4 && block[4] != 0);
    return ata || block[0] == 0x48 || (block[0] == 0x27 && block[6] == 0xE4);
  }

  const Machine machine;
  std::shared_ptr<Schema::ModRoot> root;

 private:
  std::string kind_;
};

const struct Road {
  Drives::Controller controller;
  std::string kind;
} roads[] = {{Drives::able, "sas-drive"}, {Drives::old, "sas-drive"}, {Drives::old, "sata-drive"}};

std::string status_of(const Core::OperationReturn& result) { return value_of(result, ATTR_NAME_STATUS); }

TEST(EraseDrive, IsRefusedWhereNothingCanDoIt) {
  Drives without_ata(Drives::old, "sata-drive");
  without_ata.inTree()->Clear(ATTR_NAME_PROTOCOL);
  without_ata.inTree()->Reset();  // decides anew which commands it takes
  EXPECT_EQ(status_of(without_ata.erase(overwrite)), "NOT_SUPPORTED");
  EXPECT_EQ(without_ata.sent(), std::vector<Passage>());
  for (const std::string kind : {"sas-drive", "sata-drive"}) {
    Drives drives(Drives::unable, kind);
    EXPECT_EQ(status_of(drives.erase(overwrite)), "NOT_SUPPORTED");
    EXPECT_EQ(drives.sent(), std::vector<Passage>());
  }
  Drives drives(Drives::old, "sas-drive");
  drives.inTree()->Publish(ATTR_NAME_INTERFACE, ATTR_VALUE_INTERFACE_SAS_UNKNOWN);
  EXPECT_EQ(status_of(drives.erase(overwrite)), "NOT_SUPPORTED");
  const auto removed = drives.inTree();
  drives.root->Reset();
  Core::OperationReturn result;
  Operations::DoSanitizeErase(*removed, overwrite, result);
  EXPECT_EQ(status_of(result), "DEVICE_DELETED");
  EXPECT_EQ(drives.sent(), std::vector<Passage>());
}

TEST(EraseDrive, ErasesThatDriveAsItIsTold) {
  for (const auto& [controller, kind] : roads)
    for (const unsigned request : {crypto_scramble, block_erase, overwrite, pattern_2}) {
      Drives drives(controller, kind);
      EXPECT_TRUE(drives.erase(static_cast<std::uint16_t>(request)));
      constexpr unsigned restricted_overwrite = 4 << 5 | 2 << 3;
      const bool by_itself = controller == Drives::old;
      const unsigned done = by_itself && request == pattern_2 ? restricted_overwrite : request;
      EXPECT_EQ(drives.erased(), (std::vector<unsigned>{0, done | erasing, 0})) << kind << " " << request;
      EXPECT_EQ(drives.sent().size(), 1);
    }
}

TEST(EraseDrive, RefusesAWordThatErasesNothing) {
  Drives drives(Drives::able, "sas-drive");
  EXPECT_EQ(status_of(drives.erase(0)), "ARGUMENT_INVALID");
  EXPECT_EQ(drives.sent(), std::vector<Passage>());
}

TEST(EraseDrive, TellsWhenTheCommandFails) {
  for (const auto& [controller, kind] : roads)
    for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed}) {
      Drives drives(controller, kind);
      drives.machine->traffic.disturb(fault, Drives::is_erase);
      EXPECT_FALSE(drives.erase(overwrite)) << kind << " " << static_cast<int>(fault);
      EXPECT_EQ(drives.sent().size(), 1);
      EXPECT_EQ(drives.erased(), std::vector<unsigned>(3));
    }
}

TEST(EraseDrive, SendsNothingAfterAFailure) {
  for (const auto& [controller, kind] : roads) {
    Drives drives(controller, kind);
    EXPECT_EQ(status_of(drives.erase(overwrite, Core::OperationReturn(ATTR_VALUE_STATUS_DEVICE_DELETED))),
              "DEVICE_DELETED");
    EXPECT_EQ(drives.sent(), std::vector<Passage>());
  }
  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::cut_short}) {
    Drives drives(Drives::able, "sas-drive");
    drives.machine->traffic.disturb(fault, simulator::bmic(0xE5));
    EXPECT_FALSE(drives.erase(overwrite)) << static_cast<int>(fault);
    EXPECT_EQ(drives.sent(), std::vector<Passage>());
  }
}

TEST(EraseDrive, SendsNothingThatTheControllerCouldMisunderstand) {
  constexpr payload::ERASE_STATE good{.wOffsetToPhysicalDriveEraseState = 24,
                                      .wMaximumPhysicalDevicesSupported = 3,
                                      .dwTotalStructureLength = sizeof good,
                                      .dwFixedStructureLength = 24};
  const struct {
    void (*change)(payload::ERASE_STATE&);
    bool sent;
  } cases[] = {{[](auto&) {}, true},
               {[](auto& state) { state.dwFixedStructureLength = 0; }, false},
               {[](auto& state) { state.wMaximumPhysicalDevicesSupported = 1; }, false},
               {[](auto& state) { state.wOffsetToPhysicalDriveEraseState = 0; }, false},
               {[](auto& state) { state.wOffsetToPhysicalDriveEraseState = 16; }, false},
               {[](auto& state) { state.wOffsetToPhysicalDriveEraseState = sizeof state - 4; }, false},
               {[](auto& state) { state.wOffsetToPhysicalDriveEraseState = 0xFFFFFFFF; }, false}};
  for (int number = 1; const auto& [change, sent] : cases) {
    Drives drives(Drives::able, "sas-drive");
    payload::ERASE_STATE state = good;
    change(state);
    drives.machine->traffic.answer(simulator::bmic(0xE5), {bytes_of(state)});
    EXPECT_EQ(status_of(drives.erase(overwrite)), sent ? "SUCCESS" : "FAILURE") << "case " << number++;
    EXPECT_EQ(drives.sent().size(), sent ? 1 : 0);
  }
}

}  // namespace
