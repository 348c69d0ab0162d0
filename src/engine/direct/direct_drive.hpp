// Drives that the engine's tree of devices doesn't know: those behind MegaRAID controllers, and the NVMe drives behind
// the Marvell boot controller. They are plain records, copied freely; whoever finds, chooses or flashes them fills them
// in.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "base/attribute_names.hpp"

struct DirectDrive {
  std::string model;
  std::string tree_model;  ///< as the tree of devices has the model of such a drive, which TASK.xml may name
  std::string serial_number;
  std::string firmware;            ///< what the drive runs
  std::string component_firmware;  ///< what the package has for it
  std::string action;              ///< what flashing would do: "upgrade", "downgrade" or "rewrite"

  virtual ~DirectDrive() = default;

  /// The drive's name for a person.
  virtual std::string title() const = 0;
  /// The drive and its controller in the discovery file. The first two letters tell the kind of drive.
  virtual std::string getXmlDeviceID() const = 0;
  virtual std::string getXmlCtrlID() const = 0;
  /// Where firmware for the drive is sent. It tells apart drives that look the same in the file.
  virtual std::string address() const = 0;
  /// A value of names::ATTR_NAME_INTERFACE.
  virtual std::string_view interface() const = 0;
  /// Why the drive must not be flashed now. Empty as far as is known.
  virtual std::string fault() const { return {}; }
  /// What tells its controller from all others. Empty where nobody remembers anything of that.
  virtual std::string controller_key() const { return {}; }
  /// The arrays that may lack it while it restarts.
  virtual std::set<std::string> arrays() const { return {}; }
  /// Whether new firmware runs at once, and not only after a reboot.
  virtual bool runs_at_once() const = 0;
  /// The drive for a log, a line for each thing that is known of it.
  virtual std::string getDrivedata() const = 0;

  /// Two ways to write which firmware takes the place of which.
  std::string FWto() const { return " " + firmware + " -> " + component_firmware + " "; }
  std::string FWto1() const { return "Current firmware, " + firmware + " flashing to " + component_firmware; }

  bool runs_component_firmware() const;
  /// Sets the action by both firmware versions.
  void generateAction();

 protected:
  /// The title, and a line for each name and value. One whose name is empty is left out.
  std::string listing(std::initializer_list<std::pair<const char*, std::string>> lines) const;
};

struct DunmarController {
  std::uint32_t id = 0;  ///< as the MegaRAID driver numbers them
  int pci_slot = 0;
  std::string model;
  std::string serial_number;
  std::string health{names::ATTR_VALUE_STATUS_OPTIMAL};
  bool has_healthy_arrays = true;  ///< as far as is known
  std::string driver_name;
  std::string driver_version;
};

/// A drive behind a MegaRAID controller.
struct DunmarDrive : DirectDrive {
  static constexpr std::string_view kind = "MC";

  DunmarController controller;
  std::uint16_t slot = 0;
  std::uint16_t device_id = 0;
  std::uint16_t enclosure_id = 0;
  bool activates_without_reset = false;  ///< known of NVMe drives only
  std::string wwid;
  std::string state = "Unknown";
  std::string size = "0";  ///< in MiB
  std::string interface_type;

  /// "0:252:4"
  std::string getid() const;
  std::string getDrivedata() const override;
  std::string title() const override;
  std::string getXmlDeviceID() const override { return getXmlCtrlID() + ",PD:" + getid(); }
  std::string getXmlCtrlID() const override { return std::string(kind) + ":" + controller.serial_number; }
  std::string address() const override { return std::to_string(controller.id) + ":" + std::to_string(device_id); }
  std::string_view interface() const override { return interface_type; }
  /// A drive of an array isn't flashed while any array of its controller lacks one.
  std::string fault() const override;
  /// As its controller sees it.
  bool has_failed() const;
  bool is_in_array() const;
  /// Nobody knows which drives behind a controller share an array.
  std::set<std::string> arrays() const override;
  /// Not every controller has a serial number.
  std::string controller_key() const override { return std::string(kind) + std::to_string(controller.id); }
  bool runs_at_once() const override { return true; }
};

/// The Marvell boot controller.
struct PelloxController {
  std::string name = "QNV NVMe Controller - NVMe";
  std::string firmware = "0.0.0.0";
  std::string slot = "0";

  /// Takes what the controller's tool tells of it.
  explicit PelloxController(std::string_view text);
};

/// An NVMe drive behind the Marvell boot controller.
struct PelloxDrive : DirectDrive {
  static constexpr std::string_view kind = "NC";
  static constexpr std::string_view interface_type = names::ATTR_VALUE_INTERFACE_NVME_SSD;

  std::string id;  ///< as the controller's tool numbers them
  std::string size;
  std::string slot;
  std::string status;
  std::string assigned;
  std::string critical_warning;
  std::string slot_count = "0";  ///< of the slots for firmware
  std::string active_slot;       ///< a digit; empty where the tool doesn't tell
  std::string next_active_slot;

  /// Takes what the tool tells of a drive, and of its slots for firmware.
  explicit PelloxDrive(std::string_view text, std::string_view slots = "");

  std::string getDrivedata() const override;

  /// What stands behind the first colon of the first line that has the key anywhere; nothing when there is no such
  /// line.
  static std::string findValue(std::string_view text, std::string_view key);

  std::string title() const override { return "Drive:" + serial_number + " in Slot " + slot; }
  std::string getXmlDeviceID() const override { return std::string(kind) + ":" + serial_number; }
  std::string getXmlCtrlID() const override { return "NVME Adaptor:" + serial_number; }
  std::string address() const override { return id; }
  std::string_view interface() const override { return interface_type; }
  bool runs_at_once() const override { return false; }
};
