// The machine of an engine that is tried on a real MegaRAID driver: the small Linux that `run` starts, with an emulated
// controller. What an ESXi host tells and these two don't is supplied here.
#include <cerrno>

#include "engine/megaraid/controller.hpp"
#include "host/esxi_host.hpp"

namespace {

template <MadeOfBytes T>
int put(const T& data, host::Bytes place) {
  std::copy_n(bytes_of(data).begin(), std::min(sizeof data, place.size()), place.begin());
  return 0;
}

class MegaraidNode : public host::DeviceNode {
 public:
  MegaraidNode(std::unique_ptr<host::DeviceNode> driver, std::unique_ptr<host::DeviceNode> for_inquiries)
      : driver_(std::move(driver)),
        controller_{.road = std::make_shared<megaraid::NodeRoad>(std::move(for_inquiries), MegaraidIoctl::command)} {}

 private:
  int do_control(unsigned long request, const host::Record& record) override {
    switch (static_cast<MegaraidIoctl>(request)) {
      case MegaraidIoctl::find_adapter: return record_at<Megaraid_Adapter>(record.bytes).number == 0 ? 0 : ENODEV;
      case MegaraidIoctl::driver_version: return put(Megaraid_DriverVersion{.version = "Linux"}, record.bytes);
      case MegaraidIoctl::command: break;
      default: return ENOTTY;
    }
    const int error = driver_->control(request, record);
    const Megaraid_Frame frame = record_at<Megaraid_Packet>(record.bytes).frame;
    if (frame.kind == Megaraid_Frame::scsi && record_at<Megaraid_ScsiPart>(frame.rest).cdb[0] == 0x3B)
      awaits_firmware_ = false;
    if (error == 0 && frame.status == megaraid::done && frame.kind == Megaraid_Frame::direct)
      complete(record_at<Megaraid_DirectPart>(frame.rest), record.attachments);
    return error;
  }

  void complete(const Megaraid_DirectPart& command, const std::vector<host::Attachment>& buffers) {
    switch (static_cast<MegaraidCommand>(command.opcode.value())) {
      case MegaraidCommand::prepare_drive_firmware: awaits_firmware_ = true; break;
      case MegaraidCommand::controller_info:
        buffers.back().buffer[offsetof(Megaraid_ControllerInfo, activities)] |= awaits_firmware_;
        break;
      case MegaraidCommand::drive_info:
        put(inquire(static_cast<std::uint16_t>(command.word)),
            buffers.back().buffer.subspan(offsetof(Megaraid_DriveInfo, inquiry)));
        break;
      default: break;
    }
  }

  /// The drive's own words, its serial number from the page that has it.
  Megaraid_DriveInfo::Inquiry inquire(std::uint16_t drive) const {
    const auto ask = [&](std::uint8_t has_page, std::uint8_t page, host::Bytes reply) {
      megaraid::ScsiCommand question{.drive = drive,
                                     .cdb = {0x12, has_page, page, 0, static_cast<std::uint8_t>(reply.size()), 0},
                                     .direction = megaraid::Direction::from_device,
                                     .data = reply};
      send(controller_, question);
    };
    std::array<std::uint8_t, 36> names{};
    std::array<std::uint8_t, 36> number{};
    ask(0, 0, names);
    ask(1, 0x80, number);
    auto inquiry = record_at<Megaraid_DriveInfo::Inquiry>(names);
    std::copy_n(&number[4], std::min<std::size_t>(number[3], sizeof inquiry.serialNumber), inquiry.serialNumber);
    return inquiry;
  }

  const std::unique_ptr<host::DeviceNode> driver_;
  const megaraid::Controller controller_;
  bool awaits_firmware_ = false;
};

class Machine : public host::EsxiHost {
 public:
  std::optional<std::string> system_version() override { return "8.0.2"; }

 private:
  host::Opened<host::DeviceNode> do_open_node(const std::string& path, host::Access access) override {
    auto opened = linux_.open_node(path, access);
    if (!opened.item || path != "/dev/megaraid_sas_ioctl") return opened;
    return {std::make_unique<MegaraidNode>(std::move(opened.item), linux_.open_node(path, access).item)};
  }

  host::EsxiHost linux_;
};

}  // namespace

host::Host& host::machine() {
  static Host& host = *new Machine;  // never destroyed: an abandoned thread may still wake up
  return host;
}
