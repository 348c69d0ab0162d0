// The machine that the engine runs on. Everything that reaches past the process and is not an ordinary file goes
// through here: device nodes, the drivers' management interface, entries under /proc, /sys and /dev, child processes,
// the date and waiting. Any thread may call it.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/watch.hpp"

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
  /// How long the driver was told that it may take; 0 where it wasn't.
  std::chrono::milliseconds time_limit{};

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
  int control(unsigned long request, const Record& record) {
    return watched("", record.time_limit, [&] { return do_control(request, record); });
  }

  /// For drivers that talk in packets. Both return how many bytes of the packet went; 0 when it failed.
  std::size_t write(ConstBytes packet) {
    return watched("", {}, [&] { return do_write(packet); });
  }
  std::size_t read(Bytes packet) {
    return watched("", {}, [&] { return do_read(packet); });
  }

 private:
  virtual int do_control(unsigned long request, const Record& record) = 0;
  virtual std::size_t do_write(ConstBytes) { return 0; }
  virtual std::size_t do_read(Bytes) { return 0; }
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
  int begin() {
    return watched("", {}, [&] { return do_begin(); });
  }

  /// Calls the driver with one record for each parameter of the callback. Returns 0, or the status of the management
  /// interface; what the driver itself says stands in the records.
  int invoke(std::uint64_t callback, const std::vector<Record>& parameters) {
    std::chrono::milliseconds time_limit{};
    for (const Record& record : parameters) time_limit = std::max(time_limit, record.time_limit);
    return watched("", time_limit, [&] { return do_invoke(callback, parameters); });
  }

 private:
  virtual int do_begin() = 0;
  virtual int do_invoke(std::uint64_t callback, const std::vector<Record>& parameters) = 0;
};

/// Something opened, or the reason why not.
template <class T>
struct Opened {
  std::unique_ptr<T> item;
  int error = 0;
};

enum class Access { read, read_write };

/// Where a symbolic link leads; none: there is no link.
enum class Link { none, to_device_node, elsewhere };

/// What becomes of a program that isn't done at its time limit.
enum class AtLimit { killed, left_running };

struct ChildResult {
  enum class End {
    exit,         ///< the number is its exit status
    signal,       ///< the number is the signal
    not_started,  ///< the number is the error
    out_of_time,
    unseen,  ///< how it ended can't be told
  };
  End end;
  int number = 0;
  /// What it wrote to its standard output and error output; of more than this the beginning and the end.
  std::string output = {};
  static constexpr std::size_t longest_output = 1 << 20;
};

/// Whoever makes a machine writes the functions at the end. What may hang in a driver goes through watched().
class Host {
 public:
  virtual ~Host() = default;

  /// The error is an error number.
  Opened<DeviceNode> open_node(const std::string& path, Access access) {
    return watched(path, {}, [&] { return do_open_node(path, access); });
  }

  /// The error is a status of the management interface, or -1 on a host that has none.
  Opened<ManagementSession> open_session(const ManagementSignature& signature) {
    return watched(signature.name, {}, [&] { return do_open_session(signature); });
  }

  /// The version of the host's system ("8.0.2"); none where it can't be told.
  virtual std::optional<std::string> system_version() = 0;

  /// An entry's whole content, or its first `limit` bytes; none when it can't be read.
  std::optional<std::string> read_entry(const std::string& path, std::size_t limit = 1 << 20) {
    return watched(path, {}, [&] { return do_read_entry(path, limit); });
  }

  /// Gives an entry that is there another content, whole and by a single write: for a variable of the firmware there is
  /// no half of one. Returns 0 or an error number.
  [[nodiscard]] int write_entry(const std::string& path, ConstBytes content) {
    return watched(path, {}, [&] { return do_write_entry(path, content); });
  }

  /// Returns 0 or an error number.
  [[nodiscard]] int remove_entry(const std::string& path) {
    return watched(path, {}, [&] { return do_remove_entry(path); });
  }

  /// The bytes that stand in physical memory, where the machine's firmware leaves its tables; none when they can't all
  /// be read.
  std::optional<std::string> read_memory(std::uint64_t address, std::size_t length) {
    return watched("", {}, [&] { return do_read_memory(address, length); });
  }

  /// The names in a directory, in alphabetical order, without "." and ".."; none when it can't be read.
  virtual std::vector<std::string> list_entries(const std::string& path) = 0;

  virtual Link link_at(const std::string& path) = 0;

  /// Runs a program to its end. No shell reads the words. The child has a process group of its own, so that a Ctrl-C
  /// at the terminal does not reach it in the middle of its work. A process that the program leaves behind is not
  /// waited for, but killed with a program that is killed. One that is left running outlives this process too.
  ChildResult run(const std::vector<std::string>& words, std::chrono::milliseconds time_limit,
                  AtLimit at_limit = AtLimit::killed) {
    return watched(words.empty() ? "" : words.front(), time_limit, [&] { return do_run(words, time_limit, at_limit); });
  }

  /// The date. It can jump, so it's no clock to measure a wait by.
  virtual std::chrono::system_clock::time_point now() = 0;
  /// That clock.
  virtual std::chrono::steady_clock::time_point steady_now() = 0;

  /// Waits for a device.
  void sleep(std::chrono::milliseconds time) {
    watched("", time, [&] {
      do_sleep(time);
      return true;
    });
  }

 private:
  virtual Opened<DeviceNode> do_open_node(const std::string& path, Access access) = 0;
  virtual Opened<ManagementSession> do_open_session(const ManagementSignature& signature) = 0;
  virtual std::optional<std::string> do_read_entry(const std::string& path, std::size_t limit) = 0;
  virtual int do_write_entry(const std::string& path, ConstBytes content) = 0;
  virtual int do_remove_entry(const std::string& path) = 0;
  virtual std::optional<std::string> do_read_memory(std::uint64_t address, std::size_t length) = 0;
  virtual ChildResult do_run(const std::vector<std::string>& words, std::chrono::milliseconds time_limit,
                             AtLimit at_limit) = 0;
  virtual void do_sleep(std::chrono::milliseconds time) = 0;
};

/// The machine of this program. What is linked decides which one it is.
Host& machine();

}  // namespace host
