// The frame of one run: whatever happens in it becomes a summary and an exit status.
#pragma once

#include <memory>

#include "engine/flash/run_context.hpp"
#include "engine/runtime/outcome.hpp"
#include "engine/runtime/task_pool.hpp"

class ComponentMain {
 public:
  explicit ComponentMain(TaskWatch watch = {}) : watch_(watch) {}

  /// Returns the exit status. The first word is the program's path.
  int run(int count, const char* const* words);

 private:
  void print_summary(const KestroComponent::Outcome& outcome);

  const TaskWatch watch_;
  /// A flash that was given up may still use it after the run.
  const std::shared_ptr<KestroComponent::RunContext> run_ = std::make_shared<KestroComponent::RunContext>();
};
