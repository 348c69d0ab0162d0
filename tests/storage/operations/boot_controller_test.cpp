// From which controller the machine boots, as its firmware tells.
#include "base/health_driver.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using simulator::Fault;

/// Of each controller: whether the machine boots from it, or why that isn't asked.
std::string told_of(const Core::Device& root) {
  // Joins one word per controller in the order of the children. A reason for refusing the question
  // takes precedence over the answer.
  std::string text;
  for (const auto& controller : root.children()) {
    const auto& reasons = controller->unavailableOperationReasons();
    const auto refused = reasons.find(OPERATION_READ_ARRAY_CONTROLLER_BOOTABLE_STATUS);
    text += refused == reasons.end() ? controller->getValueFor(ATTR_NAME_IS_BOOT_CONTROLLER)
                                     : refused->second.getValueFor(ATTR_NAME_UNAVAILABLE_REASON);
    text += ' ';
  }
  return text;
}

// The space at the end of each word is the one told_of appends, so the words can be added up to
// the text for several controllers.
const std::string yes = "ATTR_VALUE_IS_BOOT_CONTROLLER_TRUE ", no = "ATTR_VALUE_IS_BOOT_CONTROLLER_FALSE ",
                  not_told = " ", no_variables = "ATTR_VALUE_UNAVAILABLE_REASON_EV_NOT_SUPPORTED ",
                  no_place = "ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE ";

// The second controller is the one booted from, so a mere guess at the first would fail.
TEST(BootController, IsTheFirstThatTheFirmwareLists) {
  const Machine machine{"controller", "controller boots=yes", "controller"};
  const auto root = told::read(machine);
  EXPECT_EQ(told_of(*root), no + yes + no);

  // Only the first controller is refreshed, and the words for the other two have to stay as they
  // were.
  root->children().front()->Publish(ATTR_NAME_CABINET, "1");
  root->children().front()->Refresh();
  EXPECT_EQ(told_of(*root), no_place + yes + no);

  // The slot number stays plausible but the board number matches none of the three, so nobody is
  // taken for the boot controller.
  machine->traffic.answer(simulator::driver_ioctl(read_variable), {bytes_of(BootRecord{0x90050801, 2})});
  root->Reenumerate();
  EXPECT_EQ(told_of(*root), no + no + no) << "it was another board that had the slot";
}

// The record joins the last two parts of the pci text, 1590 and 02F1, to 0x159002F1.
TEST(BootController, IsKnownByItsNumberAlone) {
  const Machine machine{"controller boots=yes pci=1022:7916:1590:02F1"};  // its slot is called "0b"
  machine->traffic.answer(simulator::driver_ioctl(read_variable), {bytes_of(BootRecord{0x159002F1, 0})});
  EXPECT_EQ(told_of(*told::read(machine)), yes);
}

TEST(BootController, IsNotToldWhereTheFirmwareTellsNothing) {
  EXPECT_EQ(told_of(*told::read(Machine{"controller"})), no_variables);

  const Machine machine{"controller boots=yes"};
  const auto root = told::read(machine);
  EXPECT_EQ(told_of(*root), yes);
  // A refused read differs from missing variables: the question stays available, but has no
  // answer.
  machine->traffic.disturb(Fault::refused, simulator::driver_ioctl(read_variable));
  root->Reenumerate();
  EXPECT_EQ(told_of(*root), not_told);

  // Either entry alone is enough to rule the variables out, so each is erased before the next is
  // tried.
  for (const std::string efi : {"/proc/efi/systab", "/sys/firmware/efi/systab"}) {
    machine->entries[efi] = [] { return ""; };
    root->Reenumerate();
    EXPECT_EQ(told_of(*root), no_variables) << efi;
    machine->entries.erase(efi);
  }
}

}  // namespace
