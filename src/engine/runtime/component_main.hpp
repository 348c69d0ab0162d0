// The frame of one run: whatever happens in it becomes a summary and an exit status.
#pragma once

#include <memory>
#include <string>

#include "engine/flash/run_context.hpp"
#include "engine/runtime/task_pool.hpp"

class ComponentMain {
 public:
  explicit ComponentMain(TaskWatch watch = {}) : watch_(watch) {}

  /// Returns the update manager's code (quarvel_status.hpp). The first word is the program's path.
  int run(int count, const char* const* words);

 private:
  void install(int count, const char* const* words);
  void cleanup();
  void print_summary(std::string report);

  const TaskWatch watch_;
  /// A flash that was given up may still use it after the run.
  const std::shared_ptr<KestroComponent::RunContext> run_ = std::make_shared<KestroComponent::RunContext>();
  int exit_status_ = 0;
  std::string messages_;
};
