#include <algorithm>
#include <cstdio>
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
  explicit Table(Bytes package) : package_(package) {}

  void add_record(const std::string& payload, const std::string& count = "") {
    text_ += "\n GlO LO Sz  " + payload + count + "\n === == ==  " + std::string((payload + count).size(), '=') + "\n";
    record_ = at_;
    for (const payload::Field& field : payload::fields_of(payload)) {
      if (field.name == "bCDB") {
        add_command_block(field.size);
      } else {
        add_field(field.name, field.size, field.text);
      }
    }
  }

  bool at_command_for_drive() const { return package_[at_] == 'S'; }
  const std::string& text() const { return text_; }

 private:
  void add_field(std::string_view name, std::size_t size, bool text) {
    const Bytes value = package_.subspan(at_, size);
    char line[96];
    std::snprintf(line, sizeof line, " %03zX %02zX %02zX  %-21.*s  %-32s\n", at_, at_ - record_, size,
                  static_cast<int>(name.size()), name.data(), (text ? plain_text(value) : number_text(value)).c_str());
    text_ += line;
    at_ += size;
  }

  /// Its length stands right before it.
  void add_command_block(std::size_t size) {
    const std::size_t used = std::min<std::size_t>(package_[at_ - 1], size);
    add_field("bCDB", used, false);
    add_field("bCDB+", size - used, false);
  }

  Bytes package_;
  std::size_t at_ = 0;
  std::size_t record_ = 0;
  std::string text_;
};

}  // namespace

std::string DDFFPackage::dump() const {
  Table table(package_);
  table.add_record("DDFF_HEADER");
  table.add_record("DDFF_STATUS");
  table.add_record("DDFF_REQUEST");
  const std::uint32_t count = record_at<payload::ZEPHAL_DDFF_FIXED>(package_).DDFFRequest.dwInstructionCount;
  for (std::uint32_t i = 1; i <= count; ++i)
    table.add_record(table.at_command_for_drive() ? "DDFF_SCSI_INST" : "DDFF_CTRL_INST",
                     " (" + std::to_string(i) + " of " + std::to_string(count) + ")");
  return table.text();
}

}  // namespace KestroComponent
