// Numbers as they lie in a record of a device or a driver. They are made of bytes, so a record made of them has no
// gaps, fits any address and reads the same on every processor.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

template <std::unsigned_integral Value, std::endian Order, std::size_t Width = sizeof(Value)>
class Number {
 public:
  constexpr Number() = default;
  constexpr Number(Value value) {
    assert(Width == sizeof(Value) || value >> (8 * Width % (8 * sizeof(Value))) == 0);
    for (std::size_t i = 0; i < Width; ++i) bytes_[place(i)] = static_cast<std::uint8_t>(value >> (8 * i));
  }

  /// For where the conversion does not happen by itself: in a printf, a template or a conditional expression.
  constexpr Value value() const {
    Value value = 0;
    for (std::size_t i = 0; i < Width; ++i) value |= static_cast<Value>(Value{bytes_[place(i)]} << (8 * i));
    return value;
  }
  constexpr operator Value() const { return value(); }

 private:
  /// Where the byte of the given weight lies.
  static constexpr std::size_t place(std::size_t weight) {
    return Order == std::endian::little ? weight : Width - 1 - weight;
  }

  std::array<std::uint8_t, Width> bytes_{};
};

using le16 = Number<std::uint16_t, std::endian::little>;
using le32 = Number<std::uint32_t, std::endian::little>;
using le64 = Number<std::uint64_t, std::endian::little>;
using be16 = Number<std::uint16_t, std::endian::big>;
using be24 = Number<std::uint32_t, std::endian::big, 3>;
using be32 = Number<std::uint32_t, std::endian::big>;
using be64 = Number<std::uint64_t, std::endian::big>;

/// A structure whose members all are numbers as above, bytes or characters.
template <class T>
concept MadeOfBytes = std::is_trivially_copyable_v<T> && alignof(T) == 1;

/// The record that lies at the offset. Bytes that aren't there read as zero.
template <MadeOfBytes T>
T record_at(std::span<const std::uint8_t> bytes, std::size_t offset = 0) {
  T record{};
  if (offset < bytes.size()) std::memcpy(&record, &bytes[offset], std::min(sizeof record, bytes.size() - offset));
  return record;
}

template <MadeOfBytes T>
std::vector<std::uint8_t> bytes_of(const T& record) {
  std::vector<std::uint8_t> bytes(sizeof record);
  std::memcpy(bytes.data(), &record, sizeof record);
  return bytes;
}
