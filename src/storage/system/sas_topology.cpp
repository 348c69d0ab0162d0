#include "storage/system/sas_topology.hpp"

#include <array>
#include <chrono>
#include <map>

#include "base/driver_record.hpp"
#include "base/search_gaps.hpp"
#include "base/text.hpp"
#include "storage/common/conversion.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/common/synchronization.hpp"
#include "storage/system/csmi_command_handler.hpp"
#include "storage/system/patience.hpp"

namespace Interface::SysMod::Discovery {

namespace {

using Common::DebugLogger;
using Core::SysMod::CSMIAddress;
using Core::SysMod::CSMICommandHandler;
using Core::SysMod::DeviceField;
using Core::SysMod::Ending;
using Core::SysMod::ending_of;
using Core::SysMod::PropertyTable;

enum AttachedType : std::uint8_t { end_device = 0x10, edge_expander = 0x20, fan_out_expander = 0x30 };
enum Protocols : std::uint8_t { sata = 0x01, smp = 0x02, ssp = 0x08 };

constexpr int level = DebugLogger::sas_topology;

/// What an expander tells of one of its phys. The head of the frame is left out.
struct PhyDescription {
  std::uint8_t unread1[8];
  std::uint8_t attachedType;  ///< its high digit in bits 4 to 6
  std::uint8_t unread2[2];
  std::uint8_t attachedProtocols;
  SasAddress sasAddress;
  SasAddress attachedSasAddress;
  std::uint8_t unread3[11];
  std::uint8_t flags;  ///< bit 7: the device is a part of the expander
};
static_assert(offsetof(PhyDescription, attachedSasAddress) == 20 && offsetof(PhyDescription, flags) == 39);

struct PeripheralInquiry {
  std::uint8_t type;
  std::uint8_t unread[15];
  char product[100];
};
static_assert(sizeof(PeripheralInquiry) == 116);

std::string text_of(const CSMIAddress& address) {
  return "CSMI:" + std::to_string(address.phy) + ":" + Conversion::arrayToString(address.sasAddress);
}

/// Finds each device once, over the first way that leads there. All commands take the phy and the port of the adapter
/// behind which the device hangs.
class Search {
 public:
  /// The adapter is called by its name in words.
  Search(Core::SysMod::OpenDeviceNode& node, std::string adapter) : node_(node), adapter_(std::move(adapter)) {}

  struct Device {
    std::string_view type;
    CSMIAddress address, parent;
  };

  void look_at(const Csmi_Phy& phy) {
    const CSMIAddress address{phy.identifier, phy.attachedSasAddress};
    const bool is_expander = phy.attachedType == edge_expander || phy.attachedType == fan_out_expander;
    if (phy.attachedType == end_device && phy.attachedProtocols & (ssp | sata)) {
      DebugLogger::Log(level, "Phy %d: End device.", phy.identifier);
      add_end_device(address, {});
    } else if (is_expander && phy.attachedProtocols & smp) {
      DebugLogger::Log(level, "Phy %d: Expander.", phy.identifier);
      add_expander(address, phy.port, {});
    } else {
      DebugLogger::Log(level, "Phy %d: Unknown or not connected.", phy.identifier);
    }
  }

  const auto& devices() const { return devices_; }

 private:
  /// False when it was found before, or has no address: that stands for the adapter.
  bool add(std::string_view type, const CSMIAddress& address, const CSMIAddress& parent) {
    const std::uint64_t key = std::bit_cast<le64>(address.sasAddress);
    return key != 0 && devices_.try_emplace(key, Device{type, address, parent}).second;
  }

  void add_end_device(const CSMIAddress& address, const CSMIAddress& parent) {
    constexpr std::uint8_t disk = 0x00, tape = 0x01, enclosure_services = 0x0D;
    constexpr std::uint8_t inquire[] = {0x12, 0, 0, 0, sizeof(PeripheralInquiry), 0};
    std::array<std::uint8_t, sizeof(PeripheralInquiry)> data{};
    std::array<std::uint8_t, 40> sense{};
    bool came = false;
    Command::SCSIRequest request;
    request.sense = sense;
    request.transferType = Command::EnTransferType::In;
    request.cdb = inquire;
    request.data = data;
    const Ending ending = Core::SysMod::Patience().ask([&] {
      request.clear();
      came = CSMICommandHandler::SendCSMISSPPassthruCommand(node_, address, request) == 0 && request.good() &&
             request.rest < data.size();
      return ending_of(came, request);
    });
    if (ending != Ending::answered) search_gaps::add(in_words(address), unseen::only_itself);
    if (!came) {
      DebugLogger::Log(DebugLogger::roads, "Left out the device at %s: it doesn't answer", text_of(address).c_str());
      return;
    }
    const auto inquiry = record_at<PeripheralInquiry>(data);
    const std::string product(field_text(inquiry.product));
    switch (inquiry.type) {
      case disk:
        DebugLogger::Log(level, "Direct Access Device. Product ID: %s", product.c_str());
        add("PHYSICAL_DRIVE", address, parent);
        break;
      case tape: DebugLogger::Log(level, "Sequential Access Device. Product ID: %s", product.c_str()); break;
      case enclosure_services:
        DebugLogger::Log(level, "SES Device. Product ID: %s", product.c_str());
        add("SEP", address, parent);
        break;
      default: break;
    }
  }

