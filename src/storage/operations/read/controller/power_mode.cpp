// How a RAID controller saves power.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::bit;
using Mode = payload::GET_POWER_MODE;
using Page = payload::SENSE_FEATURE_PAGE_9_POWER_MANAGEMENT_SUB_PAGE_1;

// Bits 80 to 82 of the identify data are bits 0 to 2 of byte 10 (80 / 8 = 10), the same byte that
// publishPowerMode reads as its older source.
constexpr FeatureFlag<Page> modes[] = {
    {names::ATTR_NAME_POWER_MODE_PERFORMANT_SUPPORTED, bit<&Page::bPowerModeSupportBitmap, 0>,
     bit<&Identify::pbFeaturesSupported, 80>},
    {names::ATTR_NAME_POWER_MODE_LOW_SUPPORTED, bit<&Page::bPowerModeSupportBitmap, 1>,
     bit<&Identify::pbFeaturesSupported, 81>},
    {names::ATTR_NAME_POWER_MODE_LOW_AUTOMATED_SUPPORTED, bit<&Page::bPowerModeSupportBitmap, 2>,
     bit<&Identify::pbFeaturesSupported, 82>},
};

// Codes, not the bit numbers of the support bitmap: performant is bit 0 there but code 4 here. 3
// has no entry.
constexpr Core::Code mode_names[] = {{0, names::ATTR_VALUE_POWER_MODE_INVALID},
                                     {1, names::ATTR_VALUE_POWER_MODE_LOW},
                                     {2, names::ATTR_VALUE_POWER_MODE_LOW_AUTOMATED},
                                     {4, names::ATTR_VALUE_POWER_MODE_PERFORMANT}};

// Bits 6 and 0 tell whether a reboot is needed, bits 4 and 5 why. A map of 0x50 gives
// COLD_REQUIRED_POWER_SAVINGS, 0x01 gives REQUIRED_NO_REASON, and 0x10 gives NOT_REQUIRED, because
// a reason alone asks for nothing.
void as_reboot_reason(Core::AttributeSource& target, std::string_view attribute, const Mode& mode) {
  const bool cold = bit<&Mode::dwWarningMap, 6>(mode);
  if (!cold && !bit<&Mode::dwWarningMap, 0>(mode)) return target.PublishChoice(attribute, "NOT_REQUIRED");
  // If both reasons are set, the power savings win.
  const char* const reason = bit<&Mode::dwWarningMap, 4>(mode)   ? "POWER_SAVINGS"
                             : bit<&Mode::dwWarningMap, 5>(mode) ? "PERFORMANCE"
                                                                 : "NO_REASON";
  // One operand has to be a std::string, as two character pointers can't be added.
  target.PublishChoice(attribute, std::string(cold ? "COLD_REQUIRED_" : "REQUIRED_") + reason);
}

constexpr Core::Rule<Mode> mode_rules[] = {
    {names::ATTR_NAME_POWER_MODE_CONFIGURED, Core::as_code<&Mode::dwPowerModeConfigured, mode_names>},
    {names::ATTR_NAME_POWER_MODE_OPERATIONAL, Core::as_code<&Mode::dwPowerModeOperational, mode_names>},
    {names::ATTR_NAME_POWER_MODE_WARNING_TEMPERATURE, Core::as_flag<&Mode::dwWarningMap, 1>},
    {names::ATTR_NAME_POWER_MODE_WARNING_CHANGED_MODE, Core::as_flag<&Mode::dwWarningMap, 2>},
    {names::ATTR_NAME_POWER_MODE_WARNING_CHANGED_DRIVE, Core::as_flag<&Mode::dwWarningMap, 3>},
    {names::ATTR_NAME_POWER_MODE_WARNING_REBOOT, as_reboot_reason},
};

