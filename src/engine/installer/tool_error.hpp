// The failure of something that a run needs: it ends the run.
#pragma once

#include <exception>
#include <string>
#include <utility>

#include "engine/runtime/exception.hpp"

namespace KestroComponent {

struct DependencyOrToolException : RuntimeExceptionBase {
  explicit DependencyOrToolException(std::string description = "",
                                     std::source_location place = std::source_location::current())
      : RuntimeExceptionBase(std::move(description), place) {}
};

/// Does one step of the installer. Whatever unforeseen ends it becomes a failure that names the step.
template <class Step>
decltype(auto) asToolError(const char* detail, Step&& step) {
  try {
    return std::forward<Step>(step)();
  } catch (const DependencyOrToolException&) {
    throw;
  } catch (const RuntimeExceptionBase& error) {
    throw DependencyOrToolException(error.getMessage()) << detail;  // what() may begin with a place in the sources
  } catch (const std::exception& error) {
    throw DependencyOrToolException(error.what()) << detail;
  }
}

}  // namespace KestroComponent
