#include "storage/command/firmware_commands.hpp"

#include <algorithm>
#include <optional>

#include "base/text.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/common/synchronization.hpp"

namespace {

using Common::DebugLogger;
using Common::Synchronization::Sleep;
using host::ConstBytes;

/// What the fields of a command can say about a piece, in bytes.
struct Fields {
  std::size_t unit;
  std::size_t longest;
  std::size_t last_offset;
};
constexpr Fields write_buffer{1, 0xFFFFFF, 0xFFFFFF};
constexpr Fields download_microcode{512, 0xFFFF * 512, 0xFFFF * 512};
constexpr Fields nvme_download{4, 0xFFFFFFFC, std::size_t{0xFFFFFFFF} * 4};

bool all_fit(const ImagePieces& pieces, const Fields& fields) {
  const auto fits = [&](const ImagePiece& piece) {
    return piece.data.size() % fields.unit == 0 && piece.offset % fields.unit == 0 &&
           piece.data.size() <= fields.longest && piece.offset <= fields.last_offset;
  };
  return !pieces.empty() && std::ranges::all_of(pieces, fits);
}

/// Hands the pieces out until one isn't taken.
template <class Send>
bool send_all(const ImagePieces& pieces, const Fields& fields, Send send) {
  if (!all_fit(pieces, fields)) {
    DebugLogger::LogCommand("Firmware not sent: the command can't carry this image in such pieces");
    return false;
  }
  return std::ranges::all_of(pieces, send);
}

ImagePieces cut(ConstBytes image, std::size_t size) {
  ImagePieces pieces;
  if (size != 0)
    for (std::size_t offset = 0; offset < image.size(); offset += size)
      pieces.push_back({offset, image.subspan(offset, std::min(size, image.size() - offset))});
  return pieces;
}

/// The pieces for a mode, as the two lists say it is sent. None when it is in neither.
ImagePieces pieces_for(unsigned mode, std::initializer_list<unsigned> at_once,
                       std::initializer_list<unsigned> in_pieces, ConstBytes image, std::size_t size) {
  const auto among = [&](std::initializer_list<unsigned> modes) {
    return std::ranges::find(modes, mode) != modes.end();
  };
  if (mode == FirmwareMode::activate) return ImagePieces(1);  // without data
  if (among(at_once)) return cut(image, image.size());
  return among(in_pieces) ? cut(image, size) : ImagePieces{};
}

// --- S-records: "S", a digit, the number of bytes that follow as two hexadecimal digits, those bytes the same way.

bool ends_line(std::uint8_t character) { return character == '\r' || character == '\n'; }

/// How many of the first two characters end a line.
std::size_t line_end(ConstBytes text) {
  if (text.empty() || !ends_line(text[0])) return 0;
  return text.size() > 1 && ends_line(text[1]) ? 2 : 1;
}

/// The length of the record that the text begins with.
std::optional<std::size_t> record_length(ConstBytes text) {
  if (text.size() < 4 || text[0] != 'S') return std::nullopt;
  const auto count = number_in<std::size_t>({reinterpret_cast<const char*>(&text[2]), 2}, 16);
  if (!count || text.size() < 4 + 2 * *count) return std::nullopt;
  return 4 + 2 * *count;
}

/// Blocks of whole records. None when the text holds anything else, but for what files are padded with at their end.
ImagePieces record_blocks(ConstBytes text) {
  constexpr std::size_t full = 11264;
  constexpr std::string_view padding(" \t\r\n\v\f\0\x1A", 8);
  const auto is_padding = [&](std::uint8_t character) {
    return padding.find(static_cast<char>(character)) != padding.npos;
  };
  const std::size_t end = text.size() - (std::find_if_not(text.rbegin(), text.rend(), is_padding) - text.rbegin());

  ImagePieces blocks;
  std::size_t start = line_end(text);
  for (std::size_t position = start; position < end;) {
    const auto length = record_length(text.subspan(position));
    if (!length) return {};
    position += *length;
    position += line_end(text.subspan(position));
    if (position - start >= full || position >= end) {
      blocks.push_back({start, text.subspan(start, position - start)});
      start = position;
    }
  }
  return blocks;
}

}  // namespace

std::vector<std::uint8_t> write_buffer_block(std::uint8_t mode, std::uint8_t buffer_id, const ImagePiece& piece) {
  struct Block {
    std::uint8_t operation = 0x3B;
    std::uint8_t mode;
    std::uint8_t buffer_id;
    be24 offset;
    be24 length;
    std::uint8_t control = 0;
  };
  return bytes_of(Block{.mode = mode,
                        .buffer_id = buffer_id,
                        .offset = static_cast<std::uint32_t>(piece.offset),
                        .length = static_cast<std::uint32_t>(piece.data.size())});
}

FlashPhysicalDriveFirmware::FlashPhysicalDriveFirmware(std::uint8_t mode, ConstBytes image, std::size_t pieceSize,
                                                       std::uint8_t bufferId)
    : mode_(mode), bufferId_(bufferId), pieces_(pieces_for(mode, {4, 5}, {1, 6, 7, 14}, image, pieceSize)) {}

bool FlashPhysicalDriveFirmware::fits() const { return all_fit(pieces_, write_buffer); }

