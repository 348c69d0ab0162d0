#include "engine/hal/device_kind.hpp"

#include <algorithm>

#include "base/text.hpp"
#include "engine/hal/device_base.hpp"
#include "engine/runtime/extensions.hpp"

namespace hal {
namespace {

std::string identity(const DeviceBase& device) { return device.getID(); }

std::string or_else(std::string text, const char* otherwise) { return text.empty() ? otherwise : text; }

/// The model without the vendor's name in front of it.
std::string drive_model(const DeviceBase& drive) {
  const std::string model = drive.getAttr(names::ATTR_NAME_DRIVE_MODEL);
  const auto blank = model.find(' ');
  return blank == model.npos ? model : std::string(trimmed(model.substr(blank)));
}

std::string drive_location(const DeviceBase& drive) {
  const std::string location = drive.getAttr(names::ATTR_NAME_PORT) + ":" + drive.getAttr(names::ATTR_NAME_BOX) + ":" +
                               drive.getAttr(names::ATTR_NAME_BAY);
  if (location != "::") return location;
  for (const std::string_view name : {names::ATTR_NAME_SERIAL_NUMBER, names::ATTR_NAME_WWID})
    if (std::string text = drive.getAttr(name); !text.empty()) return text;
  return drive.getID();
}

std::string pending_firmware(const DeviceBase& drive) {
  return or_else(drive.getAttr(names::PhysicalDriveAttrDeferredFirmware), "N/A");
}

std::string drive_vendor(const DeviceBase& drive) {
  const std::string vendor = drive.getAttr(names::PhysicalDriveAttrVendor);
  return vendor == names::PhysicalDriveAttrVendorValueQN ? "QNV" : vendor;
}

std::string download_support(const DeviceBase& drive) {
  return or_else(drive.getAttr(names::PhysicalDriveAttrFFWDL), "0") + "/" +
         or_else(drive.getAttr(names::PhysicalDriveAttrTFWDL), "0");
}

template <const std::string_view& number>
std::string hexadecimal(const DeviceBase& device) {
  const auto value = leading_number<int>(device.getAttr(number));
  return Extensions::Number::toHex(static_cast<unsigned>(value));
}

const DeviceBase* readable_controller(const DeviceBase& drive) {
  const DeviceBase* controller = drive.getCtrl();
  return controller && controller->getInterface() ? controller : nullptr;
}

std::string controller_title(const DeviceBase& drive) {
  const DeviceBase* controller = readable_controller(drive);
  return controller ? controller->title() : "UNKNOWN";
}

std::string controller_immediate(const DeviceBase& drive) {
  const DeviceBase* controller = readable_controller(drive);
  return controller ? controller->getAttr(names::CtrlAttrImmediate) : "UNKNOWN";
}

/// Image files name a controller by its subsystem identifier, the device's half first.
std::string controller_flash_model(const DeviceBase& controller) {
  const std::string identifier(trimmed(controller.getAttr(names::ATTR_NAME_SUBSYSTEM_ID_HEX)));
  return identifier.size() == 8 ? identifier.substr(4) + identifier.substr(0, 4) : identifier;
}

std::string controller_firmware(const DeviceBase& controller) {
  const std::string build = controller.getAttr(names::ATTR_NAME_FIRMWARE_BUILD);
  return controller.getAttr(names::ATTR_NAME_FIRMWARE_VERSION) + (build.empty() ? "" : "b" + build);
}

/// The adapters of NVMe drives don't tell theirs.
std::string in_slot(const DeviceBase& controller) {
  const std::string slot = controller.getAttr(names::ATTR_NAME_SLOT);
  return slot == names::ATTR_VALUE_SLOT_UNKNOWN ? "" : " in Slot " + slot;
}

std::string adapter_firmware(const DeviceBase& adapter) {
  const std::string build = adapter.getAttr(names::ATTR_NAME_FIRMWARE_BUILD);
  return adapter.getAttr(names::ATTR_NAME_FIRMWARE_VERSION) + (build.empty() ? "" : "." + build);
}

std::string controller_driver(const DeviceBase& controller) {
  return controller.getAttr(names::ATTR_NAME_DRIVER_NAME) + " v" + controller.getAttr(names::ATTR_NAME_DRIVER_VERSION);
}

/// The status, and below it what may explain one that isn't good.
std::string controller_status(const DeviceBase& controller) {
  const std::string status = controller.getAttr(names::ATTR_NAME_STATUS);
  if (trimmed(status).empty() || status == names::ATTR_VALUE_STATUS_OK) return status;
  return status + "\nState:              " + controller.getAttr(names::ATTR_NAME_CONTROLLER_STATE) +
         "\nCache Status:       " + controller.getAttr(names::ATTR_NAME_CACHE_STATUS) +
         "\nCache State:        " + controller.getAttr(names::ATTR_NAME_CACHE_STATE);
}

std::string trimmed_controller_status(const DeviceBase& controller) {
  return std::string(trimmed(controller_status(controller)));
}

std::string indented_controller_status(const DeviceBase& controller) {
  return Extensions::String::replaceAll(controller_status(controller), "\n", "\n\t");
}

std::string unknown_status(const DeviceBase&) { return "UNKNOWN DEVICE"; }

constexpr DeviceKind::Family adapter = {
    .model = names::ATTR_NAME_MARKETING_NAME,
    .flash_model = names::ATTR_NAME_DEVICE_ID_HEX,
    .firmware = names::ATTR_NAME_FIRMWARE_VERSION,
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tName:     ", names::ATTR_NAME_HBA_NAME},
                  {"\tID:       ", identity},
                  {"\tFirmware: ", adapter_firmware},
                  {"\tStatus:   ", names::ATTR_NAME_STATUS}},
};

constexpr DeviceKind::Family drive = {
    .model = drive_model,
    .firmware = names::ATTR_NAME_FIRMWARE_REVISION,
    .serial_number = names::ATTR_NAME_SERIAL_NUMBER,
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK, names::ATTR_VALUE_STATUS_PREDICTIVE_FAILURE},
    .inventory = {{"\tID:               ", identity},
                  {"\tWWID:             ", names::ATTR_NAME_WWID},
                  {"\tModel:            ", names::ATTR_NAME_DRIVE_MODEL},
                  {"\tType:             ", names::ATTR_NAME_INTERFACE},
                  {"\tDrive Type:       ", names::ATTR_NAME_DRIVE_TYPE},
                  {"\tFirmware:         ", names::ATTR_NAME_FIRMWARE_REVISION},
                  {"\tPending Firmware: ", pending_firmware},
                  {"\tVendor:           ", drive_vendor},
                  {"\tImmediate:        ", names::PhysicalDriveAttrImmediate},
                  {"\tFFWDL/TFWDL:      ", download_support},
                  {"\tSPC Revision:     ", names::PhysicalDriveAttrSPCRev},
                  {"\tActivateUcode:    ", names::PhysicalDriveAttrActivateUcode},
                  {"\tPOA Support:      ", names::PhysicalDriveAttrPOA_SUP},
                  {"\tHRA Support:      ", names::PhysicalDriveAttrHRA_SUP},
                  {"\tDeviceBufSize:    ", names::PhysicalDriveAttrDevBufSize},
                  {"\tFastWrBufModes:   0x", hexadecimal<names::PhysicalDriveAttrFastWrBufModes>},
                  {"\tSuppWrBufModes:   0x", hexadecimal<names::PhysicalDriveAttrSuppWrBufModes>},
                  {"\tSerial Number:    ", names::ATTR_NAME_SERIAL_NUMBER},
                  {"\tStatus:           ", names::ATTR_NAME_STATUS},
                  {"\tSecurity Status:  ", names::ATTR_NAME_DRIVE_SED_SECURITY_STATUS},
                  {"\tController:       ", controller_title},
                  {"\tCtrl Immediate:   ", controller_immediate}},
};

