// New firmware for one enclosure processor: the download, the change to it, and the search for the processor, which
// drops off its controller meanwhile and may come back under another number.
//
//   SEPFlash flash(processor, *lookupFlashInfo(processor), image);
//   flash.Flash();
//   if (flash.canPerformReset() && flash.Reset())
//     while (!flash.Ping()) Sleep(15'000);
//   return flash.result;
#pragma once

#include <string>

#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/sep_products.hpp"
#include "storage/schema/array_controller.hpp"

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
  /// Whether the processor is there again.
  bool Ping() const;

  Core::OperationReturn result;

 private:
  /// Which processor a controller tells of, and how it is reached. What the controller doesn't know is empty or 0.
  struct Place {
    Place(const payload::PHYSICAL_DRIVE_STATUS& status, bool has_paths);

    std::string product;
    std::uint64_t sasAddress;
    std::string port, activePort;
    std::uint8_t box, activeBox;
    float firmware;
  };
  /// None without an answer.
  std::optional<Place> ask(std::uint16_t number) const;
  bool isSame(const Place& found) const;
  void log(const char* step, char mode) const;

  Schema::SEP& processor_;
  const FlashProductInfo& product_;
  const host::ConstBytes image_;
  const std::shared_ptr<Schema::ArrayController> controller_;
  const std::optional<Place> place_;
  std::optional<ActivityPause> pause_;  ///< behind a host bus adapter
};

}  // namespace Operations
