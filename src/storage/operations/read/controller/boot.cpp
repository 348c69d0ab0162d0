// Whether the machine boots from the controller. Its firmware knows, not the controller.
#include "base/text.hpp"
#include "storage/operations/operation.hpp"
#include "storage/system/boot_records.hpp"
#include "storage/system/firmware_variables.hpp"

namespace Operations {

namespace {

// This depends on the machine alone, so the answer is the same for each controller in it.
bool has_no_variables(Core::Device&) { return !Interface::SysMod::System::IsLegacyEVSupported(); }

/// In a machine of several cabinets the number of a slot isn't enough.
bool has_no_place(Core::Device& controller) {
  // `read_boot_status` looks the controller up by slot and subsystem ID, so both must be there and
  // the slot must be known. A cabinet attribute rules the controller out whatever its value.
  return !controller.hasAttribute(names::ATTR_NAME_SLOT) || !controller.hasAttribute(names::ATTR_NAME_SUBSYSTEM_ID) ||
         controller.hasAttributeAndIs(names::ATTR_NAME_SLOT, names::ATTR_VALUE_SLOT_UNKNOWN) ||
         controller.hasAttribute(names::ATTR_NAME_CABINET);
}

void read_boot_status(Schema::ArrayController& controller) {
  std::string_view slot = controller.getValueFor(names::ATTR_NAME_SLOT);
  // "0b" becomes "0". A slot of one character stays as it is, since nothing would be left to read
  // a number from.
  if (slot.size() > 1 && controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY,
                                                      names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_VOSKEL))
    slot.remove_suffix(1);  // a letter, as in "0b"
  // The slot is narrowed to 8 bits, so numbers from 0 to 255 go through unchanged.
  const auto boots = Core::SysMod::BootUtils::IsBootController(
      static_cast<std::uint8_t>(leading_number<std::uint64_t>(slot)),
      leading_number<std::uint32_t>(controller.getValueFor(names::ATTR_NAME_SUBSYSTEM_ID)));
  // The old answer goes even if there is no new one. An absent attribute means that the firmware
  // didn't tell, which isn't the same as false.
  controller.Clear(names::ATTR_NAME_IS_BOOT_CONTROLLER);
  if (boots) controller.PublishFlag(names::ATTR_NAME_IS_BOOT_CONTROLLER, *boots);
}

// The second condition guarantees the attributes that `read_boot_status` reads without checking.
const Core::OperationRows rows = {{names::OPERATION_READ_ARRAY_CONTROLLER_BOOTABLE_STATUS,
                                   Kind::read,
                                   on<read_boot_status>,
                                   {{has_no_variables, names::ATTR_VALUE_UNAVAILABLE_REASON_EV_NOT_SUPPORTED},
                                    {has_no_place, names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE}}}};

}  // namespace

}  // namespace Operations
