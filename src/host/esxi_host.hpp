// The real machine: an ESXi host, reached through the operating system and the libraries of ESXi.
#pragma once

#include "host/host.hpp"
#include "host/vmkernel.hpp"

namespace host {

class EsxiHost : public Host {
 public:
  explicit EsxiHost(Vmkernel vmkernel = Vmkernel()) : vmkernel_(vmkernel) {}

  Opened<DeviceNode> open_node(const std::string& path, Access access) override;
  Opened<ManagementSession> open_session(const ManagementSignature& signature) override;
  std::optional<std::string> system_version() override;
  std::optional<std::string> read_entry(const std::string& path, std::size_t limit) override;
  std::vector<std::string> list_entries(const std::string& path) override;
  ChildResult run(const std::vector<std::string>& words) override;
  std::chrono::system_clock::time_point now() override;
  void sleep(std::chrono::milliseconds time) override;

 private:
  Vmkernel vmkernel_;
};

}  // namespace host
