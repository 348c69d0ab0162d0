/*
 * Copies an identify reply and zeroes two later flag words in the copy, unless the reply is marked
 * as extended and its stated length reaches beyond the word's offset. The argument stays
 * untouched.
 */
#include "storage/operations/read/controller/controller_replies.hpp"

namespace Operations {

Identify ControllerReplies::known_part_of(const Identify& identify) {
  Identify known = identify;
  const bool extended = Core::bit<&Identify::dwYetMoreControllerFlags, 20>(identify);
  const auto keep_if_filled_in = [&](auto& word, std::size_t offset) {
    if (!extended || identify.dwFixedStructureLength <= offset) word = {};
  };
  keep_if_filled_in(known.dwEvenMoreControllerFlags, offsetof(Identify, dwEvenMoreControllerFlags));
  keep_if_filled_in(known.dwExtraControllerFlags, offsetof(Identify, dwExtraControllerFlags));
  return known;
}

}  // namespace Operations
