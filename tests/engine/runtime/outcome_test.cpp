#include "engine/runtime/outcome.hpp"

#include <gtest/gtest.h>

using namespace KestroComponent;
using namespace outcomes;

namespace {

TEST(RunOutcome, IsThatOfTheWorstDevice) {
  const Outcome none = NothingToFlash, up_to_date = FlashNotRequired, newer = NoFlashAttemptMade,
                activated = ImmediateFlashSuccess, deferred = DeferredFlashSuccess,
                unconfirmed = DeferredFlashSuccessWithLog, interrupted = FlashingInterrupt, refused = FlashNotAllowed,
                incomplete = DependencyOrTool, failed = FlashFailed, unexpected = UnexpectedError,
                generic = InstallerExit, without_reboot = SuccessWithoutReboot;
  const struct {
    Outcome devices, dunmar, pellox;
    Outcome run;
  } cases[] = {
      // Devices of the tree were to be flashed.
      {activated, none, none, activated},
      {activated, up_to_date, newer, activated},
      {activated, deferred, none, deferred},
      {unconfirmed, activated, deferred, unconfirmed},
      {interrupted, deferred, activated, interrupted},
      {deferred, refused, activated, refused},
      {activated, deferred, failed, failed},
      {incomplete, activated, none, incomplete},
      {incomplete, failed, unexpected, unexpected},
      // Only others.
      {none, failed, none, generic},
      {none, activated, interrupted, interrupted},
      {none, refused, activated, generic},
      {none, deferred, unexpected, generic},
      {up_to_date, activated, failed, generic},
      {newer, failed, deferred, generic},
      {none, activated, deferred, deferred},
      {newer, deferred, none, deferred},
      {up_to_date, up_to_date, activated, without_reboot},
      // None.
      {none, none, none, newer},
      {none, none, up_to_date, up_to_date},
      {up_to_date, none, none, up_to_date},
      {none, newer, none, newer},
      {none, newer, up_to_date, up_to_date},
      {up_to_date, newer, newer, up_to_date},
      {newer, up_to_date, up_to_date, newer},
  };
  for (const auto& each : cases)
    EXPECT_EQ(outcome_of_run(each.devices, each.dunmar, each.pellox).code(), each.run.code()) << &each - cases;
}

}  // namespace