  void add_expander(const CSMIAddress& address, std::uint8_t port, const CSMIAddress& parent) {
    constexpr unsigned most = 128;  // so many cost minutes: an adapter that tells of more talks nonsense
    if (expanders_ == most || !add("EXPANDER", address, parent)) return;
    ++expanders_;
    constexpr std::chrono::seconds for_all_answers(5);  // one that is well answers at once
    Core::SysMod::Patience patience(for_all_answers);
    std::array<std::uint8_t, sizeof(PhyDescription)> answer{};
    if (!ask(address, port, report_general, {}, answer, patience)) return;
    const std::uint8_t phys = answer[phy_count];
    DebugLogger::Log(level, "Expander reports %d phys", phys);
    for (unsigned phy = 0; phy < phys; ++phy) {
      Common::Synchronization::Sleep(50);
      std::array<std::uint8_t, 8> question{};
      question[5] = static_cast<std::uint8_t>(phy);
      answer = {};
      if (ask(address, port, discover, question, answer, patience))
        look_behind(address, port, record_at<PhyDescription>(answer));
      else if (patience.isOver())
        return DebugLogger::Log(DebugLogger::roads, "Left out what is behind phy %u and on of the silent expander %s",
                                phy, text_of(address).c_str());
    }
  }

  void look_behind(const CSMIAddress& expander, std::uint8_t port, const PhyDescription& phy) {
    const unsigned type = phy.attachedType >> 4 & 7;
    const CSMIAddress attached{expander.phy, phy.attachedSasAddress};
    if (attached.sasAddress == expander.sasAddress) return;
    if (type > 1)
      add_expander(attached, port, expander);
    else if (type == 1 && (phy.flags & 0x80 || phy.attachedProtocols & (ssp | sata)))
      add_end_device(attached, expander);
  }

  bool ask(const CSMIAddress& expander, std::uint8_t port, std::uint8_t function, std::span<std::uint8_t> question,
           std::span<std::uint8_t> answer, Core::SysMod::Patience& patience) {
    constexpr std::uint8_t function_failed = 0x02, busy = 0x05;
    int error = 0;
    const Ending ending = patience.ask([&] {
      Command::SMPRequest request;
      request.phy = expander.phy;
      request.port = port;
      request.sasAddress = expander.sasAddress;
      request.frameType = 0x40;
      request.function = function;
      request.request = question;
      request.response = answer;
      error = CSMICommandHandler::SendCSMISMPPassthruCommand(node_, request);
      if (error != 0) return ending_of(error);
      const std::uint8_t result = request.returned[0];
      if (result == busy) return Ending::not_ready;
      // Of a phy that nothing hangs on some say that the function failed.
      if (function == discover) return result == function_failed ? Ending::doubtful : Ending::answered;
      if (result == function_failed) return Ending::failed;
      return answer[phy_count] == 0 ? Ending::doubtful : Ending::answered;
    });
    if (ending != Ending::answered)
      search_gaps::add(in_words(expander), unseen::sas_and_sata_drives | unseen::processors);
    return error == 0 && ending == Ending::answered;
  }

  static constexpr std::uint8_t report_general = 0x00, discover = 0x10;
  static constexpr std::size_t phy_count = 5;  ///< where the answer to the first one has it

  std::string in_words(const CSMIAddress& address) const {
    return Core::SysMod::device_in_words(text_of(address)) + " behind " + adapter_;
  }

  Core::SysMod::OpenDeviceNode& node_;
  const std::string adapter_;
  std::map<std::uint64_t, Device> devices_;
  unsigned expanders_ = 0;
};

}  // namespace

std::vector<std::string> DiscoverCSMIPhysicalDevices(const std::string& adapter) {
  const std::string name = Core::SysMod::place_in_words(adapter);
  const host::Asking asked(name);
  const PropertyTable above = Core::SysMod::toPropertyTable(adapter);
  auto node = Core::SysMod::OpenDeviceNode::at(above[DeviceField::node]);
  Search search(node, name);
  Csmi_Record<Csmi_PhyInfo> info{};
  int error = 0;
  const Ending ending = Core::SysMod::Patience().ask([&] {
    info = {};
    error = CSMICommandHandler::SendCSMICommand(node, CsmiIoctl::phy_info, driver_record(info).bytes);
    return ending_of(error, info.header);
  });
  if (ending != Ending::answered) search_gaps::add(name, unseen::sas_and_sata_drives | unseen::processors);
  if (error == 0 && info.header.returnCode == 0) {
    DebugLogger::Log(level, "CSMI GetPhysInfo returns %d phys", info.body.count);
    for (const Csmi_Phy& phy : std::span(info.body.phys).first(std::min<std::size_t>(info.body.count, 32)))
      search.look_at(phy);
  } else {
    DebugLogger::Log(level,
                     "CSMI GetPhyInfo failed in DiscoverCSMIPhysicalDevices. ReturnCode: 0x%08X, llError: 0x%08X",
                     info.header.returnCode.value(), static_cast<unsigned>(error));
  }

  std::vector<std::string> handles;
  for (const auto& [key, device] : search.devices()) {
    PropertyTable fields;
    for (const DeviceField same : {DeviceField::unique_key, DeviceField::node}) fields[same] = above[same];
    fields[DeviceField::protocol] = std::to_string(static_cast<unsigned>(Core::SysMod::Protocol::CSMI));
    fields[DeviceField::address] = text_of(device.address);
    fields[DeviceField::device_type] = device.type;
    fields[DeviceField::parent_address] = text_of(device.parent);
    handles.push_back(toDeviceInfo(fields));
  }
  DebugLogger::Log(level, "DiscoverCSMIPhysicalDevices discovered %d devices", static_cast<int>(handles.size()));
  return handles;
}

}  // namespace Interface::SysMod::Discovery
