/*
 * Declares the options of the command line, parses the words and decides whether the run goes on.
 * parseCommandLineOptions() drives it: it calls declare() first, logs the words, parses them,
 * takes over the package's directory, and leaves the rest to checkCommandLineOptions(). Help and
 * the version come back as an outcome, while a command line that can't be used ends in an
 * exception.
 */
#include "engine/installer/options.hpp"

#include "engine/installer/run_files.hpp"
#include "engine/installer/tool_error.hpp"
#include "engine/runtime/files.hpp"

namespace KestroComponent {

using enum ComponentLogger::Output;

namespace {

/// In the order of the help text. Those without a text aren't in it.
void declare(OptionParser& options) {
  // One row of the table below. A letter of 0 means that the option has only its long name. The
  // help is a std::string because the text for the log directory is put together at run time.
  struct Option {
    char letter;
    const char* name;
    OptionParser::ArgumentKind argument;
    std::string help;
  };
  using enum OptionParser::ArgumentKind;
  // The update manager always says where it wants its file.
  const OptionParser::ArgumentKind file = SystemInterface::runningFromQuarvel() ? REQUIRE_ARG : OPTIONAL_ARG;
  // 'h' and '?' are two options to the parser, not one with two names, so whoever asks for help
  // must ask for both.
  const Option table[] = {
      {'e', "rewrite", NO_ARG, "Flash device(s) even if device(s) shows up-to-date firmware"},
      {'g', "downgrade", NO_ARG, "Flash device(s) even if device(s) shows newer firmware"},
      {'f', "force", NO_ARG, "Force attempt flash of device(s) that have up-to-date or newer firmware"},
      {0, "force-ignore-bad-dev-status", NO_ARG,
       "Force attempt flash of device(s) regardless of hardware state/status"},
      {0, "force-ignore-timeouts", NO_ARG, "Allow unresponsive updates to run indefinitely"},
      {'h', "help", NO_ARG, "Alias for '?'"},
      {'?', "", NO_ARG, "Show this help dialog"},
      {'s', "silent", NO_ARG, "Suppress verbose messages to terminal, and flash all that need it without asking"},
      {'r', "reboot", NO_ARG, ""},
      {0, "version", NO_ARG, "Print version information"},
      {'d', "discovery", file, "Generate discovery XML file only"},
      {'z', "", file, "For internal use only"},
      {'k', "verbose-log", NO_ARG, "Retain verbose log file even if component completes successfully"},
      {'u', "usexml", REQUIRE_ARG, "Use the specified XML file to select which devices to flash"},
      {'b', "log-dir", REQUIRE_ARG,
       std::string("Directory to write verbose log (default ") + ComponentLogger::defaultLogDirectory + ")"},
      {0, "inventory", NO_ARG, "List all devices"},
      {'y', "source", REQUIRE_ARG, ""},
  };
  for (const auto& [letter, name, argument, help] : table) {
    if (letter)
      options.onOpt(letter, name, argument, help);
    else
      options.onOpt(name, argument, help);
  }
}

// The order decides: help goes before the version, and both go before the checks, so --help works
// even beside options that exclude each other.
OutcomeOr<RunGoesOn> checkCommandLineOptions(RunContext& run) {
  const OptionParser& options = run.options;
  if (options.hasOpt('h') || options.hasOpt('?')) {
    run.logger.printf(summary | terminal, "%s\n%s", getVersionInfo(run).c_str(), options.toStr().c_str());
    return outcomes::EarlyReturnSuccess;
  }
  if (options.hasOpt("version")) {
    run.logger.printf(summary | terminal, "\n%s\n", getVersionInfo(run).c_str());
    return outcomes::EarlyReturnSuccess;
  }
  // Shows the help text, then throws, so it doesn't return and the checks below need no branch of
  // their own. asToolError() lets this exception through unchanged.
  const auto refuse = [&](const char* why) {
    run.logger.printf(summary | terminal_errors, "%s", options.toStr().c_str());
    throw DependencyOrToolException() << why;
  };
  const bool by_file = options.hasOpt('u'), discovery = options.hasOpt('d');
  if (by_file && discovery) refuse("Component cannot be run with both --usexml AND --discovery");
  if (options.hasOpt("inventory") && (by_file || discovery))
    refuse("Component cannot be run with either --usexml OR --discovery when invoked with --inventory");
  // Looked at only when 'u' was given. A selection file that doesn't exist ends the run here,
  // before anything tries to read it.
  const std::string selection = options.getOptArg('u');
  if (by_file && !FileManager::FileInterface::exists(selection))
    throw DependencyOrToolException() << "Selection XML <" << selection << "> "
                                      << "was not found";
  return RunGoesOn();
}

}  // namespace

OutcomeOr<RunGoesOn> parseCommandLineOptions(RunContext& run, int count, const char* const* words) {
  asToolError("exception while initializing command line arguments", [&] { declare(run.options); });
  // Logged before parsing, so that the summary also has a command line that the parser rejects.
  run.logger.printf(summary, "Run with %d Command Argument(s): ", count);
  // A null word is written as an empty one, since printf must not get a null for %s.
  for (int i = 0; i < count; ++i) run.logger.printf(summary, "%s ", words[i] ? words[i] : "");
  run.logger.printf(summary, "\n\n");
  return asToolError("exception while parsing command line arguments", [&] {
    try {
      // If this fails, the user sees the help text on the terminal, and the exception goes on to
      // asToolError(), which gives it the exit code 106 unless it already is an installer exit.
      run.options.parse(count, words);
    } catch (const std::exception&) {
      run.logger.printf(terminal_errors, "%s", run.options.toStr().c_str());
      throw;
    }
    // Must come before the check: help and the version call getVersionInfo(), which may have to
    // read the component's XML file from this directory.
    if (run.options.hasOpt('y')) run.directory = run.options.getOptArg('y');
    return checkCommandLineOptions(run);
  });
}

}  // namespace KestroComponent
