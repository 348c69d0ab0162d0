/*
 * Runs the installer between an opening and a closing report. The settings and the trace are set
 * up before the installer starts, so that they are in force for all that it does. Its outcome then
 * feeds the end of the log, the summary and the returned status. The installer shares run_, where
 * print_summary finds the events and the advice that were gathered on the way.
 */
#include "engine/installer/component_main.hpp"

#include <cstring>

#include "base/text.hpp"
#include "engine/installer/installer.hpp"
#include "engine/installer/run_files.hpp"
#include "engine/runtime/debug_tracer.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/outcome.hpp"
#include "engine/runtime/process_settings.hpp"

using namespace KestroComponent;
using namespace Extensions;
using enum ComponentLogger::Output;

namespace {

constexpr char rule[] = "=================================================================";

/// Whether the program is a package, and not a tool that loads the engine.
bool is_package(const char* program) {
  const std::string name = FileManager::FileInterface::basename(program ? program : "");
  // The directory doesn't count, nor does upper or lower case: "/tmp/cp1.ZVEXE" is a package,
  // "/tmp/cp1" isn't.
  return String::startsWithi(name, "CP") && String::endsWithi(name, ".zvexe");
}

/// Shows the developer's trace in the log while it lives.
class Trace {
 public:
  // Remembers the logger that was set before, so that the destructor puts it back even when the
  // run ends with an exception. A copy would put it back a second time, so none can be made.
  explicit Trace(OutputInterface& log) : before_(DebugTracer::setLogger(&log)) {}
  Trace(const Trace&) = delete;
  ~Trace() { DebugTracer::setLogger(before_); }

 private:
  OutputInterface* const before_;
};

}  // namespace

int ComponentMain::run(int count, const char* const* words) {
  const ProcessSettings settings;
  ComponentLogger& logger = run_->logger;
  const Trace trace(logger.verboseLog());
  logger.verboseLog().toggleTimestamp(true);
  const bool banner = is_package(count > 0 ? words[0] : nullptr);
  if (banner) logger.printf(summary, "\n%s\n\nInstallation started: %s\n\n", rule, run_->start.toDateCmdStr().c_str());

  const Outcome outcome = Installer(run_, watch_).run(count, words);
  if (const int signal = StopSignals::last())
    logger.printf(logs, "The run was told to end: signal %d (%s)\n", signal, strsignal(signal));
  const int status = outcome->exit_status.number;
  logger.printf(engineering, "Internal Exit Status: %d\n", outcome->code);
  if (const std::string path = logger.verboseLog().getPath(); !path.empty())
    logger.printf(logs, "See log at %s\n", path.c_str());
  print_summary(outcome);
  if (banner)
    logger.printf(summary, "\nReturn code: %d\n\nInstallation complete: %s\n\n%s\n\n", status,
                  CommonTime().toDateCmdStr().c_str(), rule);
  // A flash that was given up can keep run_ alive after this object, so these two are ended here
  // by hand. StopSignals::last() was asked above, while stop_signals was still there.
  run_->last_words.reset();
  run_->stop_signals.reset();
  return status;
}

void ComponentMain::print_summary(const Outcome& outcome) {
  ComponentLogger& logger = run_->logger;
  std::string report = logger.generateReport();
  if (!run_->advice.empty()) report += "\n" + run_->advice;
  // One event of either kind is enough. The hint is added before the heading, so it gets a summary
  // block even if the report and the advice are empty.
  if (logger.eventCount(ComponentLogger::flash_failed) + logger.eventCount(ComponentLogger::refused_by_component) != 0)
    report += "\nSee log at " + generateSummaryLogPath(*run_) + " for details";
  if (!report.empty()) report = "\nSummary Messages\n================\n" + report + "\n\n";
  std::string text(trimmed(outcome.text() + "\n" + outcome->exit_status.sentence));
  const std::string path = logger.verboseLog().getPath();
  if (!path.empty() && outcome->exit_status.number >= outcomes::exit_tool_error.number)
    text += "\nEngineering log: " + path;  // to which the sentence refers
  logger.printf(everywhere, "============ Summary ============\nKestro Component Finished\n%sExit Status: %d\n%s\n",
                report.c_str(), outcome->exit_status.number, text.c_str());
}
