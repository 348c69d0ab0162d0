/*
 * Serves NVMe drives through two kinds of management interface. The driver's own interface lists
 * the adapters, one for each attached drive, and an adapter's interface, found by the signature in
 * that list, passes admin commands to its drive through the shared traffic. A caller therefore
 * asks the driver first and then calls the adapter. Return values tell whether a callback was
 * accepted, while the fate of a command is in the block written back.
 */
#include "simulator/nvme_driver.hpp"

#include <stdexcept>

#include "base/text.hpp"

namespace simulator {
namespace {

constexpr int unknown_callback = 1;
constexpr std::uint32_t wrong_block = 1;
constexpr std::uint32_t not_sent = 2;
constexpr std::uint32_t given_up = 3;

bool same_maker(const host::ManagementSignature& signature) {
  return signature.vendor == "VMware" && signature.version == 0x01000000;
}

}  // namespace

Driver& NvmeDriver::attach(Device& drive) {
  if (adapters_.size() == std::size(Nvme_AdapterList{}.entries))
    throw std::invalid_argument("the NVMe driver serves 64 drives at most");
  // Adapters are numbered from 1. The reference stays valid when more are attached, because a
  // deque does not move its elements when it grows at the end; a vector would.
  return adapters_.emplace_back(traffic_, drive, adapters_.size() + 1);
}

bool NvmeDriver::answers(const host::ManagementSignature& signature) const {
  return !adapters_.empty() && signature.name == "nvmeMgmt" && same_maker(signature);
}

int NvmeDriver::call(std::uint64_t callback, const std::vector<host::Record>& parameters) {
  if (callback == 17) return 0;  // it keeps no log
  if (callback != 16) return unknown_callback;
  write(parameters[0], le32{static_cast<std::uint32_t>(adapters_.size())});
  // Entries beyond the count stay zero.
  Nvme_AdapterList list{};
  for (std::size_t i = 0; i < adapters_.size(); ++i) list.entries[i] = adapters_[i].entry;
  write(parameters[1], list.entries);
  return 0;
}

NvmeDriver::Adapter::Adapter(Traffic& traffic, Device& drive, std::size_t number) : traffic_(traffic), drive_(drive) {
  const std::string name = "vmhba" + std::to_string(number);
  // Copying one byte less than the field keeps its last byte zero. The third adapter is "vmhba3"
  // and answers to "nvmeMgmt-vmhba3".
  name.copy(entry.name, sizeof entry.name - 1);
  ("nvmeMgmt-" + name).copy(entry.signature, sizeof entry.signature - 1);
}

bool NvmeDriver::Adapter::answers(const host::ManagementSignature& signature) const {
  // Comparing with the entry itself makes sure that the adapter answers to exactly the name the
  // list gives out.
  return signature.name == field_text(entry.signature) && same_maker(signature);
}

int NvmeDriver::Adapter::call(std::uint64_t callback, const std::vector<host::Record>& parameters) {
  constexpr std::uint32_t admin_command = 1;
  if (callback != 17 || record_at<le32>(parameters[0].bytes) != admin_command) return unknown_callback;
  auto block = record_at<Nvme_PassThrough>(parameters[1].bytes);
  const std::uint32_t status = pass_through(block, buffer_at(parameters[1], offsetof(Nvme_PassThrough, dataAddress)));
  if (status != 0) block.driverStatus = status;  // it writes none for what it did
  write(parameters[1], block);
  return 0;
}

std::uint32_t NvmeDriver::Adapter::pass_through(Nvme_PassThrough& block, host::Bytes data) {
  constexpr std::size_t submission_size = 64;
  // A block that fails here is not sent, so the drive does not see it and its completion field
  // stays as the caller left it.
  if (block.dataLength != data.size() || block.fromDevice > 1 || block.timeout == 0) return wrong_block;
  // The block begins with the 64-byte NVMe submission entry, and only that part goes to the drive.
  // Data moves one way: fromDevice decides whether the buffer is sent or its size is asked for.
  const Bytes command = bytes_of(block);
  const std::optional<Answer> answer =
      traffic_.pass(drive_, {.block = std::span(command).first(submission_size),
                             .sent = block.fromDevice ? host::Bytes{} : data,
                             .wanted = block.fromDevice ? data.size() : 0,
                             .timeout = static_cast<std::uint32_t>(block.timeout / 1'000'000)});
  // The test for a missing answer must come first, since the lines after it read the answer.
  if (!answer || answer->command_status == try_again || answer->command_status == finds_none) return not_sent;
  if (answer->command_status == out_of_time) return given_up;

  // The drive may return less or more than the buffer holds, so the shorter length counts.
  if (block.fromDevice) std::copy_n(answer->data.begin(), std::min(answer->data.size(), data.size()), data.begin());
  constexpr std::uint16_t internal_error = 0x006;
  const std::uint16_t status = answer->status == good ? answer->nvme_status : internal_error;
  // Bit 0 is the phase tag of an NVMe completion and the status lies above it: 0x106 becomes
  // 0x20D, and success becomes 1.
  block.completion = static_cast<std::uint16_t>(status << 1 | 1);
  return 0;
}

}  // namespace simulator
