// Finds an enclosure processor again that restarts: it drops off its controller meanwhile, and may come back under
// another number.
//
//   const SESPinger search(processor);  // before the restart
//   ...
//   if (search.canAsk()) search.Wait();
#pragma once

#include <optional>
#include <string>

#include "storage/flash/sep_products.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

class SESPinger {
 public:
  /// Which processor a controller tells of, and how it is reached. What the controller doesn't know is empty or 0.
  struct Place {
    Place(const payload::PHYSICAL_DRIVE_STATUS& status, bool has_paths);

    std::string product;
    std::uint64_t sasAddress;
    std::string port, activePort;
    std::uint8_t box, activeBox;
    float firmware;
  };

  explicit SESPinger(Schema::SEP& processor, const FlashProductInfo& product = {});

  /// A host bus adapter can't be asked.
  bool canAsk() const { return controller_ != nullptr; }
  /// None when the controller didn't say it.
  const std::optional<Place>& place() const { return place_; }

  /// Whether the processor is there.
  bool Ping() const;
  /// Returns when it is: after half a minute at least, and six and a half at most.
  void Wait() const;

 private:
  std::optional<Place> ask(std::uint16_t number) const;
  bool isSame(const Place& found) const;

  const FlashProductInfo product_;
  const std::uint16_t number_;  ///< before the restart
  const std::shared_ptr<Schema::ArrayController> controller_;
  const std::optional<Place> place_;
};

}  // namespace Operations
