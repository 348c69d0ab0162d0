// Whether a controller is in a state in which something below it, or in it, can be flashed.
#pragma once

#include "storage/schema/array_controller.hpp"
#include "storage/schema/storage_system.hpp"

namespace Operations {

inline const Core::Filter controllerStatus =
    Schema::onlyWithStatusOk +
    Core::Filter{
        {[](Core::Device& device) {
           return Schema::controllerHas(device, names::ATTR_NAME_ENCRYPTION_CONTROLLER_LOCKED);
         },
         names::ATTR_VALUE_UNAVAILABLE_REASON_ENCRYPTION_CONTROLLER_LOCKED,
         "The controller is locked due to a missing Encryption boot password - (pBootPasswordStatus->wStatus & BIT1)"},
        {[](Core::Device& device) {
           return Schema::controllerHas(device, names::ATTR_NAME_CONTROLLER_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD);
         },
         names::ATTR_VALUE_UNAVAILABLE_REASON_MANAGED_SED_WAITING_ON_CONTROLLER_PASSWORD,
         "The Controller is waiting for the user to input the adapter password"}};

}  // namespace Operations
