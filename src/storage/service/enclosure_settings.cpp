#include "storage/service/enclosure_settings.hpp"

#include <algorithm>

#include "storage/common/synchronization.hpp"

namespace {

using Common::Synchronization::Sleep;

constexpr std::size_t most_bytes = 0xFFFFFF;  // that READ BUFFER can ask for

std::vector<std::uint8_t> read_buffer_block(std::uint8_t mode, std::uint8_t buffer_id, std::size_t length) {
  if (length > most_bytes) return {};  // without a block nothing is sent
  const auto wanted = bytes_of(be24(static_cast<std::uint32_t>(length)));
  return {0x3C, mode, buffer_id, 0, 0, 0, wanted[0], wanted[1], wanted[2], 0};
}

}  // namespace

bool EnclosureWrite::sendCommand(SCSIDevice& device) {
  Request().data = record_;
  if (!ScsiCommand::sendCommand(device)) return false;
  const auto [attempts, pause, margin] = wait_;
  Sleep(margin);
  for (unsigned attempt = 1; !TestUnitReady()(device) && attempt < attempts; ++attempt) Sleep(pause);
  Sleep(margin);
  return true;
}

ReadSEPSubComponentNVRAM::ReadSEPSubComponentNVRAM(std::uint8_t bufferId, host::Bytes data)
    : ScsiCommand(read_buffer_block(1, bufferId, data.size()), EnTransferType::In, data) {}

bool ReadAutoRevNumber::sendCommand(SCSIDevice& device) {
  number_ = 0;
  constexpr std::size_t step = 4, first = 3;  // of the eight bytes of an answer
  std::array<std::uint8_t, 256> memory;
  for (std::size_t offset = 0; offset < memory.size(); offset += step) {
    const std::array<std::uint8_t, 512> question{0x90, 0x02, 0xAC, static_cast<std::uint8_t>(offset)};
    std::array<std::uint8_t, 8> answer{};
    if (!send(device, {0x0A, 0xE0, 0, 0x90, 8, 0}, question) || !receive(device, {0x08, 0, 0, 0x90, 8, 0}, answer))
      return false;
    std::copy_n(&answer[first], step, &memory[offset]);
  }
  const auto mark = std::ranges::find(memory, 's');
  if (memory.end() - mark <= 3) return false;
  number_ = mark[3];
  return true;
}

bool ReadSOB::sendCommand(SCSIDevice& device) {
  constexpr std::uint32_t swapped = 0x5A5AA5A5;
  constexpr std::size_t first_part = 1024;
  constexpr int most_reads = 10;  // it may grow meanwhile
  reply_ = {};
  std::size_t length = first_part;
  for (int reads = 0; reads < most_reads && length >= sizeof(SOBHeader) && length <= most_bytes; ++reads) {
    std::vector<std::uint8_t> words(length);
    if (!receive(device, read_buffer_block(5, 0, length), words)) return false;
    if (record_at<SOBHeader>(words).byteOrder == swapped) {
      const bool whole = record_at<be32>(words) < 2;
      const std::size_t end = whole ? length : std::min(length, first_part);
      for (std::size_t at = 0; at + 4 <= end; at += 4) std::reverse(&words[at], &words[at] + 4);
    }
    const std::size_t told = record_at<SOBHeader>(words).length;
    if (told == length) {
      reply_ = Reply<SOBHeader>(std::move(words));
      return true;
    }
    length = told;
  }
  return false;
}
