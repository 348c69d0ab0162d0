// What a RAID controller told of itself in one read. The publishers turn it into attributes, each those of one topic:
//
//   void publishNVMEInfo(const ControllerReplies& replies) {
//     const auto page = replies.page<payload::SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1>();
//     replies.controller.PublishFlag(names::ATTR_NAME_CONTROLLER_SUPPORTS_NVME, page.bNVMeFlags & 1);
//     ...
//
// New controllers tell what they can do in feature pages, older ones by flags in the identify reply. `supports` asks
// where the answer stands; several flags of one page are rows of FeatureFlag.
#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "storage/core/operation_return.hpp"
#include "storage/core/publisher.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

using Identify = payload::IDENTIFY_CONTROLLER;

inline constexpr std::initializer_list<std::string_view> newFamilies = {
    names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_OKRALUN, names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ZANTRO,
    names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TELMIRA, names::ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_CRENSHOLM};

struct ControllerReplies {
  ControllerReplies(Schema::ArrayController& device, Reply<Identify> reply)
      : controller(device), identifyReply(std::move(reply)) {}
  ControllerReplies(const ControllerReplies&) = delete;

  Schema::ArrayController& controller;
  const Reply<Identify> identifyReply;
  const Identify& identify = *identifyReply;
  /// The same with zeros in the flag words that the controller's firmware is too old to fill in.
  const Identify known = known_part();

  /// Fails when a question stays open on whose answer it depends whether the controller may be changed. Such a
  /// controller is read to its end all the same.
  mutable Core::OperationReturn fitness{};
  void require(std::string_view question, const Core::OperationReturn& answer) const {
    if (!fitness || answer) return;
    fitness = answer;
    fitness.Publish(names::ATTR_NAME_COMMAND_NAME, question);
  }

  bool senseFeatureSupported = known.dwEvenMoreControllerFlags >> 31;
  Schema::SenseFeature senseFeature{};  ///< all zero when it isn't supported

  template <MadeOfBytes Page>
  Page page() const {
    return Schema::getSenseFeaturePage<Page>(senseFeature);
  }

  /// `supports(bit<&Page::bFlags, 3>, bit<&Identify::dwYetMoreControllerFlags, 26>)`
  template <MadeOfBytes Page>
  bool supports(bool (*inPage)(const Page&), bool (*inIdentify)(const Identify&)) const {
    return senseFeatureSupported ? inPage(page<Page>()) : inIdentify(known);
  }

  /// Whether the controller's firmware fills in the identify reply up to this member.
  bool reaches(std::size_t offset) const { return identify.dwFixedStructureLength > offset; }
  /// The same for a flag word or mode that came later.
  bool knows(std::size_t offset) const {
    return Core::bit<&Identify::dwYetMoreControllerFlags, 20>(identify) && reaches(offset);
  }
  bool isOfFamily(std::initializer_list<std::string_view> families) const {
    return std::ranges::count(families, controller.getValueFor(names::ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY)) != 0;
  }
  unsigned logicalDriveCount() const { return Schema::logicalDriveCount(identify); }

 private:
  Identify known_part() const {
    Identify part = identify;
    if (!knows(offsetof(Identify, dwEvenMoreControllerFlags))) part.dwEvenMoreControllerFlags = 0;
    if (!knows(offsetof(Identify, dwExtraControllerFlags))) part.dwExtraControllerFlags = 0;
    return part;
  }
};

/// For a flag that a controller with feature pages, or one without, never has. Others are Core::bit<Member, Bit>.
template <class Record>
bool never(const Record&) {
  return false;
}

template <MadeOfBytes Page>
struct FeatureFlag {
  std::string_view attribute;
  bool (*inPage)(const Page&);
  bool (*inIdentify)(const Identify&) = nullptr;  ///< without it the attribute stays as it was
};

template <class Page, std::size_t Count>
void publish(const ControllerReplies& replies, const FeatureFlag<Page> (&flags)[Count]) {
  const Page page = replies.page<Page>();
  for (const FeatureFlag<Page>& flag : flags) {
    if (replies.senseFeatureSupported)
      replies.controller.PublishFlag(flag.attribute, flag.inPage(page));
    else if (flag.inIdentify)
      replies.controller.PublishFlag(flag.attribute, flag.inIdentify(replies.known));
  }
}

}  // namespace Operations
