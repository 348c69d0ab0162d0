// A simulated driver: it takes the calls that a program makes to the host and brings commands to its devices.
#pragma once

#include "base/bytes.hpp"
#include "host/host.hpp"

namespace simulator {

class Driver {
 public:
  virtual ~Driver() = default;

  /// Whether the driver answers to a management signature.
  virtual bool answers(const host::ManagementSignature&) const { return false; }

  /// Carries out a callback whose parameters have the declared sizes. Returns the management interface's status.
  virtual int call(std::uint64_t callback, const std::vector<host::Record>& parameters) = 0;
};

/// The buffer whose address the record carries at the offset; empty where it carries none.
inline host::Bytes buffer_at(const host::Record& record, std::size_t offset) {
  for (const host::Attachment& attachment : record.attachments)
    if (attachment.offset == offset) return attachment.buffer;
  return {};
}

/// Fills a parameter. The host has checked that it has the record's size.
template <MadeOfBytes T>
void write(const host::Record& parameter, const T& record) {
  std::memcpy(parameter.bytes.data(), &record, sizeof record);
}

}  // namespace simulator
