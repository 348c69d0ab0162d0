#include "engine/runtime/component_main.hpp"

#include <cstring>

#include "engine/installer/installer.hpp"
#include "engine/installer/installer_exit.hpp"
#include "engine/installer/run_files.hpp"
#include "engine/runtime/debug_tracer.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/quarvel_status.hpp"

using namespace KestroComponent;
using namespace Extensions;

namespace {

constexpr int summary = ComponentLogger::summary;
constexpr int engineering = ComponentLogger::engineering;

constexpr char rule[] = "=================================================================";

/// Whether the program is a package, and not a tool that loads the engine.
bool is_package(const char* program) {
  const std::string name = FileManager::FileInterface::basename(program ? program : "");
  return String::startsWithi(name, "CP") && String::endsWithi(name, ".zvexe");
}

/// Shows the developer's trace in the log while it lives.
class Trace {
 public:
  explicit Trace(OutputInterface& log) : before_(DebugTracer::setLogger(&log)) {}
  Trace(const Trace&) = delete;
  ~Trace() { DebugTracer::setLogger(before_); }

 private:
  OutputInterface* const before_;
};

}  // namespace

int ComponentMain::run(int count, const char* const* words) {
  ComponentLogger& logger = run_->logger;
  const Trace trace(logger.verboseLog());
  logger.verboseLog().toggleTimestamp(true);
  const bool banner = is_package(count > 0 ? words[0] : nullptr);
  if (banner) logger.printf(summary, "\n%s\n\nInstallation started: %s\n\n", rule, run_->start.toDateCmdStr().c_str());

  install(count, words);
  if (const int signal = StopSignals::last())
    logger.printf(summary | engineering, "The run was told to end: signal %d (%s)\n", signal, strsignal(signal));
  std::string report = logger.generateReport();
  if (logger.eventCount(ComponentLogger::flash_failed) + logger.eventCount(ComponentLogger::refused_by_component) != 0)
    report += "\nSee log at " + generateSummaryLogPath(*run_) + " for details";
  cleanup();
  print_summary(std::move(report));

  if (banner)
    logger.printf(summary, "\nReturn code: %d\n\nInstallation complete: %s\n\n%s\n\n", exit_status_,
                  CommonTime().toDateCmdStr().c_str(), rule);
  run_->stop_signals.reset();
  return exit_status_;
}

void ComponentMain::install(int count, const char* const* words) {
  try {
    Installer installer(run_, watch_);
    installer.initialize(count, words);
    installer.install();
  } catch (const InstallerExitException& outcome) {
    exit_status_ = outcome.code();
    messages_ = outcome.getMessage();
  } catch (const std::exception& error) {
    exit_status_ = DependencyOrToolException().code();
    messages_ = error.what();
  } catch (...) {
    exit_status_ = DependencyOrToolException().code();
    messages_ = "Unknown Exception";
  }
  messages_ += "\n";
}

void ComponentMain::cleanup() {
  ComponentLogger& logger = run_->logger;
  logger.printf(engineering, "Internal Exit Status: %d\n", exit_status_);
  try {
    exit_status_ = QuarvelStatus::get(exit_status_);
    messages_ += QuarvelStatus::strError(exit_status_) + "\n";
  } catch (const std::exception& error) {
    exit_status_ = InstallerExitException::generic_code;
    messages_ += std::string(error.what()) + "\n";
  }
  const std::string path = logger.verboseLog().getPath();
  if (!path.empty()) logger.printf(summary | engineering, "See log at %s\n", path.c_str());
}

void ComponentMain::print_summary(std::string report) {
  if (!report.empty()) report = "\nSummary Messages\n================\n" + report + "\n\n";
  run_->logger.printf(summary | engineering | ComponentLogger::terminal,
                      "============ Summary ============\nKestro Component Finished\n%sExit Status: %d\n%s\n",
                      report.c_str(), exit_status_, String::trim(messages_).c_str());
}