constexpr DeviceKind::Family tape = {
    .model = names::ATTR_NAME_PRODUCT_ID,
    .firmware = names::ATTR_NAME_REVISION_LEVEL,
    .serial_number = names::ATTR_NAME_SERIAL_NUMBER,
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK, names::ATTR_VALUE_STATUS_OK_OBDR_MODE},
    .inventory = {{"\tID:               ", identity},
                  {"\tModel:            ", names::ATTR_NAME_PRODUCT_ID},
                  {"\tFirmware:         ", names::ATTR_NAME_REVISION_LEVEL},
                  {"\tSerial Number:    ", names::ATTR_NAME_SERIAL_NUMBER},
                  {"\tStatus:           ", names::ATTR_NAME_STATUS}},
};

constexpr DeviceKind::Family controller = {
    .model = names::ATTR_NAME_MARKETING_NAME,
    .flash_model = controller_flash_model,
    .firmware = names::ATTR_NAME_FIRMWARE_VERSION,
    .status = trimmed_controller_status,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tID:                 ", identity},
                  {"\tFirmware:           ", controller_firmware},
                  {"\tImmediate:               ", names::CtrlAttrImmediate},
                  {"\tController Mode:         ", names::ATTR_NAME_CONTROLLER_MODE},
                  {"\tPending Controller Mode: ", names::ATTR_NAME_PENDING_CONTROLLER_MODE},
                  {"\tFlash Direct:            ", names::CtrlAttrFlashDirect},
                  {"\tZMR:                     ", names::ATTR_NAME_CONTROLLER_ZMR_MODE},
                  {"\tDriver:                  ", controller_driver},
                  {"\tSerial Number:           ", names::ATTR_NAME_CONTROLLER_SERIAL_NUMBER},
                  {"\tSubsystem ID:            ", names::ATTR_NAME_SUBSYSTEM_ID_HEX},
                  {"\tStatus:                  ", indented_controller_status}},
};

