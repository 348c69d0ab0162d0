#include "engine/runtime/component_logger.hpp"

#include <cstdarg>

void ComponentLogger::printf(int outputs, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  if (outputs & (summary | all_but_errors)) summary_.printf(format, arguments);
  if (outputs & (engineering | all_but_errors)) engineering_.printf(format, arguments);
  bool lost = false;
  if (outputs & (terminal | all_but_errors)) lost = stdout_.printf(format, arguments) < 0;
  if (outputs & terminal_errors) lost = stderr_.printf(format, arguments) < 0 || lost;
  // What a closed console was to show, and no log has, must be found somewhere.
  if (lost && !(outputs & (summary | engineering | all_but_errors))) engineering_.printf(format, arguments);
  va_end(arguments);
}

std::string ComponentLogger::generateReport() const {
  struct Sentence {
    const char* before_count;
    const char* after_one;
    const char* after_more;
  };
  static constexpr Sentence sentences[] = {
      {"", " flash attempt failed", " flash attempts failed"},
      {"Kestro Component opted to not flash ", " device", " devices"},
      {"User opted to not flash ", " device", " devices"},
      {"", " new FW image has been activated", " new FW images have been activated"},
      {"Reboot needed to activate ", " new FW image", " new FW images"},
      {"Power cycle needed to activate ", " new FW image", " new FW images"},
      {"", " flash attempt failed due to user interrupt", " flash attempts failed due to user interrupt"},
  };
  std::string report;
  for (std::size_t type = 0; type < events_.size(); ++type) {
    const unsigned count = events_[type];
    if (count == 0) continue;
    const Sentence& sentence = sentences[type];
    if (!report.empty()) report += '\n';
    report += sentence.before_count + std::to_string(count) + (count == 1 ? sentence.after_one : sentence.after_more);
  }
  return report;
}
