// What a device answered to one command.
#pragma once

#include <utility>

#include "base/bytes.hpp"

/// A structure filled with the bytes that came. What a short reply lacks reads as zero, so a reader needs no test of
/// its own before it looks at a member; the parts whose place the reply itself tells are read by part().
template <MadeOfBytes T>
class Reply {
 public:
  Reply() = default;
  explicit Reply(std::vector<std::uint8_t> bytes) : fields_(record_at<T>(bytes)), bytes_(std::move(bytes)) {}

  /// Whether anything came.
  explicit operator bool() const { return !bytes_.empty(); }
  const T& operator*() const { return fields_; }
  const T* operator->() const { return &fields_; }

  /// All that came, which can be more or less than the structure.
  std::span<const std::uint8_t> bytes() const { return bytes_; }

  /// The same with other fields, to be sent back to the device.
  std::vector<std::uint8_t> bytes_with(const T& fields) const {
    std::vector<std::uint8_t> bytes = bytes_;
    std::memcpy(bytes.data(), &fields, std::min(bytes.size(), sizeof fields));
    return bytes;
  }

  template <MadeOfBytes Part>
  Part part(std::size_t offset) const {
    return record_at<Part>(bytes_, offset);
  }

  /// The records that follow each other in the `length` bytes from the offset on, as far as they came whole.
  template <MadeOfBytes Record>
  std::vector<Record> records(std::size_t offset, std::size_t length) const {
    const std::span rest = bytes().subspan(std::min(offset, bytes_.size()));
    std::vector<Record> records(std::min(length, rest.size()) / sizeof(Record));
    if (!records.empty()) std::memcpy(records.data(), rest.data(), records.size() * sizeof(Record));
    return records;
  }

  /// Where a member stands: place<&T::member>().
  template <auto Member>
  std::size_t place() const {
    return static_cast<std::size_t>(reinterpret_cast<const std::uint8_t*>(&(fields_.*Member)) -
                                    reinterpret_cast<const std::uint8_t*>(&fields_));
  }

 private:
  T fields_{};
  std::vector<std::uint8_t> bytes_;
};