constexpr DeviceKind::Family unknown = {.status = unknown_status};

constexpr DeviceKind::Family expander = {
    .firmware = names::ATTR_NAME_FIRMWARE_REVISION,
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tID:            ", identity},
                  {"\tBox:           ", names::ATTR_NAME_BOX},
                  {"\tPort:          ", names::ATTR_NAME_PORT},
                  {"\tVendor:        ", names::ATTR_NAME_VENDOR_ID},
                  {"\tFirmware:      ", names::ATTR_NAME_FIRMWARE_REVISION},
                  {"\tStatus:        ", names::ATTR_NAME_STATUS}},
};

constexpr DeviceKind::Family sep = {
    .model = names::ATTR_NAME_PRODUCT_ID,
    .firmware = names::ATTR_NAME_FIRMWARE_REVISION,
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tID:       ", identity},
                  {"\tBox:      ", names::ATTR_NAME_BOX},
                  {"\tPort:     ", names::ATTR_NAME_PORT},
                  {"\tDevice:   ", names::ATTR_NAME_DEVICE_NUMBER},
                  {"\tModel:    ", names::ATTR_NAME_MARKETING_NAME},
                  {"\tType:     ", names::ATTR_NAME_SEP_TYPE},
                  {"\tProduct:  ", names::ATTR_NAME_PRODUCT_ID},
                  {"\tVendor:   ", names::ATTR_NAME_VENDOR_ID},
                  {"\tFirmware: ", names::ATTR_NAME_FIRMWARE_REVISION},
                  {"\tWWID:     ", names::ATTR_NAME_WWID},
                  {"\tStatus:   ", names::ATTR_NAME_STATUS}},
};

