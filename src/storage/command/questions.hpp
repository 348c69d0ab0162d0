// What a RAID controller or a drive was asked, with its answers. Operations ask for themselves, each for what it needs,
// and the device hears each question once:
//
//   const auto& identify = questions.ask<IdentifyControllerTrait>(controller, run);
//   if (identify.result()) publish(identify.result()->dwTotalStructureLength);
#pragma once

#include <array>
#include <chrono>
#include <concepts>
#include <map>
#include <memory>
#include <tuple>
#include <typeindex>
#include <utility>

#include "storage/command/controller_command.hpp"

/// Whether a controller that leaves the question open counts as unwell, though the search misses nothing without it.
template <class Trait>
inline constexpr bool isAboutHealth = isOneOf<Trait, SenseFeaturePagesTrait, SenseEncryptionBootPasswordStatusTrait,
                                              SenseManagedSEDManagedmentStatusTrait>;

class Questions {
 public:
  /// The command as it ended in this re-enumeration, which sends it once more when it needs the answer. With 0, for
  /// none, it always runs again.
  template <class Trait>
  const SenseControllerCommand<Trait>& ask(BMICDevice& controller, unsigned run,
                                           const typename Trait::Address& address = {}) {
    Asked& known = asked_[key<Trait>(address)];
    if (run == 0 || known.run != run) {
      auto question = std::make_shared<SenseControllerCommand<Trait>>(address);
      Core::SysMod::Patience& patience = patienceIn(run);
      const auto send = [&] {
        if (run != 0 && patience.hasWaited()) question->SetNumMaxRetries(0);
        (*question)(controller);
        if (question->worthRepeating()) patience.stopWaiting();  // the command did that itself
        return question->ending();
      };
      constexpr std::optional<unsigned> hidden = hiddenWithout<Trait>();
      if (run == 0 || !(hidden || isAboutHealth<Trait>))
        patience.askOnce(send);
      else if (hidden == unseen::only_itself)
        patience.askAboutPart(send);
      else
        patience.ask(send);
      known = {run, std::move(question)};
    }
    return static_cast<const SenseControllerCommand<Trait>&>(*known.question);
  }

  /// What is left of it in this re-enumeration, for whoever asks the controller in another way.
  Core::SysMod::Patience& patienceIn(unsigned run) {
    if (run == 0 || std::exchange(run_, run) != run) patience_ = Core::SysMod::Patience();
    return patience_;
  }

  /// What the controller answered when it was last asked. Empty when it didn't, or never was.
  template <class Trait>
  Reply<typename Trait::Payload> last(const typename Trait::Address& address = {}) const {
    const auto known = asked_.find(key<Trait>(address));
    if (known == asked_.end() || !known->second.question) return {};
    return static_cast<const SenseControllerCommand<Trait>&>(*known->second.question).result();
  }

 private:
  using Key = std::tuple<std::type_index, std::uint32_t, std::uint16_t>;
  template <class Trait>
  static Key key(const BMICAddress& address) {
    return {typeid(Trait), address.index, address.driveNumber};
  }

  struct Asked {
    unsigned run = 0;
    std::shared_ptr<const BmicCommand> question = nullptr;
  };
  std::map<Key, Asked> asked_;
  Core::SysMod::Patience patience_;
  unsigned run_ = 0;  ///< in which it is had
};

/// The same for what a drive itself is asked. What follows the command's type are the numbers that it is made with:
///
///   questions.ask<ATAReadLogExt<WearPage>>(drive, run, 0xB6)
///
/// A drive that has let one question run out of time isn't asked more in that run.
class DriveQuestions {
 public:
  static constexpr std::uint32_t patience = 15;  ///< seconds: a drive that is well answers at once

  explicit DriveQuestions(std::chrono::seconds limit = std::chrono::seconds(patience)) : patience_(limit) {}

  template <class Query, std::integral... Numbers>
  const Query& ask(typename Query::Device& drive, unsigned run, Numbers... numbers) {
    Asked& known = asked_[{typeid(Query), {static_cast<std::uint8_t>(numbers)...}}];
    if (run == 0 || known.run != run) {
      auto question = std::make_shared<Query>(static_cast<std::uint8_t>(numbers)...);
      if constexpr (std::is_base_of_v<CacheSettings, Query>) question->PassThrough(true);
      question->SetTimeout(static_cast<std::uint32_t>(patience_.count()));
      const auto start = host::machine().steady_now();
      const bool is_asked = run == 0 || run != silent_;
      if (is_asked && !(*question)(drive) && host::machine().steady_now() - start >= patience_) silent_ = run;
      known = {run, std::move(question)};
    }
    return *static_cast<const Query*>(known.question.get());
  }

 private:
  struct Asked {
    unsigned run = 0;
    std::shared_ptr<const void> question = nullptr;
  };
  std::map<std::pair<std::type_index, std::array<std::uint8_t, 2>>, Asked> asked_;
  std::chrono::seconds patience_;
  unsigned silent_ = 0;  ///< the run in which it didn't answer
};
