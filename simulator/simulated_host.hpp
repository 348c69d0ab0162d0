// A machine made of the devices that it is told of, for tests and for trying the engine out. It answers where the real
// host would; waiting takes no time on it.
#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <map>
#include <string_view>

#include "host/host.hpp"
#include "simulator/device_node.hpp"
#include "simulator/host_bus_adapter.hpp"
#include "simulator/marvell_tool.hpp"
#include "simulator/megaraid_driver.hpp"
#include "simulator/native_raid_driver.hpp"
#include "simulator/nvme_driver.hpp"
#include "simulator/smbios.hpp"
#include "simulator/traffic.hpp"

namespace simulator {

class SimulatedHost : public host::Host {
 public:
  /// One line for each device, as in a host file; a text can have several. Throws std::invalid_argument when a line
  /// can't be understood.
  explicit SimulatedHost(std::initializer_list<std::string_view> texts);

  /// Reads the host file, and writes back to it what its devices learn. Throws std::runtime_error, with the file and
  /// the line, when it can't be read or understood.
  explicit SimulatedHost(std::filesystem::path file);

  Traffic traffic;

  /// A device by its name: its kind, with the number added when it isn't the first ("sas-drive", "sas-drive-2").
  template <class T = Device>
  T& device(std::string_view name) {
    return dynamic_cast<T&>(find(name));
  }

  /// What stands under /proc, /sys and /dev, by its path. A test can add entries and change them.
  std::map<std::string, std::function<std::string()>> entries = {
      {"/dev/char/mem/smbios", [this] { return smbios_block(smbios_table(slots_)); }}};

  /// Those that the machine's BIOS keeps, when it has one. What a machine with UEFI keeps stands among the entries.
  Variables variables;

  /// What stands in physical memory, by the address at which it begins.
  std::map<std::uint64_t, std::string> memory;

  /// The symbolic links among the device nodes. A test can let them lead elsewhere.
  std::map<std::string, host::Link> links;

  /// By the paths of their nodes. A test can add them.
  std::map<std::string, PacketDriver> packet_drivers;

  /// Of ESXi.
  std::string version = "8.0.3";

  /// Firmware that waits for it runs from now on.
  void reboot();

  /// The host is gone: every call fails, and calls that hang come back with a failure.
  void end() { traffic.end(); }

  std::optional<std::string> system_version() override;
  std::vector<std::string> list_entries(const std::string& path) override;
  host::Link link_at(const std::string& path) override;
  std::chrono::system_clock::time_point now() override;
  std::chrono::steady_clock::time_point steady_now() override;

 private:
  host::Opened<host::DeviceNode> do_open_node(const std::string& path, host::Access access) override;
  host::Opened<host::ManagementSession> do_open_session(const host::ManagementSignature& signature) override;
  std::optional<std::string> do_read_entry(const std::string& path, std::size_t limit) override;
  int do_write_entry(const std::string& path, host::ConstBytes content) override;
  int do_remove_entry(const std::string& path) override;
  std::optional<std::string> do_read_memory(std::uint64_t address, std::size_t length) override;
  host::ChildResult do_run(const std::vector<std::string>& words, std::chrono::milliseconds time_limit,
                           host::AtLimit at_limit) override;
  void do_sleep(std::chrono::milliseconds time) override;

  /// Makes the device that the line declares. Comments and empty lines declare none.
  void add(const std::string& line);
  std::unique_ptr<Device> make(Declaration& declaration);
  Device& find(std::string_view name);
  /// Shows the controller where that driver and the system do.
  void add_behind_aacraid(KestroArray& controller);
  MegaraidDriver& add_megaraid_driver(const std::string& name);
  /// The node's path has the first number that is free. Returns it.
  std::string add_node(const std::string& prefix, Control control, const std::string& suffix = "");
  void save() const;

  struct Entry {
    std::string line;  ///< as it was read
    std::unique_ptr<Declaration> declaration;
    std::unique_ptr<Device> device;
  };
  std::filesystem::path file_;
  std::vector<Entry> devices_;
  Adapter* adapter_ = nullptr;  ///< on which the next drive hangs
  std::uint8_t slots_ = 0;      ///< that are taken: each controller and host bus adapter has one, from 1 on
  std::map<std::string, Control> nodes_;
  NativeRaidDriver native_raid_driver_{traffic, "nqnka", "nqnka.api"};
  NativeRaidDriver native_pqi_driver_{traffic, "smartpqi", "smartpqi.api"};
  NvmeDriver nvme_driver_{traffic};
  MegaraidDriver native_megaraid_driver_{traffic};
  std::map<std::string, MegaraidDriver> older_megaraid_drivers_;
  std::vector<Driver*> drivers_{&native_raid_driver_, &native_pqi_driver_, &native_megaraid_driver_, &nvme_driver_};
  Declaration tool_declaration_{"mnv_cli"};
  MarvellTool marvell_tool_{tool_declaration_};
  std::atomic<std::chrono::milliseconds> slept_{};
};

}  // namespace simulator
