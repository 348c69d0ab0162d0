#include "storage/flash/image_transfer.hpp"

#include <algorithm>
#include <limits>

#include "storage/flash/flash_choices.hpp"

namespace Operations {

using namespace names;

host::ConstBytes image_in(const Core::DeviceOperation& operation, Core::OperationReturn& result) {
  constexpr std::size_t any_length = std::numeric_limits<std::size_t>::max();  // the commands have limits of their own
  if (operation.hasArgument(ATTR_NAME_BUFFER_ADDRESS)) return ImageArgument(operation, result, any_length).bytes();
  result.Fail(ATTR_VALUE_STATUS_ARGUMENT_MISSING, {{ATTR_NAME_ARGUMENT_NAME, ATTR_NAME_BUFFER_ADDRESS}});
  return {};
}

ImageTransfer::ImageTransfer(const Core::DeviceOperation& operation, const ImageCommands& commands,
                             std::optional<std::uint8_t> usual_mode, std::uint32_t usual_piece,
                             Core::OperationReturn& result)
    : commands_(commands),
      mode_(number_argument(operation, commands.mode, usual_mode, result)),
      piece_size_(number_argument<std::uint32_t>(operation, commands.piece_size, usual_piece, result)) {
  const auto mode = std::ranges::find(commands.modes, mode_, &ImageMode::number);
  if (mode == commands.modes.end())
    result.Fail(ATTR_VALUE_STATUS_ARGUMENT_INVALID);
  else if (piece_size_ == 0 && !mode->at_once)
    result.Fail(ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{ATTR_NAME_ARGUMENT_NAME, commands.piece_size}});
  else if (mode_ != activate)
    image_ = image_in(operation, result);
}

void offer_mode(Core::Capability& modes, const ImageCommands& commands, const ImageMode& mode, bool is_usual,
                std::uint32_t usual_piece, std::uint32_t longest_piece, std::uint32_t longest_image) {
  Core::Capability& choice = modes.Subscribe(Core::CapabilityInstance(mode.number, is_usual, is_usual));
  if (mode.number == activate) return;
  if (!mode.at_once) {
    Core::Capability& piece = choice.Subscribe(openArgument(commands.piece_size));
    piece.Receive(ATTR_NAME_MAXIMUM_VALUE, longest_piece);
    piece.Subscribe(Core::CapabilityInstance(usual_piece, true, true));
  }
  offerImage(choice).Receive(ATTR_NAME_MAXIMUM_VALUE, longest_image);
}

}  // namespace Operations
