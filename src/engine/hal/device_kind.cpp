#include "engine/hal/device_kind.hpp"

#include <algorithm>
#include <array>

#include "engine/hal/device_base.hpp"
#include "engine/runtime/extensions.hpp"

namespace hal {
namespace {

using S = AttributeSymbols;
using Extensions::String::trim;

std::string identity(const DeviceBase& device) { return device.getID(); }

std::string or_else(std::string text, const char* otherwise) { return text.empty() ? otherwise : text; }

/// The model without the vendor's name in front of it.
std::string drive_model(const DeviceBase& drive) {
  const std::string model = drive.getAttr(&S::PhysicalDriveAttrModel);
  const auto blank = model.find(' ');
  return blank == model.npos ? model : trim(model.substr(blank));
}

std::string drive_location(const DeviceBase& drive) {
  const std::string location = drive.getAttr(&S::PhysicalDriveAttrPort) + ":" +
                               drive.getAttr(&S::PhysicalDriveAttrBox) + ":" + drive.getAttr(&S::PhysicalDriveAttrBay);
  return location == "::" ? drive.getAttr(&S::PhysicalDriveAttrSerialNumber) : location;
}

std::string pending_firmware(const DeviceBase& drive) {
  return or_else(drive.getAttr(&S::PhysicalDriveAttrDeferredFirmware), "N/A");
}

std::string drive_vendor(const DeviceBase& drive) {
  const std::string vendor = drive.getAttr(&S::PhysicalDriveAttrVendor);
  return vendor == drive.getInterface()->PhysicalDriveAttrVendorValueQN ? "QNV" : vendor;
}

std::string download_support(const DeviceBase& drive) {
  return or_else(drive.getAttr(&S::PhysicalDriveAttrFFWDL), "0") + "/" +
         or_else(drive.getAttr(&S::PhysicalDriveAttrTFWDL), "0");
}

template <Symbol number>
std::string hexadecimal(const DeviceBase& device) {
  const auto value = Extensions::String::toNumber<int>(device.getAttr(number));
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
  return controller ? controller->getAttr(&S::CtrlAttrImmediate) : "UNKNOWN";
}

/// Image files name a controller by its subsystem identifier, the device's half first.
std::string controller_flash_model(const DeviceBase& controller) {
  const std::string identifier = trim(controller.getAttr(&S::CtrlAttrSubSystemIdHex));
  return identifier.size() == 8 ? identifier.substr(4) + identifier.substr(0, 4) : identifier;
}

std::string controller_firmware(const DeviceBase& controller) {
  const std::string build = controller.getAttr(&S::CtrlAttrFirmwareBuild);
  return controller.getAttr(&S::CtrlAttrFirmware) + (build.empty() ? "" : "b" + build);
}

std::string adapter_firmware(const DeviceBase& adapter) {
  const std::string build = adapter.getAttr(&S::CtrlAttrFirmwareBuild);
  return adapter.getAttr(&S::CtrlAttrFirmware) + (build.empty() ? "" : "." + build);
}

std::string controller_driver(const DeviceBase& controller) {
  return controller.getAttr(&S::CtrlAttrDriverName) + " v" + controller.getAttr(&S::CtrlAttrDriverVersion);
}

/// The status, and below it what may explain one that isn't good.
std::string controller_status(const DeviceBase& controller) {
  const std::string status = controller.getAttr(&S::CtrlAttrStatus);
  if (trim(status).empty() || status == controller.getInterface()->CtrlAttrStatusValueOk) return status;
  return status + "\nState:              " + controller.getAttr(&S::CtrlAttrState) +
         "\nCache Status:       " + controller.getAttr(&S::CtrlCacheAttrStatus) +
         "\nCache State:        " + controller.getAttr(&S::CtrlCacheAttrState);
}

std::string trimmed_controller_status(const DeviceBase& controller) { return trim(controller_status(controller)); }

std::string indented_controller_status(const DeviceBase& controller) {
  return Extensions::String::replaceAll(controller_status(controller), "\n", "\n\t");
}

std::string unknown_status(const DeviceBase&) { return "UNKNOWN DEVICE"; }

constexpr DeviceKind::Family adapter = {
    .model = &S::HbaAttrMarketName,
    .flash_model = &S::HbaAttrPciDeviceID,
    .firmware = &S::CtrlAttrFirmware,
    .status = &S::HbaAttrStatus,
    .healthy = {&S::HbaAttrStatusValueOk},
    .inventory = {{"\tName:     ", &S::HbaAttrName},
                  {"\tID:       ", identity},
                  {"\tFirmware: ", adapter_firmware},
                  {"\tStatus:   ", &S::HbaAttrStatus}},
};

constexpr DeviceKind::Family drive = {
    .model = drive_model,
    .firmware = &S::PhysicalDriveAttrFirmware,
    .serial_number = &S::PhysicalDriveAttrSerialNumber,
    .status = &S::PhysicalDriveAttrStatus,
    .healthy = {&S::PhysicalDriveAttrStatusValueOk, &S::PhysicalDriveAttrStatusValuePredictiveFailure},
    .inventory = {{"\tID:               ", identity},
                  {"\tWWID:             ", &S::PhysicalDriveAttrWWID},
                  {"\tModel:            ", &S::PhysicalDriveAttrModel},
                  {"\tType:             ", &S::PhysicalDriveAttrInterface},
                  {"\tDrive Type:       ", &S::PhysicalDriveAttrType},
                  {"\tFirmware:         ", &S::PhysicalDriveAttrFirmware},
                  {"\tPending Firmware: ", pending_firmware},
                  {"\tVendor:           ", drive_vendor},
                  {"\tImmediate:        ", &S::PhysicalDriveAttrImmediate},
                  {"\tFFWDL/TFWDL:      ", download_support},
                  {"\tSPC Revision:     ", &S::PhysicalDriveAttrSPCRev},
                  {"\tActivateUcode:    ", &S::PhysicalDriveAttrActivateUcode},
                  {"\tPOA Support:      ", &S::PhysicalDriveAttrPOA_SUP},
                  {"\tHRA Support:      ", &S::PhysicalDriveAttrHRA_SUP},
                  {"\tDeviceBufSize:    ", &S::PhysicalDriveAttrDevBufSize},
                  {"\tFastWrBufModes:   0x", hexadecimal<&S::PhysicalDriveAttrFastWrBufModes>},
                  {"\tSuppWrBufModes:   0x", hexadecimal<&S::PhysicalDriveAttrSuppWrBufModes>},
                  {"\tSerial Number:    ", &S::PhysicalDriveAttrSerialNumber},
                  {"\tStatus:           ", &S::PhysicalDriveAttrStatus},
                  {"\tController:       ", controller_title},
                  {"\tCtrl Immediate:   ", controller_immediate}},
};

constexpr DeviceKind::Family controller = {
    .model = &S::CtrlAttrMarketName,
    .flash_model = controller_flash_model,
    .firmware = &S::CtrlAttrFirmware,
    .status = trimmed_controller_status,
    .healthy = {&S::CtrlAttrStatusValueOk},
    .inventory = {{"\tID:                 ", identity},
                  {"\tFirmware:           ", controller_firmware},
                  {"\tImmediate:               ", &S::CtrlAttrImmediate},
                  {"\tController Mode:         ", &S::CtrlAttrControllerMode},
                  {"\tPending Controller Mode: ", &S::CtrlAttrPendingControllerMode},
                  {"\tFlash Direct:            ", &S::CtrlAttrFlashDirect},
                  {"\tZMR:                     ", &S::CtrlAttrZmrMode},
                  {"\tDriver:                  ", controller_driver},
                  {"\tSerial Number:           ", &S::CtrlAttrSerialNumber},
                  {"\tSubsystem ID:            ", &S::CtrlAttrSubSystemIdHex},
                  {"\tStatus:                  ", indented_controller_status}},
};

constexpr DeviceKind::Family unknown = {.status = unknown_status};

constexpr DeviceKind::Family expander = {
    .firmware = &S::ExpanderAttrFirmware,
    .status = &S::ExpanderAttrStatus,
    .healthy = {&S::ExpanderAttrStatusValueOk},
    .inventory = {{"\tID:            ", identity},
                  {"\tBox:           ", &S::ExpanderAttrBox},
                  {"\tPort:          ", &S::ExpanderAttrPort},
                  {"\tVendor:        ", &S::ExpanderAttrVendor},
                  {"\tFirmware:      ", &S::ExpanderAttrFirmware},
                  {"\tStatus:        ", &S::ExpanderAttrStatus}},
};

constexpr DeviceKind::Family sep = {
    .model = &S::SEPAttrProduct,
    .firmware = &S::SEPAttrFirmware,
    .status = &S::SEPAttrStatus,
    .healthy = {&S::SEPAttrStatusValueOk},
    .inventory = {{"\tID:       ", identity},
                  {"\tBox:      ", &S::SEPAttrBox},
                  {"\tPort:     ", &S::SEPAttrPort},
                  {"\tDevice:   ", &S::SEPAttrNumber},
                  {"\tModel:    ", &S::SEPAttrMarketName},
                  {"\tType:     ", &S::SEPAttrType},
                  {"\tProduct:  ", &S::SEPAttrProduct},
                  {"\tVendor:   ", &S::SEPAttrVendor},
                  {"\tFirmware: ", &S::SEPAttrFirmware},
                  {"\tWWID:     ", &S::SEPAttrWWID},
                  {"\tStatus:   ", &S::SEPAttrStatus}},
};

constexpr DeviceKind::Family enclosure = {
    .model = &S::EnclosureAttrMarketName,
    .firmware = &S::EnclosureAttrFirmware,
    .status = &S::EnclosureAttrStatus,
    .healthy = {&S::EnclosureAttrStatusValueOk},
    .inventory = {{"\tID:            ", identity},
                  {"\tBox:           ", &S::EnclosureAttrBox},
                  {"\tPort:          ", &S::EnclosureAttrPort},
                  {"\tModel:         ", &S::EnclosureAttrMarketName},
                  {"\tProduct:       ", &S::EnclosureAttrProduct},
                  {"\tVendor:        ", &S::EnclosureAttrVendor},
                  {"\tFirmware:      ", &S::EnclosureAttrFirmware},
                  {"\tSerial Number: ", &S::EnclosureAttrSerialNumber},
                  {"\tLocation:      ", &S::EnclosureAttrLocation},
                  {"\tStatus:        ", &S::EnclosureAttrStatus},
                  {"\tFan Status:    ", &S::EnclosureAttrFanStatus},
                  {"\tPSU Status:    ", &S::EnclosureAttrPSUStatus},
                  {"\tTemp Status:   ", &S::EnclosureAttrTempStatus}},
};

constexpr DeviceKind::Family drive_cage = {
    .firmware = &S::DriveCageAttrFirmware,
    .status = &S::DriveCageAttrStatus,
    .healthy = {&S::DriveCageAttrStatusValueOk},
    .inventory = {{"\tID:       ", identity},
                  {"\tProduct:  ", &S::DriveCageAttrProduct},
                  {"\tVendor:   ", &S::DriveCageAttrVendor},
                  {"\tFirmware: ", &S::DriveCageAttrFirmware},
                  {"\tBays:     ", &S::DriveCageAttrBays},
                  {"\tStatus:   ", &S::DriveCageAttrStatus}},
};

constexpr DeviceKind::Family array = {
    .status = &S::ArrayAttrStatus,
    .healthy = {&S::ArrayAttrStatusValueOk},
    .inventory = {{"\tID:        ", identity},
                  {"\tNumber:    ", &S::ArrayAttrNumber},
                  {"\tInterface: ", &S::ArrayAttrInterface},
                  {"\tType:      ", &S::ArrayAttrType},
                  {"\tStatus:    ", &S::ArrayAttrStatus}},
};

constexpr DeviceKind::Family logical_drive = {
    .status = &S::LunAttrStatus,
    .healthy = {&S::LunAttrStatusValueOk},
    .inventory = {{"\tID:            ", identity},
                  {"\tRAID:          ", &S::LunAttrRaid},
                  {"\tType:          ", &S::LunAttrType},
                  {"\tStatus:        ", &S::LunAttrStatus},
                  {"\tState:         ", &S::LunAttrState},
                  {"\tParity Groups: ", &S::LunAttrParityGroups},
                  {"\tStripe Size:   ", &S::LunAttrStripeSize},
                  {"\tUnique ID:     ", &S::LunAttrUniqueID}},
};

constexpr DeviceKind::Family mirror_group = {
    .inventory = {{"\tID:   ", identity}, {"\tType: ", &S::MirrorGroupAttrType}},
};

constexpr DeviceKind::Family parity_group = {
    .inventory = {{"\tID:   ", identity}, {"\tType: ", &S::ParityGroupAttrType}},
};

constexpr DeviceKind::Family port = {
    .inventory = {{"\tID:            ", identity},
                  {"\tName:          ", &S::PortAttrName},
                  {"\tBMIC ID:       ", &S::PortAttrID},
                  {"\tMode:          ", &S::PortAttrMode},
                  {"\tPending Mode:  ", &S::PortAttrPendingMode}},
};

/// In the order of DeviceType.
constexpr std::array<DeviceKind, TypePort + 1> kinds = {
    {{"Unknown", {}, {{"<", &S::AttrType}, {">"}}, unknown},
     {"Expander",
      {&S::ExpanderAttrNameType},
      {{"Expander ", &S::ExpanderAttrPort}, {":", &S::ExpanderAttrBox}},
      expander},
     {"SEP", {&S::SEPAttrNameType}, {{"SEP ", &S::SEPAttrProduct}}, sep},
     {"Enclosure", {&S::EnclosureAttrNameType}, {{"Enclosure ", &S::EnclosureAttrProduct}}, enclosure},
     {"Kestro Array Drive", {&S::PhysicalDriveAttrNameType}, {{"Drive ", drive_location}}, drive},
     {"4k Blocksize Drive", {&S::PhysicalDrive4knAttrNameType}, {{"4k Blocksize Drive ", drive_location}}, drive},
     {"Drive Cage",
      {&S::DriveCageAttrNameType},
      {{"Drive Cage ", &S::DriveCageAttrBus}, {" Attached to Port ", &S::DriveCageAttrPort}},
      drive_cage},
     {"Generic HBA",
      {&S::HbaAttrNameType, &S::HbaAttrAdapterTypeValueGeneric},
      {{"Generic HBA ", &S::HbaAttrMarketName}, {" in Slot ", &S::HbaAttrSlot}},
      adapter},
     {"CSMI HBA",
      {&S::HbaAttrAdapterTypeValueCsmi},
      {{"CSMI HBA ", &S::HbaAttrMarketName}, {" in Slot ", &S::HbaAttrSlot}},
      adapter},
     {"NVMe HBA",
      {&S::HbaAttrAdapterTypeValueNVMe},
      {{"NVME HBA ", &S::HbaAttrMarketName}, {" in Slot ", &S::HbaAttrSlot}},
      adapter},
     {"Kestro Array",
      {&S::CtrlAttrNameType, &S::CtrlAttrNameTypeFailed},
      {{"", &S::CtrlAttrMarketName}, {" in Slot ", &S::CtrlAttrSlot}},
      controller},
     {"Non-Kestro Drive", {&S::NonKestroDriveAttrNameType}, {{"Drive ", drive_location}}, drive},
     {"Array", {&S::ArrayAttrNameType}, {{"Array ", &S::ArrayAttrName}}, array},
     {"LUN", {&S::LunAttrNameType}, {{"LUN ", &S::LunAttrNumber}, {" (", &S::LunAttrName}, {")"}}, logical_drive},
     {"Mirror Group", {&S::MirrorGroupAttrNameType}, {{"Mirror Group ", &S::MirrorGroupAttrNumber}}, mirror_group},
     {"Parity Group", {&S::ParityGroupAttrNameType}, {{"Parity Group ", &S::ParityGroupAttrNumber}}, parity_group},
     {"Port", {&S::PortAttrNameType}, {{"Port ", &S::PortAttrName}}, port}}};

}  // namespace

const DeviceKind& DeviceKind::of(DeviceType type) { return kinds.at(type); }

std::string toStr(DeviceType type) { return DeviceKind::of(type).name; }

DeviceType device_type(const AttributeSymbols& symbols, const std::string& value) {
  const auto known = std::ranges::find_if(kinds, [&](const DeviceKind& kind) {
    return std::ranges::any_of(kind.types, [&](Symbol type) { return symbols.*type == value; });
  });
  return known == kinds.end() ? TypeUnknown : static_cast<DeviceType>(known - kinds.begin());
}

}  // namespace hal
