#include "storage/service/structure_proxy.hpp"

#include <algorithm>
#include <map>

#include "base/text.hpp"
#include "storage/common/conversion.hpp"

namespace {

/// "0x01 0xAB".
class HexTypeProxy : public TypeProxy {
 public:
  std::string Read(std::span<const std::uint8_t> member) const override {
    return member.empty() ? "" : "0x" + Conversion::arrayToString(member, " 0x");
  }

  void Write(std::span<std::uint8_t> member, std::string_view text) const override {
    for (std::uint8_t& byte : member) {
      text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
      std::string_view number = text.substr(0, text.find(' '));
      text.remove_prefix(number.size());
      if (number.size() > 1 && (number[1] == 'x' || number[1] == 'X')) number.remove_prefix(2);
      const std::size_t digits = number.size() % 2 == 0 ? 2 : 1;  // "A" is 0A, and of "1234" the first two count
      if (const auto value = number_in<std::uint8_t>(number.substr(0, digits), 16)) byte = *value;
    }
  }
};

auto& proxies = *new std::map<std::string, std::shared_ptr<const TypeProxy>, std::less<>>;  // never destroyed

const TypeProxy& proxy_for(std::string_view type) {
  static const HexTypeProxy otherwise;
  const auto known = proxies.find(type);
  return known != proxies.end() ? *known->second : otherwise;
}

}  // namespace

void AddTypeProxy(const std::string& type, std::shared_ptr<const TypeProxy> proxy) {
  proxies.try_emplace(type, std::move(proxy));
}

std::size_t StructureProxy::getStructureSize() const {
  std::size_t size = 0;
  for (const payload::Field& field : fields_) size += field.size;
  return size;
}

std::vector<std::string_view> StructureProxy::memberNameList() const {
  std::vector<std::string_view> names;
  for (const payload::Field& field : fields_)
    if (!field.name.empty()) names.push_back(field.name);
  return names;
}

std::optional<StructureProxy::Member> StructureProxy::MemberInfo(std::string_view member) const {
  std::size_t offset = 0;
  for (const payload::Field& field : fields_) {
    const std::string_view element = field.type.substr(0, field.type.find(" []"));
    if (!member.empty() && field.name == member) {
      const bool is_structure = !payload::fields_of(element).empty();
      return Member{is_structure || proxies.contains(field.type) ? field.type : "[unknown]", field.size, offset,
                    is_structure};
    }
    offset += field.size;
  }
  return std::nullopt;
}

std::span<std::uint8_t> StructureProxy::bytes_of(std::string_view member) const {
  const auto known = MemberInfo(member);
  if (!known || known->offset + known->size > buffer_.size()) return {};
  return buffer_.subspan(known->offset, known->size);
}

std::string StructureProxy::read(std::string_view member) const {
  const auto bytes = bytes_of(member);
  return bytes.empty() ? "" : proxy_for(MemberInfo(member)->type).Read(bytes);
}

void StructureProxy::Write(std::string_view member, std::string_view text) {
  if (const auto bytes = bytes_of(member); !bytes.empty()) proxy_for(MemberInfo(member)->type).Write(bytes, text);
}