constexpr DeviceKind::Family enclosure = {
    .model = names::ATTR_NAME_MARKETING_NAME,
    .firmware = names::ATTR_NAME_FIRMWARE_REVISION,
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tID:            ", identity},
                  {"\tBox:           ", names::ATTR_NAME_BOX},
                  {"\tPort:          ", names::ATTR_NAME_PORT},
                  {"\tModel:         ", names::ATTR_NAME_MARKETING_NAME},
                  {"\tProduct:       ", names::ATTR_NAME_PRODUCT_ID},
                  {"\tVendor:        ", names::ATTR_NAME_VENDOR_ID},
                  {"\tFirmware:      ", names::ATTR_NAME_FIRMWARE_REVISION},
                  {"\tSerial Number: ", names::ATTR_NAME_SERIAL_NUMBER},
                  {"\tLocation:      ", names::ATTR_NAME_LOCATION},
                  {"\tStatus:        ", names::ATTR_NAME_STATUS},
                  {"\tFan Status:    ", names::ATTR_NAME_FAN_STATUS},
                  {"\tPSU Status:    ", names::ATTR_NAME_POWER_SUPPLY_STATUS},
                  {"\tTemp Status:   ", names::ATTR_NAME_TEMPERATURE_STATUS}},
};

constexpr DeviceKind::Family drive_cage = {
    .firmware = names::ATTR_NAME_FIRMWARE_REVISION,
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tID:       ", identity},
                  {"\tProduct:  ", names::ATTR_NAME_PRODUCT_ID},
                  {"\tVendor:   ", names::ATTR_NAME_VENDOR_ID},
                  {"\tFirmware: ", names::ATTR_NAME_FIRMWARE_REVISION},
                  {"\tBays:     ", names::ATTR_NAME_DRIVE_BAYS},
                  {"\tStatus:   ", names::ATTR_NAME_STATUS}},
};

constexpr DeviceKind::Family array = {
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tID:        ", identity},
                  {"\tNumber:    ", names::ATTR_NAME_ARRAY_NUMBER},
                  {"\tInterface: ", names::ATTR_NAME_INTERFACE},
                  {"\tType:      ", names::ATTR_NAME_TYPE},
                  {"\tStatus:    ", names::ATTR_NAME_STATUS}},
};

constexpr DeviceKind::Family logical_drive = {
    .status = names::ATTR_NAME_STATUS,
    .healthy = {names::ATTR_VALUE_STATUS_OK},
    .inventory = {{"\tID:            ", identity},
                  {"\tRAID:          ", names::ATTR_NAME_RAID},
                  {"\tType:          ", names::ATTR_NAME_TYPE},
                  {"\tStatus:        ", names::ATTR_NAME_STATUS},
                  {"\tState:         ", names::ATTR_NAME_STATE},
                  {"\tParity Groups: ", names::ATTR_NAME_PARITY_GROUP_COUNT},
                  {"\tStripe Size:   ", names::ATTR_NAME_STRIPE_SIZE},
                  {"\tUnique ID:     ", names::ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER}},
};

constexpr DeviceKind::Family mirror_group = {
    .inventory = {{"\tID:   ", identity}, {"\tType: ", names::ATTR_NAME_TYPE}},
};

constexpr DeviceKind::Family parity_group = {
    .inventory = {{"\tID:   ", identity}, {"\tType: ", names::ATTR_NAME_TYPE}},
};

constexpr DeviceKind::Family port = {
    .inventory = {{"\tID:            ", identity},
                  {"\tName:          ", names::ATTR_NAME_PORT_NAME},
                  {"\tBMIC ID:       ", names::ATTR_NAME_PORT_ID},
                  {"\tMode:          ", names::ATTR_NAME_PORT_MODE},
                  {"\tPending Mode:  ", names::ATTR_NAME_PENDING_PORT_MODE}},
};

