// The machine that the engine runs on. Everything that reaches past the process and is not an ordinary file goes
// through here: device nodes, the drivers' management interface, entries under /proc, /sys and /dev, child processes,
// the date and waiting. Any thread may call it.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace host {

using Bytes = std::span<std::uint8_t>;
using ConstBytes = std::span<const std::uint8_t>;

/// Lends bytes that the driver only reads, an image for example, where a field serves both directions.
inline Bytes outgoing(ConstBytes bytes) { return {const_cast<std::uint8_t*>(bytes.data()), bytes.size()}; }

/// A buffer whose address a driver's record carries. The host writes the address (8 bytes) at `offset`.
struct Attachment {
  std::size_t offset;
  Bytes buffer;
};

/// A driver's record, in the driver's layout. The driver reads and writes it, and the buffers attached to it.
struct Record {
  Bytes bytes;
  std::vector<Attachment> attachments = {};

  /// Whether every address lies within the record. A host refuses a record of which that isn't true.
  bool sound() const {
    for (const Attachment& attachment : attachments)
      if (bytes.size() < address_size || attachment.offset > bytes.size() - address_size) return false;
    return true;
  }

  static constexpr std::size_t address_size = 8;
};

class DeviceNode {
 public:
  virtual ~DeviceNode() = default;

  /// Sends an ioctl. Returns 0, or the error number.
  virtual int control(unsigned long request, Record record) = 0;
};

enum class Direction : std::uint8_t { input = 0, output = 1, both = 2 };

struct CallbackParameter {
  std::uint32_t size;
  Direction direction;
};

struct Callback {
  std::uint64_t id;
  std::span<const CallbackParameter> parameters;
  std::uint32_t location = 1;  ///< 1: the driver answers; 2: the driver calls
  bool synchronous = true;
};

/// What a native driver is asked for by: it answers only when name, vendor and version are its own.
struct ManagementSignature {
  std::uint32_t version;
  std::string_view name;  ///< at most 31 characters, as the vendor
  std::string_view vendor;
  std::span<const Callback> callbacks;  ///< must outlive the session
};

/// A connection to a native driver. It is closed when destroyed.
class ManagementSession {
 public:
  virtual ~ManagementSession() = default;

  /// Starts the session for drivers that ask for it. Returns 0, or the status of the management interface.
  virtual int begin() = 0;

  /// Calls the driver with one record for each parameter of the callback. Returns 0, or the status of the management
  /// interface; what the driver itself says stands in the records.
  virtual int invoke(std::uint64_t callback, std::vector<Record> parameters) = 0;
};

/// Something opened, or the reason why not.
template <class T>
struct Opened {
  std::unique_ptr<T> item;
  int error = 0;
};

enum class Access { read, read_write };

struct ChildResult {
  int status;          ///< the exit status; 128 + the signal when one ended it; 127: not started; -1: can't be told
  std::string output;  ///< what it wrote to its standard output and error output
};

class Host {
 public:
  virtual ~Host() = default;

  /// The error is an error number.
  virtual Opened<DeviceNode> open_node(const std::string& path, Access access) = 0;

  /// The error is a status of the management interface, or -1 on a host that has none.
  virtual Opened<ManagementSession> open_session(const ManagementSignature& signature) = 0;

  /// The version of the host's system ("8.0.2"); none where it can't be told.
  virtual std::optional<std::string> system_version() = 0;

  /// An entry's whole content, or its first `limit` bytes; none when it can't be read.
  virtual std::optional<std::string> read_entry(const std::string& path, std::size_t limit = 1 << 20) = 0;

  /// The names in a directory, in alphabetical order, without "." and ".."; none when it can't be read.
  virtual std::vector<std::string> list_entries(const std::string& path) = 0;

  /// Runs a program to its end. No shell reads the words. The child has a process group of its own, so that a Ctrl-C
  /// at the terminal does not reach it in the middle of its work. A process that the program leaves behind is not
  /// waited for.
  virtual ChildResult run(const std::vector<std::string>& words) = 0;

  /// The date. It can jump, so it's no clock to measure a wait by.
  virtual std::chrono::system_clock::time_point now() = 0;

  /// Waits for a device.
  virtual void sleep(std::chrono::milliseconds time) = 0;
};

/// The machine of this program. What is linked decides which one it is.
Host& machine();

}  // namespace host
