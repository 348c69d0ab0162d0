// The logical drives of an array controller, as it lists them: each has a handle by which SCSI commands reach it.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "storage/system/patience.hpp"

class LogicalDeviceIterator {
 public:
  LogicalDeviceIterator() = default;
  /// Asks the controller. One that doesn't answer has no devices. Those of one board give the identifiers of other
  /// storage's volumes with the bytes of each word in reverse.
  LogicalDeviceIterator(const std::string& controller, Core::SysMod::Patience& patience,
                        std::string_view reversing_board = known_board());

  /// Volumes of other storage, which the controller only passes on, in its order.
  const std::vector<std::string>& external() const { return external_; }

  /// The logical drive with this number. One that the controller doesn't list takes controller commands only.
  std::string find(std::uint16_t number) const;

 private:
  static std::string_view known_board();

  std::string controller_;
  std::vector<std::string> external_;
  std::map<std::uint16_t, std::string> by_number_;
};
