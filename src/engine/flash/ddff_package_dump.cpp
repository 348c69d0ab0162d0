// A package of drive firmware as text, for the log.
#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <source_location>
#include <string_view>

#include "base/ddff.hpp"
#include "base/payload_fields.hpp"
#include "engine/flash/ddff_package.hpp"

namespace KestroComponent {
namespace {

using Bytes = std::span<const std::uint8_t>;

/// The last byte comes first, so that little-endian numbers read as usual.
std::string number_text(Bytes value) {
  std::string text;
  for (std::size_t i = value.size(); i-- > 0;) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02X", value[i]);
    text += digits;
  }
  return text;
}

std::string plain_text(Bytes value) { return {value.begin(), std::ranges::find(value, 0)}; }

class Table {
 public:
  /// The first record's place in a whole package.
  explicit Table(std::size_t at) : at_(at) {}

  void add_record(const std::string& payload, Bytes record, const std::string& count = "") {
    text_ += "\n GlO LO Sz  " + payload + count + "\n === == ==  " + std::string((payload + count).size(), '=') + "\n";
    std::size_t offset = 0;
    const auto add_field = [&](std::string_view name, std::size_t size, bool is_text) {
      const Bytes value = record.subspan(offset, size);
      char line[96];
      std::snprintf(line, sizeof line, " %03zX %02zX %02zX  %-21.*s  %-32s\n", at_, offset, size,
                    static_cast<int>(name.size()), name.data(),
                    (is_text ? plain_text(value) : number_text(value)).c_str());
      text_ += line;
      at_ += size;
      offset += size;
    };
    for (const payload::Field& field : payload::fields_of(payload)) {
      if (field.name == "bCDB") {
        const std::size_t used = std::min<std::size_t>(record[offset - 1], field.size);  // bCDBLength
        add_field("bCDB", used, false);
        add_field("bCDB+", field.size - used, false);
      } else {
        add_field(field.name, field.size, field.text);
      }
    }
  }

  std::string text() const { return text_; }
  /// With the reason why there is no more.
  std::string ending(const std::string& reason, std::source_location where = std::source_location::current()) const {
    char place[16];
    std::snprintf(place, sizeof place, "\n%04u:", static_cast<unsigned>(where.line()));
    return text_ + place + where.file_name() + ":dump " + reason + "\n";
  }

 private:
  std::size_t at_;
  std::string text_;
};

/// One of the records that every package has, with the place where it says itself how long it is.
struct Record {
  const char* payload;
  std::size_t size, told;
};
constexpr Record records[] = {
    {"DDFF_HEADER", sizeof(payload::DDFF_HEADER), offsetof(payload::DDFF_HEADER, dwHeaderSize)},
    {"DDFF_STATUS", sizeof(payload::DDFF_STATUS), offsetof(payload::DDFF_STATUS, dwFixedSize)},
    {"DDFF_REQUEST", sizeof(payload::DDFF_REQUEST), offsetof(payload::DDFF_REQUEST, dwFixedSize)}};

}  // namespace

std::string DDFFPackage::dump(Bytes bytes) {
  const bool is_whole = DDFF::is_whole_package(bytes);
  Table table(is_whole ? 0 : sizeof(payload::DDFF_HEADER));
  if (bytes.empty()) return table.ending("No resident buffer to dump");
  if (!is_whole) bytes = bytes.first(std::min(bytes.size(), sizeof(payload::SENSE_DEFERRED_UPDATE_STATUS)));

  Bytes record, rest = bytes;
  for (const auto& [payload, size, told] : std::span(records).subspan(is_whole ? 0 : 1)) {
    if (std::max<std::size_t>(size, record_at<le32>(rest, told)) > rest.size())
      return table.ending(std::string("Truncated ") + payload);
    record = rest.first(size);
    rest = rest.subspan(size);
    table.add_record(payload, record);
  }
  if (rest.empty()) return table.text();

  const std::uint32_t count = record_at<payload::DDFF_REQUEST>(record).dwInstructionCount;
  for (std::uint32_t i = 0; i < count; ++i) {
    const Bytes instruction = DDFF::instruction_in(bytes, i);
    if (instruction.empty()) return table.ending("Missing or truncated DDFF instruction");
    const std::uint8_t tag = instruction[0];
    if (tag != 'S' && tag != 'C') return table.ending("Unrecognized instruction opcode " + number_text({&tag, 1}));
    table.add_record(tag == 'S' ? "DDFF_SCSI_INST" : "DDFF_CTRL_INST", instruction,
                     " (" + std::to_string(i + 1) + " of " + std::to_string(count) + ")");
  }
  return table.text();
}

}  // namespace KestroComponent
