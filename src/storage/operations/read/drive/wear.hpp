// How far a solid-state drive is worn: the controller tells it, or the drive itself.
#pragma once

#include <optional>

#include "storage/schema/asked_drive.hpp"

namespace Operations {

struct Wear {
  double percentUsed = 0;  ///< of what the drive was made to endure; can go on beyond 100
  std::uint64_t hours = 0;
};

// What the drive tells of it, a SAS drive in its log pages and a SATA drive in its statistics. They publish it, too.
// Nothing when it doesn't say how far it is worn.
std::optional<Wear> readLogPageWear(Schema::AskedDrive& drive);
std::optional<Wear> readStatisticsWear(Schema::AskedDrive& drive);

/// How long the drive lasts when it goes on as it did so far. Publishes nothing unless both numbers are known.
void publishWearout(Core::Device& drive, const Wear& wear);

}  // namespace Operations
