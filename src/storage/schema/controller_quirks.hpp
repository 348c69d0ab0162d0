// What holds for a few models of controllers only, or for their early firmware. The list itself is
// controller_quirks.def.
#pragma once

#include <limits>
#include <string_view>
#include <vector>

#include "storage/core/attributes.hpp"

namespace Schema {

struct ControllerQuirk {
  enum Kind {
    firmware_204_unfit,             ///< the controller isn't to be used with firmware 2.04
    settings_locked_unencrypted,    ///< its encryption can't be set up while it isn't encrypting
    surface_analysis_needs_update,  ///< it checks its drives' surfaces only with newer firmware
    small_transformations,          ///< little memory is used while the layout of a logical drive changes
    no_cache_ratio,                 ///< reads and writes don't share its cache by a ratio
    no_maximum_temperature,         ///< it doesn't know how warm its drives may get
    untold_vod,                     ///< it does volume-on-demand (VOD) without telling
  };
  std::string_view model;
  Kind kind;
  float before = std::numeric_limits<float>::infinity();
};

/// A test may add some.
std::vector<ControllerQuirk>& controllerQuirks();

/// By the model and the firmware that the controller's attributes tell.
bool hasQuirk(const Core::AttributeSource& controller, ControllerQuirk::Kind kind);

}  // namespace Schema
