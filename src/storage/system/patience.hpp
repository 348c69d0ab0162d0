// How the search for devices asks what it can't do without: again, where that can help.
//
//   Patience patience;
//   if (patience.ask([&] { return ending_of(send(request), request); }) != Ending::answered) search_gaps::add(...);
#pragma once

#include <chrono>
#include <cstdint>

#include "base/requests.hpp"
#include "base/sense_data.hpp"
#include "host/host.hpp"

namespace Core::SysMod {

enum class Ending {
  answered,  ///< also that the device doesn't know the question, or that nobody is there
  failed,
  not_ready,  ///< the device wants to be asked later
  has_news,   ///< it told in place of an answer that it has been reset, or the like
  doubtful,   ///< its answer seems to lack something. The second one counts as it is: some devices are like that
  out_of_time,
};

/// Of a question that didn't bring what it asked for.
Ending ending_of(std::int32_t error, std::uint16_t commandStatus, std::uint8_t scsiStatus, const SenseData& sense);
Ending ending_of(bool sent, const Interface::SysMod::Command::Outcome& outcome);
/// Of one to a driver, which returns an error number.
inline Ending ending_of(int error) { return error == 0 ? Ending::answered : ending_of(error, 0, 0, {}); }

/// With one device, for as long as it is looked at.
class Patience {
 public:
  /// A question that takes so long before it fails has run out of time, whatever its driver says.
  explicit Patience(std::chrono::microseconds limit = std::chrono::seconds(15)) : limit_(limit) {}

  /// `send` returns an Ending. A question that fails is sent once more, and so is the first one that runs out of time:
  /// any answer can get lost. A device that isn't ready is waited for, one that has news to tell first or whose answer
  /// is doubtful is asked again, and one that let two questions run out of time isn't asked any more.
  template <class Send>
  Ending ask(Send&& send) {
    int news = 0, doubts = 0;
    for (bool is_repeated = false;;) {
      const unsigned silences = silences_;
      const Ending ending = sendTimed(send);
      if (ending == Ending::not_ready && wait()) continue;
      if (ending == Ending::has_news && news++ < mostNews) continue;
      if (ending == Ending::doubtful && doubts++ == 0) continue;
      const bool may_be_lost = ending == Ending::failed || (ending == Ending::out_of_time && silences == 0);
      if (is_repeated || !may_be_lost) return ending == Ending::doubtful ? Ending::answered : ending;
      is_repeated = true;
      silences_ = silences;
    }
  }
  /// The same about a part of the device. However long that takes, the device itself isn't silent for it.
  template <class Send>
  Ending askAboutPart(Send&& send) {
    const unsigned silences = silences_;
    const Ending ending = ask(send);
    silences_ = silences;
    return ending;
  }
  /// For a detail, which isn't worth a second time.
  template <class Send>
  Ending askOnce(Send&& send) {
    return isOver() ? Ending::out_of_time : send();
  }

  /// Whether the device isn't asked any more.
  bool isOver() const { return silences_ >= mostSilences; }
  /// Whether the device has been waited for long enough.
  bool hasWaited() const { return hasWaited_; }
  void stopWaiting() { hasWaited_ = true; }

  /// That a device may have to tell, each in place of an answer. After a boot it has two to four.
  static constexpr int mostNews = 8;

  /// Another search for devices begins. In each no more than two minutes are spent on waiting.
  static void beginSearch();

 private:
  template <class Send>
  Ending sendTimed(Send&& send) {
    if (isOver()) return Ending::out_of_time;
    const auto start = host::machine().steady_now();
    Ending ending = send();
    if (ending == Ending::failed && host::machine().steady_now() - start >= limit_) ending = Ending::out_of_time;
    silences_ += ending == Ending::out_of_time;
    return ending;
  }
  bool wait();

  static constexpr unsigned mostSilences = 2;
  std::chrono::microseconds limit_;
  unsigned silences_ = 0;
  bool hasWaited_ = false;
};

}  // namespace Core::SysMod
