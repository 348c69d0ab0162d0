#include "storage/flash/flash_choices.hpp"

namespace Operations {

using Core::CapabilityClass;
using Core::CapabilityInstance;

CapabilityClass openArgument(std::string_view name, std::string_view type) {
  return {name, type, names::ATTR_VALUE_CARDINALITY_SINGLE, names::ATTR_VALUE_ACTION_ABSOLUTE,
          names::ATTR_VALUE_INSTANCE_RANGE_OPEN};
}

Core::Capability& offerImage(Core::Capability& parent) {
  Core::Capability& image = parent.Subscribe(openArgument(names::ATTR_NAME_BUFFER_ADDRESS));
  image.Subscribe(CapabilityInstance(0));
  return image;
}

void offerImageFile(Core::Capability& parent) {
  parent.Subscribe(openArgument(names::ATTR_NAME_FIRMWARE_FILE_NAME, names::ATTR_VALUE_INSTANCE_TYPE_FILE))
      .Subscribe(CapabilityInstance("", true));
}

void offerSwitch(Core::Capability& parent, std::string_view argument, bool usual) {
  Core::Capability& choice = parent.Subscribe(CapabilityClass(argument));
  for (const bool value : {true, false}) {
    Core::AttributeSource text;
    text.PublishFlag(argument, value);
    choice.Subscribe(CapabilityInstance(text.getValueFor(argument), value == usual));
  }
}

}  // namespace Operations