bool FlashPhysicalDriveFirmware::sendCommand(SCSIDevice& device) {
  return send_all(pieces_, write_buffer, [&](const ImagePiece& piece) {
    return send(device, write_buffer_block(mode_, bufferId_, piece), piece.data);
  });
}

FlashSESFirmware::FlashSESFirmware(std::uint16_t type, ConstBytes image, std::size_t pieceSize, std::uint8_t bufferId)
    : type_(type), bufferId_(type == FirmwareMode::activate ? std::uint8_t{0} : bufferId) {
  const bool as_records = type == (records | 7) || type == (records | 14);
  pieces_ = as_records ? record_blocks(image) : pieces_for(type, {5}, {1, 7, 14}, image, pieceSize);
}

bool FlashSESFirmware::fits() const { return all_fit(pieces_, write_buffer); }

bool FlashSESFirmware::sendCommand(SCSIDevice& device) {
  static Common::Synchronization::ProcessMutex turn;
  const bool takes_turns = type_ == 1 || type_ == 7 || type_ == 14;
  return send_all(pieces_, write_buffer, [&](const ImagePiece& piece) {
    if (!takes_turns) return trySendCommand(device, piece);
    {
      const std::scoped_lock lock(turn);
      if (!trySendCommand(device, piece)) return false;
    }
    Sleep(50);
    return true;
  });
}

bool FlashSESFirmware::trySendCommand(SCSIDevice& device, const ImagePiece& piece) {
  constexpr std::uint8_t task_set_full = 0x28;
  constexpr int most_repeats = 10, most_full = 12000;  // the latter takes ten minutes
  // One that has the whole image and isn't ready may be restarting with it, unless it only keeps it.
  const bool may_restart = piece.offset == pieces_.back().offset && (type_ & 0xFF) != FirmwareMode::defer;
  const auto block = write_buffer_block(static_cast<std::uint8_t>(type_), bufferId_, piece);
  for (int attentions = 0, waits = 0, full = 0; std::max(attentions, waits) <= most_repeats && full <= most_full;) {
    if (conclude(send(device, block, piece.data), Request())) return true;
    if (bSenseKey() == SenseData::unit_attention) {
      DebugLogger::LogCommand("Unit Attention %d Retrying Command\n", ++attentions);
    } else if (bSenseKey() == SenseData::not_ready && !may_restart) {
      DebugLogger::LogCommand("Not Ready %d Retrying Command\n", ++waits);
      Sleep(1000);
    } else if (bScsiStatus() == task_set_full) {
      DebugLogger::LogCommand("Queue Full %d Retrying Command\n", ++full);
      Sleep(50);
    } else {
      break;
    }
  }
  additionalStatus_ = record_at<be32>(Request().sense.first(Request().senseLength), 3);
  return false;
}

FlashATAPhysicalDriveFirmware::FlashATAPhysicalDriveFirmware(std::uint8_t subcommand, ConstBytes image,
                                                             std::size_t pieceSize)
    : subcommand_(subcommand), pieces_(pieces_for(subcommand, {7}, {3, 14}, image, pieceSize)) {}

bool FlashATAPhysicalDriveFirmware::fits() const { return all_fit(pieces_, download_microcode); }

bool FlashATAPhysicalDriveFirmware::sendCommand(SCSIDevice& device) {
  const auto low = [](std::size_t blocks) { return static_cast<std::uint8_t>(blocks); };
  return send_all(pieces_, download_microcode, [&](const ImagePiece& piece) {
    const std::size_t count = piece.data.size() / 512, offset = piece.offset / 512;
    constexpr std::uint8_t data_out = 0x0A, count_blocks = 0x06;
    return send(device,
                {0x85, data_out, count_blocks, 0, subcommand_, 0, low(count), 0, low(count >> 8), 0, low(offset), 0,
                 low(offset >> 8), 0, 0x92, 0},
                piece.data);
  });
}

NVMEFirmwareDownload::NVMEFirmwareDownload(ConstBytes image, std::size_t pieceSize) : pieces_(cut(image, pieceSize)) {
  Request().transferType = EnTransferType::Out;
  Request().command.opcode = 0x11;
}

bool NVMEFirmwareDownload::fits() const { return all_fit(pieces_, nvme_download); }

bool NVMEFirmwareDownload::sendCommand(NVMEDevice& device) {
  return send_all(pieces_, nvme_download, [&](const ImagePiece& piece) {
    Request().data = host::outgoing(piece.data);
    Request().command.dataLength = static_cast<std::uint32_t>(piece.data.size());
    Request().command.dword10 = static_cast<std::uint32_t>(piece.data.size() / 4 - 1);
    Request().command.dword11 = static_cast<std::uint32_t>(piece.offset / 4);
    return NVMECommand::sendCommand(device);
  });
}

NVMEFirmwareCommit::NVMEFirmwareCommit(EnFirmwareCommitAction action, std::uint8_t slot, std::uint32_t timeoutSeconds) {
  Request().command.opcode = 0x10;
  Request().command.dword10 = (slot & 7u) | (action & 3u) << 3;
  SetTimeout(timeoutSeconds);
}
