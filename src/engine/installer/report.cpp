/*
 * Writes header, titles and reason with a single printf, passing them as arguments so that percent
 * signs in them stay harmless.
 */
#include "engine/installer/report.hpp"

namespace KestroComponent {

void log_report(RunContext& run, int outputs, const Report& report) {
  if (report.titles.empty()) return;
  std::string text = report.header + "\n";
  for (const std::string& title : report.titles) text += " * " + title + "\n";
  run.logger.printf(outputs, "%s\nReason:\n%s\n\n", text.c_str(), report.reason.c_str());
}

}  // namespace KestroComponent
