/*
 * Simulates a RAID controller at the level of its command blocks: execute answers the standard
 * SCSI commands and hands the vendor ones, 26h and 27h, to bmic, which picks a method by byte 6 of
 * the block. Answers come from two sources: replies_, which the constructor fills and writes may
 * replace, and the attached devices, which are asked afresh at each question. A device's number is
 * its index in attached_, and places_ runs parallel to it; logical drives and enclosures are
 * numbered in lists of their own. Attach order matters: connectors exist before enclosures,
 * enclosures before the devices in them, and disks before the logical drives made of them.
 */
#include "simulator/kestro_array.hpp"

#include <algorithm>
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "base/text.hpp"
#include "simulator/drive_sets.hpp"
#include "simulator/external_controller.hpp"
#include "simulator/sas_frame.hpp"
#include "simulator/scsi_device.hpp"

namespace simulator {
namespace {

constexpr std::string_view vendor = "KESTRO";

using Lun = std::array<std::uint8_t, 8>;

/// The address of a device behind the controller holds its number: the low byte, then the high byte and 1. That of a
/// controller in a box elsewhere begins with it, and names the box.
Lun lun_of(const Device& device, std::size_t number) {
  const auto low = static_cast<std::uint8_t>(number);
  if (const auto* const external = dynamic_cast<const ExternalController*>(&device)) return {low, 0, 0, external->box};
  // Number 300 is 256 + 44, so its address ends in 44 and 2. The 1 added to the high byte keeps
  // the address of device 0 from being all zero, which at() takes for the controller itself.
  return {0, 0, 0, 0, 0, 0, low, static_cast<std::uint8_t>((number >> 8) + 1)};
}

// The 40h in the fourth byte sets logical drive 0 apart from the all-zero address of the
// controller, and the zeros at the end set these addresses apart from those of plain devices,
// whose last byte holds 1 or more. Number 258 gives 2, 1, 0, 40h and four zeros.
Lun logical_lun_of(std::size_t number) {
  return {static_cast<std::uint8_t>(number), static_cast<std::uint8_t>(number >> 8), 0, 0x40};
}

// One entry in the list of physical devices, 24 bytes long. The list is a plain run of these
// bytes, so the order and sizes of the fields are what the host reads.
struct ReportedLun {
  Lun lun;
  std::uint8_t wwid[8];
  std::uint8_t kind;
  std::uint8_t flags;
  std::uint8_t rest[6];
};

/// A list of devices as the controller tells it.
Answer list_of(const Bytes& entries, std::uint8_t form) {
  // The header is eight bytes: the length of the entries in bytes, not their count, then the form,
  // then three zeros that resize adds. Two physical devices make a length of 48 and an answer of
  // 56 bytes.
  Bytes data = bytes_of(be32(static_cast<std::uint32_t>(entries.size())));
  data.push_back(form);
  data.resize(8);
  data.insert(data.end(), entries.begin(), entries.end());
  return {std::move(data)};
}

/// As the controller numbers the kinds of device.
enum Kind : std::uint8_t { an_expander = 5, a_processor = 6, a_controller = 7 };
// Whatever is not one of the three named kinds counts as a drive, also a kind that is unknown
// here.
bool is_drive(std::uint8_t kind) { return kind != an_expander && kind != a_processor && kind != a_controller; }
// Holds only what the device says of itself; where it sits is added by identify_physical_drive.
// All that the device leaves out is zero.
payload::PHYSICAL_DRIVE_STATUS status_of(const Device& device) {
  payload::PHYSICAL_DRIVE_STATUS status{};
  device.describe(status);
  return status;
}
std::uint8_t kind_of(const Device& device) { return status_of(device).bDeviceType; }

/// The answer to an INQUIRY of one of its pages, or to a standard one; empty from a device that takes none.
template <class T>
T inquire(Device& device, std::uint8_t page = 0) {
  // The second byte asks for a page rather than the standard data, so page 0 can only mean the
  // standard inquiry here. The length has a single byte in the block: since the braces forbid
  // narrowing, a T of more than 256 bytes doesn't compile.
  const std::uint8_t block[] = {0x12, page != 0, page, 0, sizeof(T) - 1, 0};
  return record_at<T>(device.execute({.block = block, .wanted = sizeof(T) - 1}).data);
}

// The whole byte has to be zero, not just a part of it. Every caller uses this to tell disks from
// other devices, and it sends the device a command each time.
bool is_disk(Device& device) { return inquire<payload::SCSI_STANDARD_INQUIRY_DATA>(device).deviceInfo.bytes[0] == 0; }

/// Returns how long the device took.
template <class Frame, class... Data>
Clock::Time exchange_frame(Device& device, Frame& frame, Data... data) {
  constexpr std::chrono::seconds patience(25);  // of the controller
  // The status has to be corrected before put_answer writes it into the frame. A device that runs
  // out of time costs the 25 seconds of patience plus its usual command time.
  Answer answer = device.answer(command_in(frame, data...));
  if (answer.command_status == out_of_time) answer.took = patience;
  // A refusal by a driver makes no sense behind the controller, where no host driver stands
  // between the two, so the frame tells of a device that isn't found.
  if (answer.command_status == driver_refuses) answer.command_status = finds_none;
  put_answer(answer, frame, data...);
  return device.command_time + answer.took;
}

KestroArray::PciIdentity pci_identity(const std::string& text) {
  // Each part is read from at most four characters, and all four parts must be there. The default
  // text gives the vendor 9005h and the device 028Fh.
  unsigned ids[4];
  if (std::sscanf(text.c_str(), "%4x:%4x:%4x:%4x", &ids[0], &ids[1], &ids[2], &ids[3]) != 4)
    throw std::invalid_argument("pci is not of the form vendor:device:subsystem-vendor:subsystem-device: '" + text +
                                "'");
  const auto id = [&](int i) { return static_cast<std::uint16_t>(ids[i]); };
  return {id(0), id(1), id(2), id(3)};
}

}  // namespace

// Prepares the stored replies to opcodes 11h, 17h, 64h, 66h and 78h as far as they follow from the
// declaration alone. What depends on attached devices is added later, mostly when the question
// comes.
KestroArray::KestroArray(Declaration& declaration, std::uint8_t slot)
    : Adapter(declaration),
      model_(declaration.get("model", "Kestro Array 8i")),
      serial_(declaration.serial()),
      pci_(pci_identity(declaration.get("pci", "9005:028F:9005:0800"))),
      firmware_(declaration, "5.00", 32),
      max_drives_(declaration.choose<std::uint16_t>("max-drives", {{"256", 256}, {"128", few_drives}})),
      lists_logical_drives_(declaration.get("driver", "") == "aacraid" ? 0xC4 : 0xC2),
      packages_(declaration) {
  // The reference outlives further calls of tells: a std::map doesn't move its values, and the
  // bytes of this reply move only if a larger type is asked for under the same key.
  auto& identity = tells<payload::IDENTIFY_CONTROLLER>(0x11);
  identity.dwYetMoreControllerFlags = 1u << 20;  // the later flags count
  identity.dwExtraControllerFlags = 1u << 29 |   // the version stands in sFWTag
                                    1u << 17;    // it tells of its sensors
  identity.dwFixedStructureLength = offsetof(payload::IDENTIFY_CONTROLLER, reserved1);
  identity.bPCISlot = slot;
  identity.wExtendedPCISlot = slot;

  auto& subsystem = tells<payload::SUBSYSTEM_PARAMETERS>(0x66);
  subsystem.dwTotalStructureLength = sizeof subsystem;
  if (!serial_.empty()) put(subsystem.sControllerSerialNumber, serial_);
  // Comes after the identity has its first flags, since it adds its own to them with "or" and must
  // not be overwritten by the plain assignments above.
  set_up_ways_to_drives();
  std::istringstream connectors(declaration.get("connectors", "1I 2I"));
  for (std::string connector; connectors >> connector;) add_connector(connector);

  struct Lights {
    payload::MAINTENANCE_OPERATION fixed;
    std::uint8_t of_drives[256];
  };
  // With few drives no reply is stored, and tell answers 17h with zeros. Otherwise the fixed part
  // points to one byte for each of 256 devices right behind it. A later 16h replaces the whole
  // reply by the bytes that it brings.
  if (max_drives_ > few_drives)
    tells<Lights>(0x17).fixed = {.wOffsetToExtendedMaintenanceFlags = offsetof(Lights, of_drives),
                                 .wMaximumPhysicalDevicesSupported = sizeof(Lights::of_drives),
                                 .dwTotalStructureLength = sizeof(Lights),
                                 .dwFixedStructureLength = offsetof(Lights, of_drives)};

  constexpr payload::SENSOR sensors[] = {{.dwCurrentValue = 45, .bLocation = 1, .dwMaximumValue = 60},
                                         {.dwCurrentValue = 25, .bLocation = 0, .dwMaximumValue = 30}};
  auto& sensor_info = tells<payload::SENSOR_INFO>(0x78);
  sensor_info.dwNumberOfSensors = std::size(sensors);
  std::memcpy(sensor_info.bData, sensors, sizeof sensors);
}

/// How firmware comes to the drives.
void KestroArray::set_up_ways_to_drives() {
  constexpr std::uint32_t installs_at_once = 1u << 25, lets_firmware_through = 1u << 9, can_hand_on = 1u << 5;
  constexpr std::uint8_t hba_mode = 1, hba_mode_next = 1 << 3;
  enum Way { at_reboot, at_once, direct };
  const Way way =
      declaration_.choose<Way>("drive-firmware", {{"at-reboot", at_reboot}, {"at-once", at_once}, {"direct", direct}});
  hands_drives_on_ = declaration_.choose<bool>("mode", {{"raid", false}, {"hba", true}});

  auto& identity = tells<payload::IDENTIFY_CONTROLLER>(0x11);
  put(identity.sDDFFVersion, "0102");  // it takes packages for SAS and for SATA drives
  // The way "direct" includes installing at once, so this flag is set for both.
  // identify_physical_drive reads it back from the stored reply to flag the drives as well.
  if (way != at_reboot) identity.dwEvenMoreControllerFlags = identity.dwEvenMoreControllerFlags | installs_at_once;
  if (way == direct) identity.dwExtraControllerFlags = identity.dwExtraControllerFlags | lets_firmware_through;
  // In RAID mode the mode bytes stay zero. In HBA mode the current mode and the one for the next
  // start agree, and 64h must tell the same as the identity does.
  if (!hands_drives_on_) return;
  identity.dwExtraControllerFlags = identity.dwExtraControllerFlags | can_hand_on;
  identity.bCurrentControllerMode = hba_mode;
  identity.bPowerUpNVRAMFlags = hba_mode_next;
  tells<payload::CONTROLLER_PARAMETERS>(0x64).bNVRAMFlags = hba_mode_next;
}

void KestroArray::add_connector(const std::string& connector) {
  auto& told = tells<payload::SUBSYSTEM_PARAMETERS>(0x66);
  const bool outside = connector.ends_with('E');
  std::uint8_t& count = outside ? told.bExternalPortCount : told.bInternalPortCount;
  // The count is compared with the size of the array before it serves as an index below. Inside
  // and outside connectors are counted apart, so each side can be full on its own.
  if (connector.size() != 2 || !(outside || connector.ends_with('I')) || count == std::size(told.internalPortInfo))
    throw std::invalid_argument(
        "a controller has up to eight connectors 1I, 2I and so on, and as many 1E, 2E, but not '" + connector + "'");
  auto& wiring = (outside ? told.externalPortInfo : told.internalPortInfo)[count];
  auto& info = (outside ? told.additionalExternalPortInfo : told.additionalInternalPortInfo)[count];
  ++count;
  put(wiring.sPhysicalPort, connector);
  // Each connector has four phys, numbered on through both sides in the order of declaration: the
  // third one gets F00h. With eight connectors on each side the last shift is 60, which just fills
  // the 64 bits.
  wiring.qwControllerPhyMap = std::uint64_t{0xF} << 4 * connectors_.size();
  std::ranges::copy(sas_address(), info.bSASAddress);
  // The number is the index in connectors_, which identify_physical_drive looks up again by the
  // name of the port. The two agree only as long as the connector is appended after this line.
  info.bConnectionNumber = static_cast<std::uint8_t>(connectors_.size());
  connectors_.push_back(connector);
}

void KestroArray::attach(Device& device) {
  // An enclosure gets no device number and never reaches Adapter::attach. Its index is what the
  // host passes to sense_bus_parameters and what drives report as their box index.
  if (auto* const enclosure = dynamic_cast<Enclosure*>(&device)) {
    if (std::ranges::count(connectors_, field_text(enclosure->status().sPhysicalPort)) == 0)
      throw std::invalid_argument("the controller has no such port");
    enclosure->index = static_cast<std::uint8_t>(enclosures_.size());
    enclosures_.push_back(enclosure);
    return;
  }
  if (auto* const logical = dynamic_cast<LogicalDrive*>(&device)) {
    if (hands_drives_on_) throw std::invalid_argument("a controller with mode=hba makes no logical drives");
    std::vector<LogicalDrive::Member> drives;
    // Only disks attached so far can become members, so a logical drive has to be attached after
    // them. Each member keeps its device number, which has gaps where expanders or other devices
    // lie between the disks.
    for (std::size_t number = 0; number < attached_.size(); ++number)
      if (is_drive(kind_of(*attached_[number])) && is_disk(*attached_[number]))
        drives.push_back({attached_[number], static_cast<std::uint16_t>(number)});
    // The limit is a quarter of the device limit: 64 logical drives for 256 devices, 32 for 128.
    // Deleted ones still count, as they stay in the list.
    if (logical_drives_.size() == max_logical_drives())
      throw std::invalid_argument("the controller makes " + std::to_string(max_logical_drives()) +
                                  " logical drives at most: declare the others behind another one");
    // Set up before it joins the list, so it sees only the logical drives before it, and the size
    // of the list is the index it is about to get.
    logical->set_up(static_cast<std::uint16_t>(logical_drives_.size()), drives, logical_drives_, max_drives_);
    logical_drives_.push_back(logical);
    return;
  }
  if (attached_.size() == max_drives_)
    throw std::invalid_argument("the controller has numbers for " + std::to_string(max_drives_) +
                                " devices: declare the others behind another one");
  // The place comes first: place_for may throw, and then neither list has grown. One entry for
  // each device that is attached below keeps places_[n] and attached_[n] about the same device.
  places_.push_back(place_for(device));
  Adapter::attach(device);
  // A controller that hands its drives on to the host leaves them ungreeted.
  if (!hands_drives_on_) device.greet_controller();
  if (status_of(device).dwDriveFeatureFlags != 0) tell_of_self_encryption();
}

KestroArray::Place KestroArray::place_for(const Device& device) const {
  constexpr std::uint8_t last_bay = 0xFF;
  // A device belongs to the enclosure attached last before it. Bay 0 means that none was declared;
  // a declared bay is taken as it is, without a search.
  Place place{enclosures_.empty() ? nullptr : enclosures_.back(), device.bay()};
  if (place.bay != 0) return place;
  do
    if (place.bay++ == last_bay)
      throw std::invalid_argument("no bay is left for it, since there are 255: declare another enclosure above it");
  while (std::ranges::count(places_, place) != 0);
  return place;
}

/// Only controllers that describe themselves by feature pages know such drives.
void KestroArray::tell_of_self_encryption() {
  auto& identity = tells<payload::IDENTIFY_CONTROLLER>(0x11);
  identity.dwEvenMoreControllerFlags = identity.dwEvenMoreControllerFlags | 1u << 31;
  // The length in a page header leaves out the header itself, while the total length below counts
  // the starting header and the whole page.
  const payload::SENSE_FEATURE_PAGE_6_DRIVE_SUB_PAGE_1 page{
      .PageHeader = {6, 1, sizeof page - sizeof page.PageHeader}, .bFlags1 = 0b1001, .bFlags2 = 0b10000};
  // The index stands for bytes 2 to 5 of the command block, so tell finds this reply only for FFh,
  // FFh, 0, 0 there. A second such drive writes the same values again and changes nothing.
  auto& reply = tells<payload::SENSE_FEATURE>(0x61, 0xFFFF0000);
  reply.StartingHeader.wTotalLength = sizeof reply.StartingHeader + sizeof page;
  std::ranges::copy(bytes_of(page), reply.Pages);
}

Device* KestroArray::at(std::span<const std::uint8_t> lun) {
  if (std::ranges::all_of(lun, [](std::uint8_t byte) { return byte == 0; })) return this;
  // Addresses are made anew from the numbers and compared whole, which covers both the plain form
  // and that of an external controller. An address of another length than eight bytes matches
  // none, unless it is all zero.
  for (std::size_t number = 0; number < attached_.size(); ++number)
    if (std::ranges::equal(lun, lun_of(*attached_[number], number))) return attached_[number];
  // A match with a deleted logical drive gives null, because logical_drive hides it.
  for (std::size_t number = 0; number < logical_drives_.size(); ++number)
    if (std::ranges::equal(lun, logical_lun_of(number))) return logical_drive(number);
  return nullptr;
}

Answer KestroArray::execute(const Command& command) {
  switch (command.block[0]) {
    case 0x00: return {};  // TEST UNIT READY
    case 0x12: return inquiry(command, 0x0C, vendor, model_, firmware_.running(), with_serial(serial_));
    case 0x26:
    case 0x27: return bmic(command);
    case 0xC2:
    case 0xC4:
      // Only the opcode that goes with the declared driver works; the other of the two is refused
      // like an unknown one.
      return command.block[0] == lists_logical_drives_ ? report_logical_luns(command.block[1])
                                                       : Answer::refusal(invalid_opcode);
    case 0xC3: return report_physical_luns(command.block[1]);
    default: return Answer::refusal(invalid_opcode);
  }
}

Answer KestroArray::bmic(const Command& command) {
  // Byte 9 is the last one read in common: it holds the high byte of device numbers. With 2Ch in
  // byte 2 and 1 in byte 9 the physical device is 300; logical drives have their low byte in byte
  // 1.
  if (command.block.size() < 10) return Answer::refusal(invalid_field);
  switch (command.block[6]) {
    case 0x11: return identify_controller();
    case 0x15: return identify_physical_drive(command.block[2] + 256u * command.block[9]);
    // What is written with 16h is what 17h tells from then on, byte for byte and in the length
    // that was sent.
    case 0x16: replies_[{0x17, 0, 0}] = {command.sent.begin(), command.sent.end()}; return {};
    case 0x20:
    case 0x30: return transfer_blocks(command);
    case 0x27:
    case 0x36:
    case 0x37: return take_package(command);
    case 0x46: return access_backplane_memory(command);
    case 0x65: return sense_bus_parameters(command.block[5]);
    case 0x68: return pass_on(command);
    case 0x6C:
      // The part is named by bytes 2 to 5, the high one first. A second image for the same part
      // replaces the first.
      part_images[record_at<be32>(command.block, 2)].assign(command.sent.begin(), command.sent.end());
      return {};
    case 0x92: return inquire_specially(command.block[2] + 256u * command.block[9]);
    case 0x98:
    case 0x99: is_paused = command.block[6] == 0x98; return {};
    case 0x9A: return look_again(command);
    case 0xD2: return collect(command);
    case 0xD3: firmware_.discard(); return {};
    case 0xD4:
      // Only with 2 in byte 5 does the command bring a new delay. Either way it is answered from
      // the stored replies.
      if (command.block[5] == 2) activation_delay = record_at<le16>(command.sent);
      return tell(command);
    case 0xE4: return erase_drives(command);
    case 0xE5: return sense_erase_progress();
    case 0xF7:
      return firmware_.install(Firmware::Install::at_reboot) ? Answer{.took = firmware_.image_time}
                                                             : Answer::refusal(invalid_data);
    // Opcodes with no case of their own are told apart by the command: 26h reads and gets at least
    // zeros, 27h writes and is refused if change doesn't know it.
    default: return command.block[0] == 0x26 ? tell(command) : change(command);
  }
}

/// Null when there is none any more.
LogicalDrive* KestroArray::logical_drive(std::size_t number) const {
  // Deleted drives stay in the list, so the numbers and addresses of those behind them don't
  // shift. Whoever must still see a deleted one goes to logical_drives_ directly, as tell does.
  return number < logical_drives_.size() && !logical_drives_[number]->is_deleted() ? logical_drives_[number] : nullptr;
}

Answer KestroArray::change(const Command& command) {
  constexpr std::uint8_t of_the_controller = 0, of_solid_state_drives = 1;  // caches
  switch (command.block[6]) {
    case 0x51: {
      LogicalDrive* const drive = logical_drive(command.block[1] + 256u * command.block[9]);
      return drive ? drive->configure(record_at<payload::LOGICAL_DRIVE_CONFIG>(command.sent))
                   : Answer::refusal(invalid_field);
    }
    case 0x63:
      // Writes under one opcode change what its partner tells: 63h sets the answer to 64h, as C0h
      // below sets that to C1h.
      tells<payload::CONTROLLER_PARAMETERS>(0x64) = record_at<payload::CONTROLLER_PARAMETERS>(command.sent);
      return {};
    case 0xC0:
      // For caches of solid-state drives nothing is stored; the command succeeds if bytes 4 and 5
      // name a logical drive that still exists.
      if (command.block[1] == of_solid_state_drives)
        return logical_drive(record_at<be16>(command.block, 4)) ? Answer{} : Answer::refusal(invalid_field);
      if (command.block[1] != of_the_controller) return Answer::refusal(invalid_field);
      tells<payload::CACHE_CONFIG_STATUS>(0xC1) = record_at<payload::CACHE_CONFIG_STATUS>(command.sent);
      return {};
    default: return Answer::refusal(invalid_opcode);
  }
}

/// Those of a logical drive, for which the block says either how many they are or how many bytes.
Answer KestroArray::transfer_blocks(const Command& command) {
  const bool is_long = command.block.size() == 16;
  LogicalDrive* const drive = logical_drive(command.block[1] + 256u * command.block[9]);
  // Data flows one way only, so the larger of the two sizes is the size of the transfer whether it
  // reads or writes.
  const std::size_t size = std::max(command.sent.size(), command.wanted);
  const std::uint16_t block_size = drive ? drive->configuration().wBlockSize.value() : std::uint16_t{0};
  const std::uint32_t told = record_at<be16>(command.block, 7);
  // For 4096 bytes and blocks of 512, both 8 and 4096 are accepted, and either gives a count of 8.
  // A missing drive is refused here, before its block size of zero could reach the division below.
  if (!drive || size == 0 || (told != size && told * block_size != size)) return Answer::refusal(invalid_field);
  // A block of 16 bytes carries the high half of the address in bytes 10 to 13. With 1 there and
  // 10h in the low half the first block is 100000010h.
  const std::uint64_t high = is_long ? record_at<be32>(command.block, 10).value() : 0;
  // The logical drive gets an ordinary READ(16) or WRITE(16), so this path shares its rules and
  // results with direct access to the drive.
  const BlockTransfer transfer{.operation = std::uint8_t(command.block[6] == 0x20 ? 0x88 : 0x8A),
                               .first = high << 32 | record_at<be32>(command.block, 2),
                               .count = static_cast<std::uint32_t>(size / block_size)};
  return drive->execute({.block = bytes_of(transfer), .sent = command.sent, .wanted = command.wanted});
}

Answer KestroArray::tell(const Command& command) const {
  const std::size_t number = command.block[1] + 256u * command.block[9];
  // This reads the list itself, so a deleted drive still tells of its state. An empty answer means
  // that the opcode isn't about logical drives, and the stored replies are searched instead.
  if (number < logical_drives_.size())
    if (Answer answer = tell_of(*logical_drives_[number], command); !answer.data.empty()) return answer;
  // The first pass looks for a reply for the drive in byte 1, the second for the one stored under
  // 0. C1h for drive 3 thus falls back on the general C1h reply unless a test has set one for
  // drive 3.
  for (const std::uint8_t logical_drive : {command.block[1], std::uint8_t{0}})
    if (const auto reply = replies_.find({command.block[6], record_at<be32>(command.block, 2), logical_drive});
        reply != replies_.end())
      return {reply->second};
  // Without a reply the read still succeeds, with zeros in the length that was wanted.
  return {Bytes(command.wanted)};
}

/// Nothing when the command isn't about a logical drive.
Answer KestroArray::tell_of(const LogicalDrive& drive, const Command& command) const {
  switch (command.block[6]) {
    case 0x10: return {bytes_of(drive.identity())};
    case 0x12: return {bytes_of(drive.status())};
    case 0x50: return {bytes_of(drive.configuration())};
    case 0x5D: return {bytes_of(drive.pairs())};
    default: return {};
  }
}

Answer KestroArray::identify_controller() {
  // A copy, not a reference: the counts below are added to what is stored, and would grow with
  // each question if they were written back. A test can thus raise the counts of enclosures and
  // logical drives, while the versions and names it sets are overwritten.
  auto data = tells<payload::IDENTIFY_CONTROLLER>(0x11);
  const std::string version = firmware_.running(), pending = firmware_.pending();
  put(data.sRAMFirmwareRev, version);
  // The version in ROM is the one that the next start would bring, so it differs from the running
  // one while firmware is pending.
  put(data.sROMFirmwareRev, pending.empty() ? version : pending);
  put(data.sFWTag, version);
  put(data.sPendingFirmwareVersion, pending);
  put(data.sVendorID, vendor);
  put(data.sProductID, model_);
  data.wMaximumPhysicalDevicesSupported = max_drives_;
  using Identify = payload::IDENTIFY_CONTROLLER;
  constexpr std::size_t behind = offsetof(Identify, reserved1);
  const auto present = room_for_drives(max_drives_, data, &Identify::pbBigDrivePresentMap,
                                       &Identify::wOffsetToExtendedDrivePresentMap, behind);
  // The second map begins behind the first, which takes one bit for each device: 32 bytes for 256
  // of them.
  const auto no_disks = room_for_drives(max_drives_, data, &Identify::pbBigNonDiskMap,
                                        &Identify::wOffsetToExtendedNonDiskMap, behind + max_drives_ / 8u);
  for (std::size_t number = 0; number < attached_.size(); ++number) {
    if (!is_drive(kind_of(*attached_[number]))) continue;
    insert(present, number);
    // This map is a subset of the one above: a device that is no drive by its kind is in neither.
    if (!is_disk(*attached_[number])) insert(no_disks, number);
  }
  data.bEnclosureCount += static_cast<std::uint8_t>(enclosures_.size());
  data.bConfiguredLogicalDrives +=
      static_cast<std::uint8_t>(std::ranges::count(logical_drives_, false, &LogicalDrive::is_deleted));
  data.wMaximumLogicalDevicesSupported = max_logical_drives();
  data.dwTotalStructureLength = sizeof data;
  data.wPCIVendorID = pci_.vendor;
  data.wPCIDeviceID = pci_.device;
  data.wPCISSVendorID = pci_.subsystem_vendor;
  data.wPCISSDeviceID = pci_.subsystem_device;
  return {bytes_of(data)};
}

Answer KestroArray::identify_physical_drive(std::size_t number) {
  if (number >= attached_.size()) return Answer::refusal(invalid_field);
  const auto [enclosure, bay] = places_[number];
  // These are the values for a device outside any enclosure: port 1I, box 0 and FFh as box index,
  // which no enclosure has set here.
  payload::PHYSICAL_DRIVE_STATUS status{.sPhysicalPort = {'1', 'I'}, .bPhysicalBay = bay, .bBoxIndex = 0xFF};
  if (enclosure) {
    const Enclosure::Status box = enclosure->status();
    std::ranges::copy(box.sPhysicalPort, status.sPhysicalPort);
    status.bPhysicalBox = box.bPhysicalBox;
    status.bBoxIndex = enclosure->index;
  }
  std::ranges::fill(status.bConnectorInfo, std::uint8_t{0xFF});
  // The index of the port among the connectors: with "1I 2I", a device on 2I gets 1. The other
  // entries keep FFh.
  status.bConnectorInfo[0] =
      static_cast<std::uint8_t>(std::ranges::find(connectors_, field_text(status.sPhysicalPort)) - connectors_.begin());
  status.bRedundantPathPresentMap = 1;
  std::ranges::copy(attached_[number]->sas_address(), status.bWWID);
  put(status.bMultiPathPort[0].text, {status.sPhysicalPort, sizeof status.sPhysicalPort});
  put(status.bLongConnectorName[0].text, {status.sPhysicalPort, sizeof status.sPhysicalPort});
  status.bMultiPathBox[0] = status.bPhysicalBox;
  // The device writes after the controller has filled in the place, so what it sets itself
  // prevails. The flag below needs this order too, as the kind of device is known only now.
  attached_[number]->describe(status);
  const bool installs_at_once = tells<payload::IDENTIFY_CONTROLLER>(0x11).dwEvenMoreControllerFlags >> 25 & 1;
  if (installs_at_once && is_drive(status.bDeviceType)) status.wExtraDeviceFlags = status.wExtraDeviceFlags | 1 << 15;
  // The hook of the test comes last and can change any field, also those that the device has set.
  if (attached_[number]->tells) attached_[number]->tells(status);
  return {bytes_of(status)};
}

/// The controller asks the device for all that it tells about itself.
Answer KestroArray::inquire_specially(std::size_t number) const {
  if (number >= attached_.size()) return Answer::refusal(invalid_field);
  constexpr std::uint8_t serial_number = 0x80;
  Device& device = *attached_[number];
  // Three commands go to the device. The last one asks for the standard data once more, only read
  // as a longer record that includes the vendor's part.
  payload::PASS_THROUGH_SPECIAL_INQUIRY reply{
      .standardInquiryResponse = inquire<payload::SCSI_STANDARD_INQUIRY_DATA>(device),
      .deviceInformationResponse = inquire<payload::SCSI_DEVICE_INFORMATION>(device, serial_number),
      .vendorInquiryResponse = inquire<payload::SCSI_VENDOR_INQUIRY_DATA>(device)};
  return {bytes_of(reply)};
}

Answer KestroArray::sense_bus_parameters(std::size_t index) const {
  constexpr std::uint8_t reached_by_scsi = 3;
  // An index beyond the last enclosure gets a blank record rather than a refusal.
  if (index >= enclosures_.size()) return {Bytes(sizeof(Enclosure::Status))};
  using Status = Enclosure::Status;
  Status status = enclosures_[index]->status();
  status.wMaximumPhysicalDevicesSupported = max_drives_;
  const auto room = [&](auto field, auto offset) {
    return room_for_drives(max_drives_, status, field, offset, offsetof(Status, reserved1));
  };
  const auto installed = room(&Status::pbBigInstalledDriveMap, &Status::wOffsetToExtendedInstalledDriveMap),
             on_bus = room(&Status::pbBigBusMap, &Status::wOffsetToExtendedBusMap);
  for (std::size_t number = 0; number < places_.size(); ++number) {
    // Devices are matched by the enclosure noted when they were attached, and not by the box
    // number that they report.
    if (places_[number].enclosure != enclosures_[index]) continue;
    const std::uint8_t kind = kind_of(*attached_[number]);
    // Expanders and processors are listed until their arrays are full; those beyond are left out
    // and, being no drives, set no bits in the maps either.
    if (kind == an_expander && status.bExpanderCount < std::size(status.wExpanderDeviceNumbers)) {
      status.wExpanderDeviceNumbers[status.bExpanderCount++] = static_cast<std::uint16_t>(number);
    } else if (kind == a_processor && status.bSEPCount < std::size(status.wSEPDeviceNumbers)) {
      status.bSEPDeviceTypes[status.bSEPCount] = reached_by_scsi;
      status.wSEPDeviceNumbers[status.bSEPCount++] = static_cast<std::uint16_t>(number);
    } else if (is_drive(kind)) {
      insert(installed, number);
      insert(on_bus, number);
    }
  }
  if (enclosures_[index]->tells) enclosures_[index]->tells(status);
  return {bytes_of(status)};
}

Answer KestroArray::sense_erase_progress() const {
  payload::ERASE_STATE state{.wOffsetToPhysicalDriveEraseState = offsetof(payload::ERASE_STATE, reserved),
                             .wMaximumPhysicalDevicesSupported = max_drives_,
                             .dwTotalStructureLength = sizeof state,
                             .dwFixedStructureLength = offsetof(payload::ERASE_STATE, reserved)};
  // 512 bytes hold one word of two bytes for each of 256 drives, the most there can be. Drive 3
  // has its word at byte 6 of the area, logical drive 3 at byte 518.
  constexpr std::size_t logical = 512;  // where their words begin, behind those of the drives
  state.wOffsetToLogicalDriveEraseState = offsetof(payload::ERASE_STATE, reserved) + logical;
  state.wMaximumLogicalDevicesSupported = max_logical_drives();
  const auto put_words = [&](std::size_t place, const auto& devices) {
    for (std::size_t number = 0; number < devices.size(); ++number)
      std::ranges::copy(bytes_of(le16{devices[number]->erase_word()}), &state.reserved[place + 2 * number]);
  };
  put_words(0, attached_);
  put_words(logical, logical_drives_);
  return {bytes_of(state)};
}

/// Those that have a word in what it told of them.
Answer KestroArray::erase_drives(const Command& command) {
  const auto state = record_at<payload::ERASE_STATE>(command.sent);
  for (std::size_t number = 0; number < state.wMaximumPhysicalDevicesSupported; ++number) {
    // The place of the words comes from the data that was sent, not from the layout that
    // sense_erase_progress uses.
    const le16 word = record_at<le16>(command.sent, state.wOffsetToPhysicalDriveEraseState + 2 * number);
    if (word == 0) continue;
    auto* const drive = number < attached_.size() ? dynamic_cast<ScsiDevice*>(attached_[number]) : nullptr;
    // Every word other than zero must name a drive that accepts it. The first that doesn't ends
    // the command, and drives with lower numbers have already had their word by then.
    if (!drive || !drive->erase(word)) return Answer::refusal(invalid_data);
  }
  return {};
}

Answer KestroArray::report_physical_luns(std::uint8_t form) const {
  constexpr std::uint8_t no_disk = 1;
  Bytes entries;
  for (std::size_t number = 0; number < attached_.size(); ++number) {
    const Bytes entry = bytes_of(ReportedLun{.lun = lun_of(*attached_[number], number),
                                             .kind = kind_of(*attached_[number]),
                                             .flags = is_disk(*attached_[number]) ? std::uint8_t{0} : no_disk});
    entries.insert(entries.end(), entry.begin(), entry.end());
  }
  return list_of(entries, form);
}

Answer KestroArray::report_logical_luns(std::uint8_t form) const {
  Bytes entries;
  const auto add = [&](const Lun& lun, const auto& identifier) {
    entries.insert(entries.end(), lun.begin(), lun.end());
    if (form != 0) entries.insert(entries.end(), std::begin(identifier), std::end(identifier));
  };
  // Skipped drives leave no gap in the list, but the others keep their numbers in their addresses.
  // With form 0 an entry is the address alone, otherwise the identifier follows it.
  for (std::size_t number = 0; number < logical_drives_.size(); ++number)
    if (const LogicalDrive* const drive = logical_drive(number))
      add(logical_lun_of(number), drive->identity().bPage83Identifier);
  for (const Device* const device : attached_)
    if (const auto* const external = dynamic_cast<const ExternalController*>(device))
      add({0, 0, external->box, 0, 1}, external->volume());
  return list_of(entries, form);
}

Answer KestroArray::access_backplane_memory(const Command& command) {
  // The first access to a number creates its memory with 256 zeros, even if it is a read. A
  // shorter write changes only the beginning and leaves the rest.
  auto& memory = backplane_memories[command.block[2]];
  if (command.block[0] == 0x26) return {{memory.begin(), memory.end()}};
  if (command.sent.size() > memory.size()) return Answer::refusal(invalid_field);
  std::ranges::copy(command.sent, memory.begin());
  return {};
}

Answer KestroArray::take_package(const Command& command) {
  const std::size_t number = command.block[2] + 256u * command.block[9];
  // The number is checked before it is used as an index. Packages are for disks only, and a
  // controller that hands its drives on takes none at all.
  auto* const drive = number < attached_.size() && is_drive(kind_of(*attached_[number])) && is_disk(*attached_[number])
                          ? dynamic_cast<ScsiDevice*>(attached_[number])
                          : nullptr;
  if (!drive || hands_drives_on_) return Answer::refusal(invalid_field);
  return packages_.execute(*drive, command, tells<payload::IDENTIFY_CONTROLLER>(0x11));
}

Answer KestroArray::look_again(const Command& command) {
  constexpr std::uint32_t query = 1, all = 0xFFFFFFFF;
  const auto request = record_at<payload::PERFORM_DEVICE_MANAGEMENT_BUFFER>(command.sent);
  // A single device must exist, but the value for all is accepted even with nothing attached.
  if (request.dwDetail != query || (request.dwDeviceSpecifier != all && request.dwDeviceSpecifier >= attached_.size()))
    return Answer::refusal(invalid_data);
  looked_again_at.push_back(request.dwDeviceSpecifier);
  return {};
}

/// The block carries the number of the segment and how many there are, their high bytes before their low ones.
Answer KestroArray::collect(const Command& command) {
  constexpr std::size_t segment_size = 16384;
  const std::size_t count = 256u * command.block[2] + command.block[4];
  const std::size_t number = 256u * command.block[3] + command.block[5];
  if (number == 0 || number > count) return Answer::refusal(invalid_field);
  // Segments count from 1, so segment 3 starts at byte 32768. Number 0 has to be refused above, or
  // the subtraction would wrap around.
  return firmware_.receive((number - 1) * segment_size, command.sent) ? Answer{} : Answer::refusal(invalid_data);
}

/// The data is a frame for a device behind the controller, and comes back with the device's answer.
Answer KestroArray::pass_on(const Command& command) {
  constexpr std::uint8_t smp = 0x17, ssp = 0x18;
  constexpr std::size_t start = sizeof(Csmi_WrappedHeader);
  const auto header = record_at<Csmi_WrappedHeader>(command.sent);
  if (header.headerLength != start || header.length != command.sent.size() - start ||
      header.controlCode != command.block[5])
    return Answer::refusal(invalid_data);

  Bytes data(command.sent.begin(), command.sent.end());
  Clock::Time took{};
  // The frame is a copy that the exchange alters and then puts back at its place behind the
  // header. Without a device no time passes and the frame says so itself, while the command as a
  // whole succeeds.
  const auto exchange = [&](auto frame, Device* device, auto... behind) {
    if (device)
      took = exchange_frame(*device, frame, behind...);
    else
      frame.connectionStatus = no_destination;
    std::memcpy(&data[start], &frame, sizeof frame);
  };
  const auto frame = record_at<Csmi_SspFrame>(data, start);
  constexpr std::size_t empty = start + sizeof frame + Csmi_SspFrame::wrapped_tail;
  if (command.block[5] == ssp && data.size() == empty + frame.dataLength) {
    // The device is found by its eight-byte address, so zeros reach the controller itself. The
    // span points into data, where the answer lands directly; data must not be resized until the
    // exchange is over.
    exchange(frame, at(frame.lun), std::span(data).subspan(start + sizeof frame, frame.dataLength));
  } else if (command.block[5] == smp && data.size() == start + sizeof(Csmi_SmpFrame)) {
    const auto request = record_at<Csmi_SmpFrame>(data, start);
    // SMP frames carry no such address, and their target is found by its SAS address.
    exchange(request, find(request.sasAddress));
  } else {
    return Answer::refusal(invalid_data);
  }
  return {.data = std::move(data), .took = took};
}

}  // namespace simulator
