// What the update manager is told of a run: one of its own codes, each with a sentence.
#pragma once

#include <string>

#include "engine/runtime/exception.hpp"

namespace KestroComponent {

class QuarvelStatus {
 public:
  FW_EXCEPTION(UnknownExitStatusException, RuntimeExceptionBase,
               "The exit status cannot be mapped to any known Quarvel status");

  /// The update manager's code for the status that a run ended with.
  static int get(int code);
  /// The sentence for one of the update manager's codes.
  static std::string strError(int code);
};

}  // namespace KestroComponent
