// How a run, or the flash of one device, ended. What each outcome means stands in outcomes.def.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "engine/runtime/component_logger.hpp"

namespace KestroComponent {

struct ExitStatus {
  int number;
  const char* sentence;
};

/// A row of outcomes.def.
struct OutcomeKind {
  int code;
  ExitStatus exit_status;
  ComponentLogger::EventType counts_as;
  const char* sentence;
};

namespace outcomes {
#define EXIT_STATUS(name, number, sentence) inline constexpr ExitStatus exit_##name{number, sentence};
#define OUTCOME(name, code, exit_status, counts_as, sentence) \
  inline constexpr OutcomeKind name{code, exit_##exit_status, ComponentLogger::counts_as, sentence};
#include "engine/runtime/outcomes.def"
#undef EXIT_STATUS
#undef OUTCOME
}  // namespace outcomes

/// An outcome with its text. One that is returned must not be forgotten:
///
///   return Outcome(outcomes::FlashFailed) << name_of(disk) << " failed to flash ";
class [[nodiscard]] Outcome {
 public:
  /// There is none yet.
  Outcome() = default;
  Outcome(const OutcomeKind& kind) : Outcome(kind, kind.sentence) {}
  /// Where another text says more than the outcome's own.
  Outcome(const OutcomeKind& kind, std::string text) : kind_(kind), text_(std::move(text)) {}

  /// Adds to the details, which stand in a line below.
  Outcome operator<<(std::string_view detail) && {
    text_ += std::exchange(has_details_, true) ? "" : "\n\t";
    text_ += detail;
    return std::move(*this);
  }

  explicit operator bool() const { return kind_.has_value(); }
  const OutcomeKind* operator->() const { return &*kind_; }
  /// 0 as long as there is none.
  int code() const { return kind_ ? kind_->code : 0; }
  const std::string& text() const { return text_; }

  /// Keeps the worse of both. The first of equals has the word.
  void add(const Outcome& other) {
    if (other.code() > code()) *this = other;
  }
  /// Adds a line to the text.
  void remark(const std::string& line) { text_ += "\n" + line; }

 private:
  std::optional<OutcomeKind> kind_;
  std::string text_;
  bool has_details_ = false;
};

/// How a run ends in which this became of the devices of the tree, and of the drives outside it. The worst decides, so
/// a device that failed is never outweighed by others that were flashed, wait for a reboot or needed nothing.
Outcome outcome_of_run(const Outcome& devices, const Outcome& dunmar, const Outcome& pellox);

}  // namespace KestroComponent
