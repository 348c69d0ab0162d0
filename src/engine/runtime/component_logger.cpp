#include "engine/runtime/component_logger.hpp"

#include <cstdarg>
#include <cstring>
#include <filesystem>

void ComponentLogger::printf(int outputs, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  if (outputs & (summary | everywhere)) summary_.printf(format, arguments);
  if (outputs & (engineering | everywhere)) engineering_.printf(format, arguments);
  bool lost = false;
  if (outputs & (terminal | everywhere)) lost = stdout_.printf(format, arguments) < 0;
  if (outputs & terminal_errors) lost = stderr_.printf(format, arguments) < 0 || lost;
  // What a closed console was to show, and no log has, must be found somewhere.
  if (lost && !(outputs & (logs | everywhere))) engineering_.printf(format, arguments);
  va_end(arguments);
  tell_of_broken_log();
}

void ComponentLogger::tell_of_broken_log() {
  for (const FileLogStream* log : {&summary_, &engineering_})
    if (const int error = log->failure(); error != 0 && !told_.exchange(true))
      stderr_.printf("The log %s is incomplete: %s\n", log->getPath().c_str(), std::strerror(error));
}

void ComponentLogger::cleanLogs() {
  const std::string path = engineering_.getPath();
  if (!FileManager::FileInterface::exists(path)) return;
  engineering_.reopen("");
  std::error_code error;
  if (std::filesystem::remove(path, error))
    printf(summary, "Deleting engineering log file on successful completion\n");
  else
    printf(terminal_errors, "Failed to delete engineering log file at %s\n", path.c_str());
}

std::string ComponentLogger::generateReport() const {
  static constexpr struct {
    EventType event;
    const char* before_count;
    const char* after_one;
    const char* after_more;
  } sentences[] = {
      {flash_failed, "", " flash attempt failed", " flash attempts failed"},
      {refused_by_component, "Kestro Component opted to not flash ", " device", " devices"},
      {refused_by_user, "User opted to not flash ", " device", " devices"},
      {activated, "", " new FW image has been activated", " new FW images have been activated"},
      {reboot_needed, "Reboot needed to activate ", " new FW image", " new FW images"},
      {power_cycle_needed, "Power cycle needed to activate ", " new FW image", " new FW images"},
      {flash_interrupted, "", " flash attempt failed due to user interrupt",
       " flash attempts failed due to user interrupt"},
  };
  std::string report;
  for (const auto& [event, before_count, after_one, after_more] : sentences) {
    const unsigned count = events_[event] + (event == reboot_needed ? events_[reboot_advised].load() : 0);
    if (count == 0) continue;
    if (!report.empty()) report += '\n';
    report += before_count + std::to_string(count) + (count == 1 ? after_one : after_more);
  }
  return report;
}
