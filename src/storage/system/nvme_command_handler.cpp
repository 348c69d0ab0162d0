#include "storage/system/nvme_command_handler.hpp"

#include "storage/system/nvme_management.hpp"

namespace Core::SysMod {

using Interface::SysMod::Command::EnTransferType;

bool NVMECommandHandler::SendNVMECommand(std::string_view adapter, Interface::SysMod::Command::NVMERequest& request) {
  request.lowLevelStatus = 0;
  request.commandStatus = 0;
  const auto session = Nvme_Open(adapterList, adapter);
  if (!session) return false;

  const auto& command = request.command;
  const bool carries_data =
      request.transferType == EnTransferType::Out || request.transferType == EnTransferType::InOut;
  Nvme_PassThrough block{.opcode = command.opcode,
                         .flags = command.flags,
                         .namespaceId = command.namespaceId,
                         .dword2 = command.dword2,
                         .dword3 = command.dword3,
                         .dword10 = command.dword10,
                         .dword11 = command.dword11,
                         .dword12 = command.dword12,
                         .dword13 = command.dword13,
                         .dword14 = command.dword14,
                         .dword15 = command.dword15,
                         .fromDevice = !carries_data,
                         .timeout = request.timeout ? request.timeout * std::uint64_t{1'000'000} : usual_nvme_timeout};
  const int status = Nvme_AdminPassthru(*session, block, carries_data ? request.data : host::Bytes{});
  if (block.driverStatus == 0) request.commandStatus = block.commandStatus();
  if (request.commandStatus == 0) request.lowLevelStatus = status;
  return status == 0;
}

}  // namespace Core::SysMod
