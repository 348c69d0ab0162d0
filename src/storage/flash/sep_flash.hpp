// New firmware for one enclosure processor: the download, the change to it, and the search for the processor then.
//
//   SEPFlash flash(processor, *lookupFlashInfo(processor), image);
//   flash.Flash();
//   if (flash.canPerformReset() && flash.Reset()) flash.search.Wait();
//   return flash.result;
#pragma once

#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/sep_search.hpp"

namespace Operations {

class SEPFlash {
 public:
  /// All but the image are kept alive by the tree that the caller works on; the image isn't copied.
  SEPFlash(Schema::SEP& processor, const FlashProductInfo& product, host::ConstBytes image);

  /// Others can be flashed at the same time, by other threads.
  void Flash();
  /// Whether the processor, as it took its firmware, may be told to run it.
  bool canPerformReset() const;
  /// Tells it. Returns whether it restarts now and can be looked for: a host bus adapter can't be asked.
  bool Reset();

  const SESPinger search;
  Core::OperationReturn result;

 private:
  void log(const char* step, unsigned mode) const;

  Schema::SEP& processor_;
  const FlashProductInfo& product_;
  const host::ConstBytes image_;
  std::optional<ActivityPause> pause_;  ///< behind a host bus adapter
};

}  // namespace Operations
