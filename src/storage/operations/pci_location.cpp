#include "storage/operations/pci_location.hpp"

#include "base/attribute_names.hpp"
#include "base/text.hpp"

namespace Operations {

void publish_pci_location(Core::AttributeSource& adapter, std::string_view location) {
  struct Part {
    std::string_view attribute;
    std::size_t offset, length;
  };
  constexpr Part parts[] = {{names::ATTR_NAME_PCI_DOMAIN, 0, 4},
                            {names::ATTR_NAME_PCI_BUS, 4, 2},
                            {names::ATTR_NAME_PCI_DEVICE, 6, 2},
                            {names::ATTR_NAME_PCI_FUNCTION, 8, 2}};
  if (location.size() != 10) return;
  for (const auto& [attribute, offset, length] : parts) {
    const std::string_view part = location.substr(offset, length);
    const auto number = number_in<std::uint32_t>(part, 16);
    if (number && part.find_first_not_of('F') != part.npos) adapter.Publish(attribute, *number);
  }
}

}  // namespace Operations
