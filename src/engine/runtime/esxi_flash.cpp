// The library's one entry. For now a run lists the controllers of the host and changes nothing.
#include <cstdio>
#include <exception>
#include <string>
#include <vector>

#include "base/native_raid_driver.hpp"
#include "base/payloads.hpp"
#include "base/reply.hpp"
#include "base/text.hpp"

namespace {

using Core::SysMod::NativeCommandHandler;
using Interface::SysMod::Command::BMICRequest;
using Interface::SysMod::Command::EnTransferType;
using Interface::SysMod::Command::SCSIRequest;
using Identity = Reply<payload::IDENTIFY_CONTROLLER>;

constexpr int success = 0;
constexpr int failure = 6;

std::string text(std::string_view field) { return std::string(trimmed(field)); }

bool identify(std::uint8_t controller, Identity& identity) {
  std::vector<std::uint8_t> data(sizeof(payload::IDENTIFY_CONTROLLER));
  BMICRequest command;
  command.transferType = EnTransferType::In;
  command.opcode = 0x11;
  command.data = data;
  const auto block = command.cdb();
  SCSIRequest request;
  request.transferType = command.transferType;
  request.timeout = 30;
  request.cdb = block;
  request.data = data;
  if (!NativeCommandHandler::SendPassthruCommand(controller, {}, "nqnka", request) || !request.good()) return false;
  identity = Identity(std::move(data));
  return true;
}

std::string firmware(const Identity& identity) {
  const bool version_in_tag = identity->dwExtraControllerFlags & (1u << 29);
  return text(version_in_tag ? field_text(identity->sFWTag) : field_text(identity->sRAMFirmwareRev));
}

int list_controllers() {
  Native_DriverInfo driver{};
  if (Interface::SysMod::Discovery::EnumerateStorageAdaptersViaNativeDriver(qnkaMgmtApiSig, driver) == 0) {
    std::puts(
        "No controller was found. The native KestroArray driver is not loaded, has no controller, or does not know the "
        "vendor's name that this engine was built with.");
    return failure;
  }
  int status = success;
  for (std::size_t i = 0; i < std::size(driver.adapters); ++i) {
    if (!driver.adapters[i].used()) continue;
    Identity identity;
    const bool answered = identify(static_cast<std::uint8_t>(i), identity);
    const std::string model = text(field_text(identity->sProductID)), version = firmware(identity);
    if (answered && !model.empty() && !version.empty()) {
      std::printf("nqnka%zu: %s, firmware %s\n", i, model.c_str(), version.c_str());
    } else {
      std::printf("nqnka%zu: the controller does not tell what it is.\n", i);
      status = failure;
    }
  }
  return status;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) int esxi_flash(int, char**) try {
  return list_controllers();
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return failure;
}