/// The one that the controller tells, or else one that it has.
std::string_view default_mode(const ControllerReplies& replies, const Page& page) {
  // A controller that can't be asked for its default counts as performant.
  if (!bit<&Page::bPowerModeSubCommandSupportBitmap, 3>(page)) return names::ATTR_VALUE_POWER_MODE_PERFORMANT;
  const auto told = ask<GetDefaultPowerModeTrait>(replies.controller);
  const std::string_view mode = told ? Core::meaning_of(told->bDefaultPowerMode, mode_names) : "";
  // Empty after a failed query as well as for a code without an entry; both go on to the choice
  // from the supported modes.
  if (!mode.empty()) return mode;
  // The order is low automated, performant, low: a bitmap of 7 gives the first, 3 the second and 2
  // the last.
  if (bit<&Page::bPowerModeSupportBitmap, 2>(page)) return names::ATTR_VALUE_POWER_MODE_LOW_AUTOMATED;
  return bit<&Page::bPowerModeSupportBitmap, 0>(page) ? names::ATTR_VALUE_POWER_MODE_PERFORMANT
                                                      : names::ATTR_VALUE_POWER_MODE_LOW;
}

/// Returns whether the thresholds that are set keep the survival mode on.
bool publish_mode(const ControllerReplies& replies, const Page& page) {
  constexpr std::uint32_t unknown = 0xFFFFFFFF;
  if (const auto power = ask<GetTotalBoardPowerTrait>(replies.controller)) {
    const std::uint32_t consumption = power->dwTotalBoardPower;
    // The value for an unknown consumption is published as 0, not as a huge number.
    replies.controller.Publish(names::ATTR_NAME_POWER_CONSUMPTION, consumption != unknown ? consumption : 0);
  }
  const auto mode = ask<GetPowerModeTrait>(replies.controller);
  // Without the mode there are no thresholds either, so nothing can be said to keep the survival
  // mode on.
  if (!mode) return false;
  Core::publish(replies.controller, *mode, mode_rules);
  replies.controller.Publish(names::ATTR_NAME_POWER_MODE_DEFAULT, default_mode(replies, page));
  return bit<&Mode::dwSurvivalModeThresholds, 1>(*mode);
}

}  // namespace

void publishPowerMode(const ControllerReplies& replies) {
  Schema::ArrayController& controller = replies.controller;
  const Page page = replies.page<Page>();
  // Stands in for the page on a controller without sense feature support.
  const std::uint8_t older = replies.identify.pbFeaturesSupported[10];
  // The mask keeps the three mode bits. An older byte of 0x08 means no power modes, yet it still
  // counts as survival mode below, where any bit will do.
  const bool has_modes = ((replies.senseFeatureSupported ? page.bPowerModeSupportBitmap : older) & 7) != 0;
  controller.PublishFlag(names::ATTR_NAME_POWER_MODE_SUPPORTED, has_modes);
  bool kept_on = false;
  if (has_modes) {
    publish(replies, modes);
    kept_on = publish_mode(replies, page);
  }

  const bool supported = replies.senseFeatureSupported ? bit<&Page::bSurvivalModeFlag, 0>(page) : older != 0;
  const bool enabled = replies.senseFeatureSupported ? bit<&Page::bSurvivalModeFlag, 2>(page) : older != 0;
  controller.PublishFlag(names::ATTR_NAME_SURVIVAL_MODE_SUPPORTED, supported);
  if (!supported) return;
  // Looks only at the page's own enabled bit; thresholds that keep the mode on don't make it less
  // configurable.
  controller.PublishFlag(names::ATTR_NAME_SURVIVAL_MODE_CONFIGURABLE,
                         bit<&Page::bSurvivalModeFlag, 1>(page) && !enabled);
  // The thresholds count only beside the page. Without it the older byte has already decided.
  controller.PublishFlag(names::ATTR_NAME_SURVIVAL_MODE_ENABLED, enabled || (replies.senseFeatureSupported && kept_on));
}

}  // namespace Operations
