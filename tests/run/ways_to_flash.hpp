// The ways in which what hangs on a controller can get its firmware, and whole runs that use one.
#pragma once

#include <algorithm>
#include <string_view>

#include "engine/hal/system_interface.hpp"
#include "simulator/firmware.hpp"
#include "tests/run/drive_package.hpp"

struct Way {
  const char *controller, *device;
  bool by_package, at_once;

  /// For the update manager drives also flash themselves that take long, or wait for a reset.
  bool takes_package() const {
    return by_package && (SystemInterface::isOnline() || !std::string_view(controller).ends_with("=direct"));
  }
  /// No NVMe drive is asked whether it runs the new firmware already, and so the run speaks of a reboot.
  bool runs_at_once() const { return at_once || std::string_view(device) == "nvme-drive"; }
  bool has_controller() const { return std::string_view(controller).starts_with("controller"); }
  std::string kind() const { return std::string(device).substr(0, std::string_view(device).find(' ')); }

  friend std::ostream& operator<<(std::ostream& stream, const Way& way) {
    const std::string_view controller = way.controller;
    return stream << controller.substr(0, controller.find('\n')) << ", " << way.device;
  }
};

constexpr const char *sas = "sas-drive", *late_sas = "sas-drive activation=by-reset", *sata = "sata-drive",
                     *nvme = "nvme-drive";

inline constexpr Way ways[] = {
    {"controller", sas, true, false},
    {"controller", late_sas, true, false},
    {"controller", sata, true, false},
    {"controller drive-firmware=at-once", sas, true, true},
    {"controller drive-firmware=at-once", late_sas, true, true},
    {"controller drive-firmware=at-once", sata, true, true},
    {"controller drive-firmware=direct", sas, false, true},
    {"controller drive-firmware=direct", "sas-drive queued=SA00", false, true},  // that would undo the flash
    {"controller drive-firmware=direct", late_sas, true, false},
    {"controller drive-firmware=direct", sata, false, true},
    {"controller mode=hba", sas, false, true},
    {"controller mode=hba", late_sas, false, false},  // no SATA drive waits for a reboot by itself
    {"controller mode=hba", sata, false, true},
    {"controller\nenclosure", "enclosure-processor", false, false},
    {"controller driver=aacraid", sas, true, false},
    {"controller driver=aacraid mode=hba", sas, false, true},
    {"host-bus-adapter", sas, false, true},
    {"host-bus-adapter", late_sas, false, false},
    {"host-bus-adapter", sata, false, true},
    {"host-bus-adapter\nexpander", "enclosure-processor", false, false},
    {"host-bus-adapter\nexpander\nenclosure-processor", sas, false, true},
    {"", nvme, false, false},
    {"", "nvme-drive activation=by-reset", false, false},
};

class FlashInOneWay : public DrivePackage {
 protected:
  explicit FlashInOneWay(const Way& chosen) : DrivePackage(chosen.kind()), way(chosen) {}

  /// Puts an image of that size in place of the package's.
  void resize_image(std::size_t size) const { replace_image(simulator::firmware_image(way.kind(), after, size)); }
  void replace_image(const simulator::Bytes& image) const {
    for (const auto& file : std::filesystem::directory_iterator(folder.path()))
      if (file.path().extension() == ".bin")
        std::ofstream(file.path(), std::ios::binary)
            .write(reinterpret_cast<const char*>(image.data()), std::ssize(image));
  }
  simulator::Firmware firmware(const Machine& machine) const {
    return {machine->device(way.kind()).declaration(), before, std::string_view::npos};
  }

  bool says_that_firmware_may_wait() const {
    return output.find("New firmware may be waiting all the same") != std::string::npos ||
           output.find("Don't reboot the host yet") != std::string::npos;
  }

  const Way way;
  const char* const before = versions().before;
  const char* const after = versions().after;

 private:
  struct Versions {
    std::string_view kind;
    const char *before, *after;
  };
  const Versions& versions() const {
    static constexpr Versions all[] = {
        {sas, "SA01", "SA02"}, {sata, "SB01", "SB02"}, {nvme, "SN01", "SN02"}, {"enclosure-processor", "1.00", "2.00"}};
    return *std::ranges::find(all, way.kind(), &Versions::kind);
  }
};
