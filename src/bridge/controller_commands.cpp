// The requests that are commands to a RAID controller, and those by which it installs firmware on its drives.
#include <algorithm>

#include "base/ddff.hpp"
#include "base/text.hpp"
#include "bridge/storage_api_vantle.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/thread.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/common/fresh_answers.hpp"
#include "storage/schema/array_controller.hpp"

namespace hal {

namespace {

template <class Payload>
DeviceCommands::Bytes payload_of(const Reply<Payload>& reply) {
  const auto bytes = reply.bytes();
  return {bytes.begin(), bytes.begin() + std::min(bytes.size(), sizeof(Payload))};
}

/// What the controller told when the device was last read.
template <class Trait>
std::optional<DeviceCommands::Bytes> last_answer(const Core::Device& device,
                                                 const typename Trait::Address& address = {}) {
  const auto* const controller = dynamic_cast<const Schema::ArrayController*>(&device);
  const auto reply = controller ? controller->questions.last<Trait>(address) : Reply<typename Trait::Payload>();
  return reply ? std::optional(payload_of(reply)) : std::nullopt;
}

}  // namespace

bool StorageApiVantle::send(Core::Device& controller, BmicCommand& command, const std::string& description) const {
  log("\n%u: Sending %s command to device %s\n", CommonThread::getCurrentThreadID(), description.c_str(),
      id_of(controller).c_str());
  const bool reads = command.Request().transferType == EnTransferType::In;
  const auto result =
      perform(controller, controller, reads ? names::OPERATION_READ_BMIC_COMMAND : names::OPERATION_WRITE_BMIC_COMMAND,
              {{names::ATTR_NAME_BMIC_COMMAND, &command}});
  return result && judge(*result, command, description);
}

std::optional<StorageApiVantle::Drive> StorageApiVantle::drive(const std::string& id) const {
  const Device device = findDevice(id), controller = findControllerParent(device);
  if (!controller) return std::nullopt;
  const std::string number = attribute(*device, names::ATTR_NAME_DEVICE_NUMBER);
  const auto value = number_in<std::uint16_t>(number);
  if (!value) return std::nullopt;
  return Drive{controller, *value, "(disk " + number};
}

bool StorageApiVantle::BMIC_Answers(const std::string& id) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  if (!controller) return false;
  const Common::FreshAnswers now;
  SenseControllerCommand<IdentifyControllerTrait> question;
  question.SetNumMaxRetries(0);
  return send(*controller, question, "Identify Controller") || question.isAnswered() ||
         question.bSenseKey() == SenseData::unit_attention;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::BMIC_IdentifyController(const std::string& id) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  return controller ? last_answer<IdentifyControllerTrait>(*controller) : std::nullopt;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::BMIC_IdentifyPhysicalDrive(const std::string& id) {
  const Lock lock(*this);
  const auto target = drive(id);
  return target ? last_answer<IdentifyPhysicalDriveTrait>(*target->controller, target->number) : std::nullopt;
}

bool StorageApiVantle::BMIC_WriteDeferredUpdate(const std::string& id, ConstBytes package) {
  constexpr std::size_t chunk_size = DDFF::piece_size, block = 512;
  const Lock lock(*this);
  const auto target = drive(id);
  if (!target) return false;
  const std::size_t count = (package.size() + chunk_size - 1) / chunk_size;
  if (count == 0 || count > DDFF::most_pieces) {
    log("A package of %zu bytes can't be sent to disk %u: a controller takes 1 to %zu\n", package.size(),
        target->number, DDFF::most_bytes);
    return false;
  }
  for (std::size_t number = 1; number <= count; ++number) {
    const std::size_t offset = (number - 1) * chunk_size;
    ConstBytes chunk = package.subspan(offset, std::min(chunk_size, package.size() - offset));
    const std::size_t padded = (chunk.size() + block - 1) / block * block;
    Bytes last;  // each chunk goes out with its full length
    if (chunk.size() < chunk_size) {
      last.assign(chunk.begin(), chunk.end());
      last.resize(chunk_size);
      chunk = last;
    }
    const auto place = static_cast<std::uint32_t>(count << 16 | number << 8);
    SetPhysicalDriveCommand<WriteDeferredUpdateTrait> command(chunk, {target->number, place});
    if (!send(*target->controller, command,
              "Write Deferred Update " + target->name + ", chunk " + std::to_string(number) + " of " +
                  std::to_string(count) + ", size 0x" +
                  Extensions::Number::toHex(static_cast<long long>(padded), true) + ")"))
      return false;
  }
  return true;
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::BMIC_ReadDeferredUpdate(const std::string& id) {
  const Lock lock(*this);
  const auto target = drive(id);
  if (!target) return std::nullopt;
  SenseControllerCommand<ReadDeferredUpdateTrait> command(target->number);
  command.Request().driveNumber = 0x100;
  command.Request().blockCount = 1;
  if (!send(*target->controller, command, "Read Deferred Update " + target->name + ")")) return std::nullopt;
  Bytes reply = payload_of(command.result());
  log("returning %zu bytes\n", reply.size());
  return reply;
}

bool StorageApiVantle::BMIC_SetDeferredUpdateStatus(const std::string& id, std::uint32_t status) {
  const Lock lock(*this);
  const auto target = drive(id);
  if (!target) return false;
  SetPhysicalDriveCommand<SetDeferredUpdateStatusTrait> command(le32(status), target->number);
  return send(
      *target->controller, command,
      "Set Deferred Update Status " + target->name + ", status 0x" + Extensions::Number::toHex(status, true) + ")");
}

std::optional<DeviceCommands::Bytes> StorageApiVantle::BMIC_SenseDeferredUpdateStatus(const std::string& id) {
  const Lock lock(*this);
  const auto target = drive(id);
  if (!target) return std::nullopt;
  SensePhysicalDriveCommand<SenseDeferredUpdateStatusTrait> command(target->number);
  if (!send(*target->controller, command, "Sense Deferred Update Status " + target->name + ")"))
    return command.isAnswered() ? std::optional(Bytes()) : std::nullopt;
  Bytes reply = payload_of(command.result());
  log_table(reply);
  return reply;
}

bool StorageApiVantle::BMIC_PauseBackgroundActivity(const std::string& id) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  NoTransferControllerCommand<PauseBackgroundActivityTrait> command;
  return controller && send(*controller, command, "Pause Background Activity");
}

bool StorageApiVantle::BMIC_ResumeBackgroundActivity(const std::string& id) {
  const Lock lock(*this);
  const Device controller = findDevice(id);
  NoTransferControllerCommand<ResumeBackgroundActivityTrait> command;
  return controller && send(*controller, command, "Resume Background Activity");
}

}  // namespace hal
