/*
 * Finds and parses the package's XML files, opens the logs and reads the hardware, all into the
 * RunContext that the steps share. The files are looked for in run.directory, so that must be set
 * first. What was logged before a log had its file is taken from its buffer by open_log() and
 * written again once the file is open. The verbose log is named after the component's XML file, so
 * that file should be parsed before generateVerboseLog(). A missing component file or a log that
 * can't be opened ends as a DependencyOrToolException.
 */
#include "engine/installer/run_files.hpp"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string_view>
#include <system_error>

#include "engine/hal/attribute_cache.hpp"
#include "engine/hal/open_storage.hpp"
#include "engine/installer/tool_error.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"

namespace KestroComponent {

using namespace Extensions;
using FileManager::FileInterface::exists;
using FileManager::FileInterface::join;
using enum ComponentLogger::Output;

namespace {

constexpr std::string_view taskXmlHandlerFileName = "TASK.xml";
constexpr unsigned revision = 1;  ///< of this engine; it grows with each release
constexpr const char* storage_library_version = "6.10.8.0";

/// The paths of the package's files that match, in the order of their names.
template <class Matches>
std::vector<std::string> find_files(const RunContext& run, Matches matches) {
  // Sorted because a directory lists its names in no fixed order; callers that take the first path
  // then get the same one in each run.
  std::vector<std::string> paths;
  for (const std::string& name : FileManager::Directory(run.directory).names())
    if (matches(name)) paths.push_back(join(run.directory, name));
  std::ranges::sort(paths);
  return paths;
}

/// Empty when there is none.
std::string findTaskXmlHandlerFile(const RunContext& run) {
  // Equal length and a matching start together mean the whole name, whatever its case: "task.xml"
  // is taken, "TASK.xml.bak" is too long.
  const auto paths = find_files(run, [](const std::string& name) {
    return name.size() == taskXmlHandlerFileName.size() && String::startsWithi(name, taskXmlHandlerFileName);
  });
  return paths.empty() ? "" : paths.front();
}

/// Empty when there is none. A selection file may lie beside the description, and be called like it.
std::string findComponentXmlHandlerFile(const RunContext& run) {
  const auto paths = find_files(run, [](const std::string& name) {
    return String::startsWithi(name, "CP") && String::endsWithi(name, ".xml") &&
           !String::endsWithi(name, "_disc.xml");  // a discovery file that an earlier run left here
  });
  // A name alone doesn't tell a description from a selection file, so the content decides, and the
  // first real description wins.
  const auto description = std::ranges::find_if(paths, ComponentXmlHandler::is_description);
  if (description != paths.end()) return *description;
  return paths.empty() ? "" : paths.front();  // whoever reads it says what it lacks
}

std::string logDirectory(const RunContext& run) {
  return run.options.hasOpt("log-dir") ? run.options.getOptArg("log-dir") : ComponentLogger::defaultLogDirectory;
}

// Uses the start of the run and not the present time, so the path stays the same however late it
// is asked for. month() counts from 0, so the first month is written as "01". Until the
// component's file is parsed the name begins with "Component".
std::string generateVerboseLogPath(const RunContext& run) {
  const CommonTime& start = run.start;
  char time[64];
  std::snprintf(time, sizeof time, "_%d_%02d_%02d_%02d_%02d_%02d.log", start.year(), start.month() + 1, start.day(),
                start.hour(), start.minute(), start.second());
  return join(logDirectory(run), getComponentName(run) + time);
}

/// Returns what was logged before.
std::string open_log(FileLogStream& log, void (FileLogStream::*open)(const std::string&), const std::string& path,
                     const char* failure) {
  // Read before the file is opened, so that the caller can write the text into it afterwards. The
  // member pointer lets the summary log be reopened and the verbose one be created through the
  // same steps.
  std::string earlier = log.readBuffer();
  try {
    (log.*open)(path);
  } catch (const std::exception& error) {
    log.reopen("");
    throw DependencyOrToolException(error.what()) << "Mend that, or name another directory with --log-dir\n" << failure;
  }
  return earlier;
}

}  // namespace

// The file is optional: without it the run goes on, and the check for running online is left out
// too.
void parseTaskXmlFile(RunContext& run) {
  const std::string path = findTaskXmlHandlerFile(run);
  run.logger.printf(logs, "Attempting to open TASK XML file: %s\n", path.c_str());
  if (path.empty()) return;
  asToolError("exception while parsing TASK.xml", [&] { run.task.parseFile(path); });
  if (SystemInterface::isOnline() && !run.task.canRunOnline())
    throw DependencyOrToolException() << "This component cannot be run online";
}

// Unlike TASK.xml this file is required.
void parseComponentXmlFile(RunContext& run) {
  const std::string path = findComponentXmlHandlerFile(run);
  if (path.empty() || !exists(path))
    throw DependencyOrToolException() << "Could not find a CPXXXXXX.xml component XML file";
  asToolError("exception while parsing component XML", [&] { run.component.parseFile(path); });
  constexpr std::size_t shortest_name = 8;
  // Can be checked only after parsing, as getComponentName() takes the name from the parsed
  // component. "CP12345.xml" gives "CP12345", which is 7 characters long and refused.
  if (const std::string name = getComponentName(run); name.size() < shortest_name)
    throw DependencyOrToolException() << "Invalid component XML file: Should be at least 8 characters: the name \""
                                      << name << "\" in <filename>";
}

// Cuts off directory and extension: "dir/CP123456.xml" becomes "CP123456". A name without a dot
// stays whole, as rfind() then gives npos. Never returns an empty text, so it can be used in paths
// and headings at any time.
std::string getComponentName(const RunContext& run) {
  const std::string file = FileManager::FileInterface::basename(run.component.getFilename()),
                    name = file.substr(0, file.rfind('.'));
  return name.empty() ? "Component" : name;
}

// May be asked for before the component's file was read, as by --help, and then parses it itself;
// that is why the run isn't const. A failure doesn't get out: the text shows ERROR for the name
// and the version instead.
std::string getVersionInfo(RunContext& run) {
  if (run.component.getVersion().empty()) try {
      parseComponentXmlFile(run);
    } catch (const std::exception&) {  // the text says so
    }
  const std::string version = run.component.getVersion();
  const bool known = !version.empty();
  return (known ? run.component.getFilename() + " - " + run.component.getName("en") : "ERROR") +
         "\n    Component Version: " + (known ? version : "ERROR") +
         "\n    Component Build: " + std::to_string(revision) + "\n    VANTLEAPI Version: " + storage_library_version;
}

// The name is the same for each run in a directory, unlike that of the verbose log.
std::string generateSummaryLogPath(const RunContext& run) {
  return join(logDirectory(run), ComponentLogger::defaultComponentLog);
}

void generateComponentLog(RunContext& run) {
  std::error_code error;
  // Only a directory named by the user is checked here. With the error code is_directory() returns
  // false instead of throwing, so a path that can't be examined is refused like a missing one.
  if (const std::string path = logDirectory(run);
      run.options.hasOpt("log-dir") && !std::filesystem::is_directory(path, error))
    throw DependencyOrToolException() << "There is no directory <" << path
                                      << "> for the logs. Create it, or name another one with --log-dir";
  FileLogStream& log = run.logger.summaryLog();
  const std::string earlier = open_log(log, &FileLogStream::reopen, generateSummaryLogPath(run),
                                       "exception while opening/writing to component log file");
  run.logger.printf(logs, "%s\n%s", log.getPath().c_str(), earlier.c_str());
  run.logger.printf(logs, "%s\n", getVersionInfo(run).c_str());
  // Logged as an absolute path, since a relative one means nothing to a reader who doesn't know
  // where the run was started.
  run.logger.printf(logs, "The package's files are looked for in %s\n",
                    std::filesystem::absolute(run.directory).c_str());
}

void generateVerboseLog(RunContext& run) {
  FileLogStream& log = run.logger.verboseLog();
  const std::string earlier = open_log(log, &FileLogStream::create, generateVerboseLogPath(run),
                                       "exception while opening/writing to verbose log file");
  run.logger.printf(engineering, "%s%s\n", FileLogStream::timestamp().c_str(), log.getPath().c_str());
  // Off while the earlier text is written again, so that it isn't stamped anew. It must be turned
  // on again below, or the entries of the rest of the run would go without a time.
  log.toggleTimestamp(false);
  run.logger.printf(engineering, "\n%s\n", earlier.c_str());
  log.toggleTimestamp(true);
  // The summary tells where to find the verbose log, whose name differs from run to run.
  run.logger.printf(summary, "Creating engineering log file at %s\n", log.getPath().c_str());
}

void collectSystemInformation(RunContext& run) {
  run.logger.printf(engineering, "OS Information:\n%s\n", SystemInterface::getKernelInfo().c_str());
}

void inventorySystemHardware(RunContext& run) {
  // Name and version come from the component's XML file, which must be parsed by now for them to
  // show.
  run.logger.printf(engineering | terminal, "%s (%s), searching...\n", run.component.getName("en").c_str(),
                    run.component.getVersion().c_str());
  asToolError("exception while building hardware inventory", [&] {
    // The storage is opened once and kept in the run; a later call only refreshes the inventory
    // through it. It is handed the address of the verbose log, so that log must stay in place as
    // long as the hardware is used.
    if (!run.hardware) {
      FileLogStream& log = run.logger.verboseLog();
      run.hardware = std::make_shared<hal::StorageApiExtension>(hal::open_storage(&log), &log);
    }
    run.system.refreshHardwareInventory(*run.hardware);
    run.logger.printf(engineering, "%s", run.system.getStorageInfo().c_str());
  });
}

}  // namespace KestroComponent
