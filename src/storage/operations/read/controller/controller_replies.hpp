// What a RAID controller told of itself in one read. The publishers turn it into attributes, each those of one topic:
//
//   void publishNVMEInfo(const ControllerReplies& replies) {
//     const auto page = replies.page<payload::SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1>();
//     replies.controller.PublishFlag(names::ATTR_NAME_CONTROLLER_SUPPORTS_NVME, page.bNVMeFlags & 1);
//     ...
//
// New controllers tell what they can do in feature pages, older ones by flags in the identify reply. What both tell is
// a row of FeatureFlag.
#pragma once

#include <cstddef>
#include <string_view>

#include "storage/core/publisher.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

using Identify = payload::IDENTIFY_CONTROLLER;

struct ControllerReplies {
  ControllerReplies(Schema::ArrayController& device, const Identify& identity)
      : controller(device), identify(identity) {}

  Schema::ArrayController& controller;
  const Identify identify;
  /// The same with zeros in the flag words that the controller's firmware is too old to fill in.
  const Identify known = known_part_of(identify);

  bool senseFeatureSupported = known.dwEvenMoreControllerFlags >> 31;
  Schema::SenseFeature senseFeature{};  ///< all zero when it isn't supported

  template <MadeOfBytes Page>
  Page page() const {
    return Schema::getSenseFeaturePage<Page>(senseFeature);
  }

 private:
  static Identify known_part_of(const Identify& identify);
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
