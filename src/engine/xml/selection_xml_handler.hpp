// The selection file: the discovery file after somebody decided which of its devices to flash, and when.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <iterator>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/hal/flash_device.hpp"
#include "engine/xml/xml_handler_base.hpp"

namespace KestroComponent {

struct UserOption {
  static constexpr const char* xmlPathToUserOptions = "user_options";

  std::string name;
  std::string value;

  /// Adds the option to the element of all options.
  void generate(Xml::XmlHandlerElement& parent) const;
};

class SelectionXmlHandler : public Xml::XmlHandlerBase {
 public:
  FW_EXCEPTION(MissingSelectionDeviceException, RuntimeExceptionBase, "Error: selected device was not found");

  std::vector<UserOption> getOptions() const;

  /// What to add where a selected device is no candidate, by the devices' identities.
  std::map<std::string, std::string> reasons;

  /// Those of the candidates that the file selects. Each gets the file's flash type if it supports that. Throws when
  /// the file selects a device that is no candidate.
  hal::FlashDevices filter(const hal::FlashDevices& candidates) const;

  /// The same for the candidates behind MegaRAID controllers (DunmarDrive) or behind the Marvell boot controller
  /// (PelloxDrive), in the order of the file.
  template <class Drive>
  std::vector<Drive> filter(const std::vector<Drive>& candidates) const {
    std::vector<Drive> selected;
    for_each_selected(Drive::kind, [&](const Xml::XmlHandlerElement&, const std::string& id) {
      const auto is_named = [&](const Drive& drive) { return Xml::legible(drive.getXmlDeviceID()) == id; };
      std::set<std::string> named;  // one drive can be a candidate more than once
      for (const Drive& drive : candidates)
        if (is_named(drive)) named.insert(drive.address());
      if (named.size() == 1 && std::ranges::none_of(selected, is_named))
        std::ranges::copy_if(candidates, std::back_inserter(selected), is_named);
      return named.size();
    });
    return selected;
  }

 private:
  /// Returns how many devices have the identity.
  using Select = std::function<std::size_t(const Xml::XmlHandlerElement& entry, const std::string& id)>;

  void check() const override;
  /// Calls `select` for the entries to flash of one kind, and throws when it finds no device or more than one.
  void for_each_selected(std::string_view kind, const Select& select) const;
};

}  // namespace KestroComponent
