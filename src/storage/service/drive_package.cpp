#include "storage/service/drive_package.hpp"

#include <algorithm>
#include <cstdlib>

#include "base/byte_table.hpp"
#include "base/text.hpp"
#include "storage/command/firmware_commands.hpp"
#include "storage/core/module.hpp"

namespace Operations {

namespace {

constexpr std::size_t instruction_size = sizeof(DDFF::Instruction::Bytes);

/// Versions are compared as numbers where both begin with one.
std::uint32_t flash_options(const std::string& running, const std::string& next) {
  const auto number = [](const std::string& text) { return static_cast<float>(std::strtod(text.c_str(), nullptr)); };
  const float before = number(running), after = number(next);
  if (running == next) return DDFF::REQUEST::DDFF_FLAG_REFLASH;
  const bool is_older = before > 0 && after > 0 ? before > after : running > next;
  return is_older ? DDFF::REQUEST::DDFF_FLAG_DOWNGRADE : 0;
}

payload::DDFF_SCSI_INST write_buffer(std::uint8_t mode, const ImagePiece& piece) {
  return DDFF::with_data(DDFF::scsi_instruction(write_buffer_block(mode, 0, piece)), piece.offset, piece.data.size());
}

}  // namespace

DriveProgram download_program(host::ConstBytes image, std::uint8_t mode, std::uint32_t piece_size, bool immediate) {
  const std::size_t length = mode == 5 || mode == 10 ? image.size() : piece_size;
  if (!image.data() || image.empty() || length == 0) return {};
  const std::size_t count = (image.size() + length - 1) / length;
  if (image.size() + count * instruction_size > DDFF::most_bytes) return {};

  DriveProgram program = {DDFF::attempt(DDFF::scsi_instruction(std::array<std::uint8_t, 6>{0x03}))};
  for (std::size_t offset = 0; offset < image.size(); offset += length)
    program.push_back(write_buffer(mode, {offset, image.subspan(offset, std::min(length, image.size() - offset))}));
  if (mode == 13 || mode == 14) {
    payload::DDFF_SCSI_INST activation = write_buffer(FirmwareMode::activate, {});
    if (immediate) activation.dwSCSIParameterFlags = activation.dwSCSIParameterFlags | DDFF::INSTRUCTION::DDFF_PAUSE_IO;
    program.push_back(activation);
  }
  return program;
}

std::vector<std::uint8_t> make_package(DDFF::Texts texts, std::string_view engine, const DriveProgram& program,
                                       host::ConstBytes image, bool immediate) {
  if (DDFF::fixed_size + program.size() * instruction_size + image.size() > DDFF::most_bytes) return {};
  const std::string library = "VANTLEAPI " + std::string(Interface::VantleMod::Version);
  if (texts.component.empty()) texts.component = library;
  if (texts.version.empty()) texts.version = texts.firmware;

  payload::DDFF_STATUS status = DDFF::new_status();
  fill_field(status.sOldRomVersion, texts.firmware);
  payload::DDFF_REQUEST request = DDFF::request(texts);
  request.dwFlags = flash_options(std::string(texts.firmware), std::string(texts.version)) |
                    (immediate ? DDFF::REQUEST::DDFF_FLAG_IMMED : 0);
  fill_field(request.sMinimumEngineVersion, engine);
  return DDFF::package(status, request, program, image);
}

std::string package_text(host::ConstBytes bytes) {
  const std::size_t status = DDFF::is_whole_package(bytes) ? sizeof(payload::DDFF_HEADER) : 0,
                    request = status + sizeof(payload::DDFF_STATUS), program = request + sizeof(payload::DDFF_REQUEST);
  const auto number = [](std::uint32_t value) { return std::to_string(static_cast<std::int32_t>(value)) + "\n"; };
  const auto told = record_at<payload::DDFF_REQUEST>(bytes, request);
  std::string text = "Zephal Header Request Offset: " +
                     (status ? number(record_at<payload::DDFF_HEADER>(bytes).dwRequestOffset) : "N/A\n") +
                     "Zephal Request Instruction Offset: " + number(told.dwInstructionOff) +
                     "Zephal Request Instruction Count: " + number(told.dwInstructionCount) +
                     "Zephal Request Instruction Size: " + number(told.dwInstructionSize) +
                     "Zephal Total Size: " + std::to_string(bytes.size());

  constexpr const char* truncated = "<TRUNCATED>";
  for (const auto& [title, start, end] :
       {std::tuple("Header", std::size_t{0}, status), {"Status", status, request}, {"Request", request, program}}) {
    const std::size_t from = std::min(start, bytes.size()), to = std::min(end, bytes.size());
    text +=
        std::string("\nZephal ") + title + ":\n" + (end == 0 ? "N/A\n" : byte_table(bytes.subspan(from, to - from)));
    if (to < end) return text + truncated;
  }
  if (bytes.size() == program) return text;

  text += "\nZephal Instructions:\n";
  for (std::uint32_t i = 0; i < told.dwInstructionCount; ++i) {
    const host::ConstBytes instruction = DDFF::instruction_in(bytes, i);
    if (instruction.empty()) return text + truncated;
    if (instruction[0] != 'C' && instruction[0] != 'S') continue;
    text += std::string(instruction[0] == 'C' ? "CTRL" : "SCSI") + " Instruction (" + std::to_string(i + 1) + "/" +
            std::to_string(told.dwInstructionCount) + "):\n" + byte_table(instruction);
  }
  return text;
}

}  // namespace Operations