constexpr DeviceKind kinds[] = {
    {TypeUnknown, "Unknown", {}, {{"<", names::ATTR_NAME_TYPE}, {">"}}, unknown},
    {TypeExpander,
     "Expander",
     {names::ATTR_VALUE_TYPE_EXPANDER},
     {{"Expander ", names::ATTR_NAME_PORT}, {":", names::ATTR_NAME_BOX}},
     expander},
    {TypeSep, "SEP", {names::ATTR_VALUE_TYPE_SEP}, {{"SEP ", names::ATTR_NAME_PRODUCT_ID}}, sep},
    {TypeEnclosure,
     "Enclosure",
     {names::ATTR_VALUE_TYPE_STORAGE_ENCLOSURE},
     {{"Enclosure ", names::ATTR_NAME_PRODUCT_ID}},
     enclosure},
    {TypeDrive, "Kestro Array Drive", {names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE}, {{"Drive ", drive_location}}, drive},
    {TypeDrive4k,
     "4k Blocksize Drive",
     {names::PhysicalDrive4knAttrNameType},
     {{"4k Blocksize Drive ", drive_location}},
     drive},
    {TypeDriveCage,
     "Drive Cage",
     {names::ATTR_VALUE_TYPE_DRIVE_CAGE},
     {{"Drive Cage ", names::ATTR_NAME_BUS}, {" Attached to Port ", names::ATTR_NAME_PORT}},
     drive_cage},
    {TypeGenericHba,
     "Generic HBA",
     {names::ATTR_VALUE_TYPE_HBA, names::ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA},
     {{"Generic HBA ", names::ATTR_NAME_MARKETING_NAME}, {"", in_slot}},
     adapter},
    {TypeCsmiHba,
     "CSMI HBA",
     {names::ATTR_VALUE_ADAPTER_TYPE_CSMI_HBA},
     {{"CSMI HBA ", names::ATTR_NAME_MARKETING_NAME}, {"", in_slot}},
     adapter},
    {TypeNvmeHba,
     "NVMe HBA",
     {names::ATTR_VALUE_ADAPTER_TYPE_NVME},
     {{"NVME HBA ", names::ATTR_NAME_MARKETING_NAME}, {"", in_slot}},
     adapter},
    {TypeKestroArray,
     "Kestro Array",
     {names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, names::ATTR_VALUE_TYPE_FAILED_ARRAY_CONTROLLER},
     {{"", names::ATTR_NAME_MARKETING_NAME}, {"", in_slot}},
     controller},
    {TypeNonKestroDrive,
     "Non-Kestro Drive",
     {names::ATTR_VALUE_TYPE_NON_KESTROARRAY_PHYSICAL_DRIVE},
     {{"Drive ", drive_location}},
     drive},
    {TypeArray, "Array", {names::ATTR_VALUE_TYPE_ARRAY}, {{"Array ", names::ATTR_NAME_ARRAY_LABEL}}, array},
    {TypeLogicalDrive,
     "LUN",
     {names::ATTR_VALUE_TYPE_LOGICAL_DRIVE},
     {{"LUN ", names::ATTR_NAME_DRIVE_NUMBER}, {" (", names::ATTR_NAME_LOGICAL_DRIVE_NAME}, {")"}},
     logical_drive},
    {TypeMirrorGroup,
     "Mirror Group",
     {names::ATTR_VALUE_TYPE_MIRROR_GROUP},
     {{"Mirror Group ", names::ATTR_NAME_MIRROR_GROUP_NUMBER}},
     mirror_group},
    {TypeParityGroup,
     "Parity Group",
     {names::ATTR_VALUE_TYPE_PARITY_GROUP},
     {{"Parity Group ", names::ATTR_NAME_PARITY_GROUP_NUMBER}},
     parity_group},
    {TypePort, "Port", {names::ATTR_VALUE_TYPE_PORT}, {{"Port ", names::ATTR_NAME_PORT_NAME}}, port},
    {TypeTapeDrive, "Tape Drive", {names::ATTR_VALUE_TYPE_TAPE_DRIVE}, {{"Tape Drive ", drive_location}}, tape}};

}  // namespace

const DeviceKind& DeviceKind::of(DeviceType type) { return *std::ranges::find(kinds, type, &DeviceKind::type); }

std::string toStr(DeviceType type) { return DeviceKind::of(type).name; }

DeviceType device_type(std::string_view value) {
  const auto known = std::ranges::find_if(
      kinds, [&](const DeviceKind& kind) { return std::ranges::count(kind.type_values, value) != 0; });
  return known == std::end(kinds) ? TypeUnknown : known->type;
}

}  // namespace hal
