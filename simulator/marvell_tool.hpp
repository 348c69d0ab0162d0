// The tool mnv_cli of the Marvell boot controller, and the drives that it reaches. A script beside this file is the
// tool: it runs as a child process, as the real one does.
#pragma once

#include "host/host.hpp"
#include "simulator/traffic.hpp"

namespace simulator {

/// Matches a call of the tool by the words that it begins with: "info -o pd".
Match tool_call(std::string words);

class MarvellTool : public Device {
 public:
  explicit MarvellTool(Declaration& declaration) : Device(declaration) { name = "mnv_cli"; }

  void attach(Device& drive) { drives_.push_back(&drive); }

  /// The first word is the path by which the tool was called. A host without such drives has no tool.
  host::ChildResult run(const std::vector<std::string>& words, std::chrono::seconds time_limit, Traffic& traffic);

  /// The block has the words, each with a NUL behind it.
  Answer execute(const Command& command) override;

 private:
  std::vector<Device*> drives_;
};

}  // namespace simulator
