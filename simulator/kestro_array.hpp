// A KestroArray controller with the devices behind it.
#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <tuple>

#include "simulator/adapter.hpp"
#include "simulator/drive_packages.hpp"
#include "simulator/enclosure.hpp"
#include "simulator/firmware.hpp"
#include "simulator/logical_drive.hpp"

namespace simulator {

class KestroArray : public Adapter {
 public:
  struct PciIdentity {
    std::uint16_t vendor, device, subsystem_vendor, subsystem_device;
  };

  KestroArray(Declaration& declaration, std::uint8_t slot);

  Answer execute(const Command& command) override;
  void attach(Device& device) override;

  /// The device at an eight-byte address, all zero for the controller itself; null when none is there.
  Device* at(std::span<const std::uint8_t> lun);

  /// What the controller tells when it is asked with this opcode and index, for a test to change. All zero at first,
  /// and a healthy controller:
  ///
  ///   controller.tells<payload::CACHE_CONFIG_STATUS>(0xC1).dwStatus = 1;
  ///
  /// Of logical drives for which it has no answer it tells what it tells of the first.
  template <MadeOfBytes T>
  T& tells(std::uint8_t opcode, std::uint32_t index = 0, std::uint8_t logical_drive = 0) {
    Bytes& reply = replies_[{opcode, index, logical_drive}];
    reply.resize(std::max(reply.size(), sizeof(T)));
    return reinterpret_cast<T&>(reply.front());
  }

  /// Whether it was told to leave its own work in the background.
  bool is_paused = false;
  /// How often its driver was asked to look for new disks.
  unsigned disk_searches = 0;
  /// The devices that it was told to look at again, by number; FFFFFFFFh stands for all.
  std::vector<std::uint32_t> looked_again_at;
  /// In minutes, before it takes over firmware while it works.
  std::uint16_t activation_delay = 0;
  /// The memories of its backplanes, by their numbers on its bus.
  std::map<std::uint8_t, std::array<std::uint8_t, 256>> backplane_memories;
  /// The images that it took for parts which it flashes itself, by what names the part in the command block.
  std::map<std::uint32_t, Bytes> part_images;

  const PciIdentity& pci() const { return pci_; }
  const Firmware& firmware() const { return firmware_; }

 private:
  struct Place {
    const Enclosure* enclosure;  ///< null for a device that sits in none
    std::uint8_t bay;

    bool operator==(const Place&) const = default;
  };

  /// The declared bay, or the next free one.
  Place place_for(const Device& device) const;
  void add_connector(const std::string& connector);
  void set_up_ways_to_drives();
  Answer bmic(const Command& command);
  Answer tell(const Command& command) const;
  Answer tell_of(const LogicalDrive& drive, const Command& command) const;
  Answer change(const Command& command);
  Answer transfer_blocks(const Command& command);
  LogicalDrive* logical_drive(std::size_t number) const;
  std::uint16_t max_logical_drives() const { return max_drives_ / 4; }
  Answer identify_controller();
  Answer identify_physical_drive(std::size_t number);
  Answer inquire_specially(std::size_t number) const;
  Answer sense_bus_parameters(std::size_t index) const;
  Answer sense_erase_progress() const;
  Answer erase_drives(const Command& command);
  Answer report_physical_luns(std::uint8_t form) const;
  Answer report_logical_luns(std::uint8_t form) const;
  Answer look_again(const Command& command);
  Answer access_backplane_memory(const Command& command);
  Answer take_package(const Command& command);
  Answer collect(const Command& command);
  void tell_of_self_encryption();
  Answer pass_on(const Command& command);

  std::vector<std::string> connectors_;
  std::vector<const Enclosure*> enclosures_;
  std::vector<Place> places_;  ///< of the attached devices
  std::vector<LogicalDrive*> logical_drives_;
  std::string model_;
  std::string serial_;
  PciIdentity pci_;
  Firmware firmware_;
  const std::uint16_t max_drives_;     ///< with all else behind the controller that has a number
  std::uint8_t lists_logical_drives_;  ///< the opcode: those behind the aacraid driver have another
  bool hands_drives_on_ = false;       ///< to the host, and makes no arrays of them
  DrivePackages packages_;
  std::map<std::tuple<std::uint8_t, std::uint32_t, std::uint8_t>, Bytes> replies_;
};

}  // namespace simulator
