// Whether a RAID controller makes arrays of its drives or passes them on, now and after the next reboot.
#include <algorithm>

#include "storage/operations/ports.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_flag;
using Core::bit;
using Parameters = payload::CONTROLLER_PARAMETERS;

// These are read from the known part of the reply, so the two flags in dwExtraControllerFlags are
// false when the firmware is too old to fill that word in.
constexpr Core::Rule<Identify> support[] = {
    {names::ATTR_NAME_HBA_MODE_SUPPORTED, as_flag<&Identify::dwYetMoreControllerFlags, 25>},
    {names::ATTR_NAME_KESTRO_HBA_MODE_SUPPORTED, as_flag<&Identify::dwExtraControllerFlags, 5>},
    {names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED, as_flag<&Identify::dwExtraControllerFlags, 12>},
};

/// Of a controller as a whole: only ports can be mixed.
constexpr auto modes = std::span(port_modes).first<2>();

constexpr auto hba_is_next = bit<&Parameters::bNVRAMFlags, 3>, mixed_is_next = bit<&Parameters::bNVRAMFlags, 2>;
constexpr Core::Rule<Parameters> next_mode[] = {
    {names::ATTR_NAME_HBA_MODE_ENABLED, as_flag<&Parameters::bNVRAMFlags, 3>},
    {names::ATTR_NAME_HBA_MIXED_MODE_ENABLED, as_flag<&Parameters::bNVRAMFlags, 2>},
    {names::ATTR_NAME_PENDING_CONTROLLER_MODE,
     [](const Parameters& p) {
       // Mixed goes before HBA. With bNVRAMFlags 0x08 the pending mode is HBA, with 0x00 RAID, and
       // with 0x04 or 0x0C it is the unknown mode, since a controller as a whole can't be mixed.
       return Core::Choice{mixed_is_next(p) ? unknown_mode : Core::meaning_of(hba_is_next(p) ? hba : raid, modes)};
     }},
};

/// Writes from this size on go past the cache.
void publish_bypass_threshold(const ControllerReplies& replies, const Parameters& parameters) {
  using Page = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_1;
  constexpr std::uint32_t usual_size = 65;
  // Only the feature page can tell this; a controller without feature pages counts as not
  // supporting it.
  const bool supported = replies.supports(bit<&Page::bFlags, 3>, never);
  // A limit of 0 is published as 65, any other as it stands.
  const std::uint32_t size = parameters.dwBigBlockCacheLineBypassLimit;
  replies.controller.PublishFlag(names::ATTR_NAME_LARGE_WRITE_CACHE_BYPASS_THRESHOLD_SUPPORTED, supported);
  if (supported)
    replies.controller.Publish(names::ATTR_NAME_LARGE_WRITE_CACHE_BYPASS_THRESHOLD_SIZE, size != 0 ? size : usual_size);
}

}  // namespace

// The support flags go out first because the choice of the mode reads one of them back. Where
// ports have their own modes the answer is MIXED until publishPortModeInfo replaces it. If the
// firmware doesn't fill in the mode, the attribute stays as it was.
void publishControllerAndHBAModeInfo(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  Core::publish(controller, replies.known, support);
  if (controller.hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED))
    controller.PublishChoice(names::ATTR_NAME_CONTROLLER_MODE, "MIXED");
  else if (replies.knows(offsetof(Identify, bCurrentControllerMode)))
    controller.PublishChoice(names::ATTR_NAME_CONTROLLER_MODE,
                             Core::meaning_of(replies.identify.bCurrentControllerMode, modes, unknown_mode));
}

// This works from attributes alone, so publishControllerAndHBAModeInfo has to run before it. One
// kind of support is enough, but a controller whose present mode is unknown has no next one.
bool hasNextMode(const Schema::ArrayController& controller) {
  const auto is = [&](std::string_view name) { return controller.hasAttributeAndIsTrue(name); };
  return (is(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED) || is(names::ATTR_NAME_KESTRO_HBA_MODE_SUPPORTED) ||
          is(names::ATTR_NAME_HBA_MODE_SUPPORTED)) &&
         !controller.hasAttributeAndIs(names::ATTR_NAME_CONTROLLER_MODE, names::ATTR_VALUE_CONTROLLER_MODE_UNKNOWN);
}

void publishNextModeInfo(const ControllerReplies& replies, const Parameters& parameters) {
  Schema::ArrayController& controller = replies.controller;
  const bool by_port = controller.hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED);
  const bool by_setting = controller.hasAttributeAndIsTrue(names::ATTR_NAME_KESTRO_HBA_MODE_SUPPORTED);
  publish_bypass_threshold(replies, parameters);
  // The threshold above has nothing to do with modes and is published in any case; the rest
  // describes one mode for the whole controller, which doesn't fit ports with modes of their own.
  if (by_port) return;
  // Whole bytes are compared, so a difference in any bit counts as a change, not just in the two
  // mode bits.
  controller.PublishFlag(names::ATTR_NAME_HBA_MODE_CHANGED,
                         parameters.bNVRAMFlags != replies.identify.bPowerUpNVRAMFlags);
  // With the setting, HBA and mixed are told apart. Without it either bit turns the one flag on,
  // so 0x04 alone is enough.
  if (by_setting)
    Core::publish(controller, parameters, next_mode);
  else
    controller.PublishFlag(names::ATTR_NAME_HBA_MODE_ENABLED, hba_is_next(parameters) || mixed_is_next(parameters));
}

void publishPortModeInfo(Schema::ArrayController& controller, const payload::SUBSYSTEM_PARAMETERS& subsystem) {
  if (!controller.hasAttributeAndIsTrue(names::ATTR_NAME_HBA_MIXED_MODE_SUPPORTED)) return;
  constexpr std::uint8_t not_told = 0xFF;
  std::vector<std::uint8_t> ports;
  for (const ToldPort& port : ports_of(subsystem))
    if (port.info.bConnectionMode != not_told) ports.push_back(port.info.bConnectionMode);

  // Up to the first port that differs. Ports of an unknown mode don't count.
  const auto other = std::ranges::adjacent_find(ports, std::not_equal_to());
  // This has to come before the list is cut, as ports of an unknown mode still count as different
  // here. If no port told its mode, nothing differs and the flag is true.
  controller.PublishFlag(names::ATTR_NAME_ALL_PORTS_MATCH, other == ports.end());
  // The iterator stands on the first of two neighbours that differ, so two past it is at most the
  // end. Modes 0, 0, 1, 1 shrink to 0, 0, 1; front and back differ, which gives MIXED.
  if (other != ports.end()) ports.erase(other + 2, ports.end());
  std::erase_if(ports, [](std::uint8_t mode) { return mode > mixed; });
  // With no port left the mode is MIXED too. So it is when all ports are mixed, because the modes
  // of a whole controller lack that one and the fallback steps in.
  const bool same = !ports.empty() && ports.front() == ports.back();
  controller.PublishChoice(names::ATTR_NAME_CONTROLLER_MODE,
                           same ? Core::meaning_of(ports.front(), modes, "MIXED") : "MIXED");
}

}  // namespace Operations
