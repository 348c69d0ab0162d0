// How a run of the installer ends. Every run leaves by one of these, success included; the code becomes the exit status
// (quarvel_status.hpp), and the text a line of the summary.
#pragma once

#include <exception>
#include <source_location>
#include <string>
#include <utility>

#include "engine/runtime/exception.hpp"

namespace KestroComponent {

struct InstallerExitException : RuntimeExceptionBase {
  static constexpr int generic_code = 6;

  explicit InstallerExitException(std::string description = "",
                                  std::source_location place = std::source_location::current(), int code = generic_code)
      : RuntimeExceptionBase(std::move(description), place, code) {}
};

#define INSTALLER_EXIT(Name, number, text)                                                                      \
  struct Name : InstallerExitException {                                                                        \
    explicit Name(std::string description = text, std::source_location place = std::source_location::current()) \
        : InstallerExitException(std::move(description), place, number) {}                                      \
  }

INSTALLER_EXIT(SuccessWithoutReboot, 0, "NDU flashing completed successfully");
INSTALLER_EXIT(FlashNotRequiredException, 2, "");
/// Also when a discovery or an inventory is done.
INSTALLER_EXIT(NoFlashAttemptMadeException, 3, "");
/// Help or the version was printed.
INSTALLER_EXIT(EarlyReturnSuccess, 10, "");
INSTALLER_EXIT(SuccessWithReboot, 21, "Deferred flashing completed successfully");
INSTALLER_EXIT(DependencyOrToolException, 106, "");

#undef INSTALLER_EXIT

/// Does one step of the installer. Whatever unforeseen ends it becomes an internal error that names the step.
template <class Step>
decltype(auto) asToolError(const char* detail, Step&& step) {
  try {
    return std::forward<Step>(step)();
  } catch (const InstallerExitException&) {
    throw;
  } catch (const std::exception& error) {
    throw DependencyOrToolException(error.what()) << detail;
  }
}

}  // namespace KestroComponent
