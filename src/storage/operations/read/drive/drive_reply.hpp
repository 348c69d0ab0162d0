// What a RAID controller told of one of its drives. The publishers turn it into the drive's attributes, each those of
// one topic:
//
//   void publishDownloadModes(const DriveReply& reply) {
//     Core::publish(reply.drive, reply.status, download_mode_rules);
//   }
#pragma once

#include "storage/operations/drive_extent.hpp"
#include "storage/operations/operation.hpp"
#include "storage/schema/physical_drive.hpp"

namespace Operations {

using DriveStatus = payload::PHYSICAL_DRIVE_STATUS;

/// How the controller numbers the kinds of disk.
enum DiskKind : std::uint8_t { sata = 1, sas = 2, nvme = 9 };

struct DriveReply {
  Schema::PhysicalDrive& drive;
  Schema::ArrayController& controller;
  const DriveStatus& status;  ///< all zero when the controller didn't answer

  bool controllerHas(std::string_view flag) const { return controller.hasAttributeAndIsTrue(flag); }
  std::string_view interface() const { return drive.getValueFor(names::ATTR_NAME_INTERFACE); }
  bool isNvmeDisk() const {
    return interface().starts_with(names::ATTR_VALUE_INTERFACE_NVME_HDD) ||
           interface().starts_with(names::ATTR_VALUE_INTERFACE_NVME_SSD);
  }
  std::uint64_t totalBlocks() const {
    return blocks_in(status.dwTotalBlocks, status.qwBIGTotalBlockCount,
                     controllerHas(names::ATTR_NAME_GREATER_THAN_2TIB_PHYSICAL_DRIVES_SUPPORTED));
  }
};

}  // namespace Operations
