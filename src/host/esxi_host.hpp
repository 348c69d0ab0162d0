// The real machine: an ESXi host, reached through the operating system and the libraries of ESXi.
#pragma once

#include "host/host.hpp"
#include "host/vmkernel.hpp"

namespace host {

class EsxiHost : public Host {
 public:
  explicit EsxiHost(Vmkernel vmkernel = Vmkernel()) : vmkernel_(vmkernel) {}

  std::optional<std::string> system_version() override;
  std::vector<std::string> list_entries(const std::string& path) override;
  Link link_at(const std::string& path) override;
  std::chrono::system_clock::time_point now() override;
  std::chrono::steady_clock::time_point steady_now() override;

 private:
  Opened<DeviceNode> do_open_node(const std::string& path, Access access) override;
  Opened<ManagementSession> do_open_session(const ManagementSignature& signature) override;
  std::optional<std::string> do_read_entry(const std::string& path, std::size_t limit) override;
  int do_write_entry(const std::string& path, ConstBytes content) override;
  int do_remove_entry(const std::string& path) override;
  std::optional<std::string> do_read_memory(std::uint64_t address, std::size_t length) override;
  ChildResult do_run(const std::vector<std::string>& words, std::chrono::milliseconds time_limit,
                     AtLimit at_limit) override;
  void do_sleep(std::chrono::milliseconds time) override;

  Vmkernel vmkernel_;
};

}  // namespace host
