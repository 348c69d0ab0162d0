// How the flash of one device ended. Whoever flashes a device leaves by one of these, success included. The worst code
// of a run becomes its exit status: the higher, the worse.
#pragma once

#include <source_location>
#include <string>

#include "engine/runtime/exception.hpp"

namespace KestroComponent {

struct FlashException : RuntimeExceptionBase {
  using RuntimeExceptionBase::RuntimeExceptionBase;
};

#define FLASH_OUTCOME(Name, Base, number, text)                                                                 \
  struct Name : Base {                                                                                          \
    explicit Name(std::string description = text, std::source_location place = std::source_location::current(), \
                  int status = number)                                                                          \
        : Base(std::move(description), place, status) {}                                                        \
  }

FLASH_OUTCOME(FlashSuccessException, FlashException, 0, "");
FLASH_OUTCOME(ImmediateFlashSuccessException, FlashSuccessException, 20, "NDU flashing completed successfully");
FLASH_OUTCOME(FlashDeferredGenericSuccessException, FlashSuccessException, 21,
              "Deferred flashes will be performed on next system reboot");
FLASH_OUTCOME(DeferredFlashSuccessException, FlashDeferredGenericSuccessException, 21,
              "Deferred flashes will be performed on next system reboot");
FLASH_OUTCOME(DeferredFlashSuccessPowerCycleException, FlashDeferredGenericSuccessException, 21,
              "Deferred flashes will be performed on next system power cycle");
/// The new firmware was to run at once, and didn't show.
FLASH_OUTCOME(DeferredFlashSuccessWithLogException, FlashDeferredGenericSuccessException, 101,
              "Deferred flashes will be performed on next system reboot");
FLASH_OUTCOME(FlashingInterruptException, FlashException, 102, "Flashing interrupted");
/// The device is gone, has changed or isn't well. Nothing was sent.
FLASH_OUTCOME(FlashNotAllowedException, FlashException, 103, "Cancelled queued flashes, if any");
FLASH_OUTCOME(FlashFailedException, FlashException, 107, "Flash failed");
FLASH_OUTCOME(CommandFailureException, FlashException, 130, "Command failed");
FLASH_OUTCOME(UnexpectedErrorException, FlashException, 140, "Unexpected error");
FLASH_OUTCOME(InternalErrorException, FlashException, 150, "Internal error");

}  // namespace KestroComponent
