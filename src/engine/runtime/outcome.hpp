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
  Outcome(const OutcomeKind& kind) : Outcome(kind, kind.sentence) {}
  /// Where another text says more than the outcome's own.
  Outcome(const OutcomeKind& kind, std::string text) : kind_(kind), text_(std::move(text)) {}

  /// Adds to the details, which stand in a line below.
  Outcome operator<<(std::string_view detail) && {
    text_ += std::exchange(has_details_, true) ? "" : before_details;
    text_ += detail;
    return std::move(*this);
  }

  const OutcomeKind* operator->() const { return &kind_; }
  int code() const { return kind_.code; }
  const std::string& text() const { return text_; }
  /// The details alone, or the outcome's own text where there are none.
  std::string_view reason() const {
    const std::size_t details = text_.find(before_details);
    return std::string_view(text_).substr(details == text_.npos ? 0 : details + before_details.size());
  }

  /// Whether a run that ends so calls all devices up to date, or newer.
  bool says_nothing_was_needed() const {
    const int status = kind_.exit_status.number;
    return status == outcomes::exit_up_to_date.number || status == outcomes::exit_not_attempted.number;
  }

  /// Keeps the worse of both. The first of equals has the word. The worst of several begins as NothingToFlash.
  void add(const Outcome& other) {
    if (other.code() > code()) *this = other;
  }
  /// Adds a line to the text.
  void remark(const std::string& line) { text_ += "\n" + line; }

 private:
  static constexpr std::string_view before_details = "\n\t";

  OutcomeKind kind_;
  std::string text_;
  bool has_details_ = false;
};

/// The remark on a failure whose last command, or whose undoing, nobody confirmed.
inline constexpr const char* new_firmware_may_wait =
    "New firmware may be waiting all the same: then the next reboot activates it";

// What a step can answer in place of an outcome.
struct MayBeFlashed {};   ///< a check has nothing against the device
struct TryAnotherWay {};  ///< one way to flash a drive didn't do
struct RunGoesOn {};      ///< a phase of the run doesn't end it

/// An outcome, or the one other answer that its caller acts on. Neither is the default, so each is written out:
///
///   OutcomeOr<MayBeFlashed> check(const Disk& disk) {
///     if (disk.isOk()) return MayBeFlashed();
///     return Outcome(outcomes::FlashNotAllowed) << name_of(disk) << " isn't well";
///   }
///   if (const auto refusal = check(disk)) return *refusal;
template <class Answer>
class [[nodiscard]] OutcomeOr {
 public:
  OutcomeOr(Answer) {}
  OutcomeOr(Outcome outcome) : outcome_(std::move(outcome)) {}
  OutcomeOr(const OutcomeKind& kind) : outcome_(kind) {}

  explicit operator bool() const { return outcome_.has_value(); }
  /// Throws when there is none.
  const Outcome& operator*() const { return outcome_.value(); }
  const Outcome* operator->() const { return &**this; }

 private:
  std::optional<Outcome> outcome_;
};

/// How a run ends in which this became of the devices of the tree, and of the drives outside it. The worst decides, so
/// a device that failed is never outweighed by others that were flashed, wait for a reboot or needed nothing.
Outcome outcome_of_run(const Outcome& devices, const Outcome& dunmar, const Outcome& pellox);

}  // namespace KestroComponent
