// A controller's payload by name: each of its members is read and written as text.
//
//   StructureProxy identify("IDENTIFY_CONTROLLER", buffer);
//   identify.read("wMaximumLogicalDevicesSupported");            // "0x40 0x00"
//   identify.Write("wMaximumLogicalDevicesSupported", "80 00");  // a hexadecimal number for each byte
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/payload_fields.hpp"

/// Puts members of a type into other words than hexadecimal numbers.
class TypeProxy {
 public:
  virtual ~TypeProxy() = default;
  virtual std::string Read(std::span<const std::uint8_t> member) const = 0;
  virtual void Write(std::span<std::uint8_t> member, std::string_view text) const = 0;
};

/// For members of a type as base/payload_fields.hpp calls it: "DWORD", "char []". The first for a type counts. All are
/// added before another thread reads members.
void AddTypeProxy(const std::string& type, std::shared_ptr<const TypeProxy> proxy);

class StructureProxy {
 public:
  /// The buffer stays the caller's. A payload that isn't known has no members.
  StructureProxy(std::string_view structure, std::span<std::uint8_t> buffer)
      : fields_(payload::fields_of(structure)), buffer_(buffer) {}

  std::size_t getStructureSize() const;
  /// In the order in which they lie in the payload.
  std::vector<std::string_view> memberNameList() const;

  struct Member {
    std::string_view type;  ///< "[unknown]" when it is neither a payload nor one that a TypeProxy was added for
    std::size_t size, offset;
    bool isStructure;  ///< a payload of its own, or several
  };
  std::optional<Member> MemberInfo(std::string_view member) const;

  /// Empty without such a member, or where it reaches past the buffer.
  std::string read(std::string_view member) const;
  /// Bytes for which there is no number stay as they are.
  void Write(std::string_view member, std::string_view text);

 private:
  std::span<std::uint8_t> bytes_of(std::string_view member) const;

  std::span<const payload::Field> fields_;
  std::span<std::uint8_t> buffer_;
};
