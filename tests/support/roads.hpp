// The ways by which commands reach simulated devices, one for each kind of driver.
#pragma once

#include "tests/support/device_handle.hpp"

inline constexpr std::string_view controller_address = "CISS:0000000000000000";
inline constexpr std::string_view first_drive = "CISS:0000000000000001", second_drive = "CISS:0000000000000101";

using Core::SysMod::Protocol;

/// A way to a device: what the host has, and what discovery says of the device.
struct Road {
  std::string adapter;
  Protocol protocol;
  std::string node;
  std::string missing_node;
  std::string sas_drive;
  std::string sata_drive;
  std::string controller{controller_address};  ///< its address on this road

  std::string to(std::string_view address, const std::string& type = "PHYSICAL_DRIVE") const {
    return device_handle(protocol, node, address == controller_address ? controller : std::string(address), type,
                         controller);
  }
};

inline std::vector<Road> roads_to_controllers() {
  const std::string sas(first_drive), sata(second_drive);
  return {{"controller", Protocol::ESXnQNKA, "0", "1", sas, sata},
          {"controller driver=native-pqi", Protocol::ESXnPQI, "0", "1", sas, sata},
          {"controller driver=legacy", Protocol::CISS, "/dev/qnka0", "/dev/qnka1", sas, sata},
          {"controller driver=block-scsi", Protocol::CISS, "/dev/bsg/qnka0", "/dev/bsg/qnka1", sas, sata},
          {"controller driver=aacraid", Protocol::SIS, "/dev/aac0", "/dev/aac1", sas, sata, "SCSI:2:7:1"}};
}

inline std::vector<Road> all_roads() {
  auto roads = roads_to_controllers();
  roads.push_back({"host-bus-adapter", Protocol::CSMI, "/dev/mpt2ctl:0", "/dev/mpt2ctl:1", "CSMI:0:5000510000000002",
                   "CSMI:1:5000510000000003"});
  return roads;
}
