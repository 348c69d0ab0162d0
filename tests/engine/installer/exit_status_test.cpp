/*
 * Checks how the statuses of three groups of devices are combined into the one status a run ends
 * with. Each row gives end_run a status for the devices of the tree, one for dunmar and one for
 * pellox, and the expected code is read from the exception it throws. The groups don't weigh the
 * same: the tree's status decides which rule applies to the other two.
 */
#include "engine/installer/exit_status.hpp"

#include <gtest/gtest.h>

#include "engine/installer/installer_exit.hpp"

using namespace KestroComponent;

namespace {

TEST(ExitStatus, IsThatOfTheWorstDevice) {
  // The names none and without_reboot are both 0, but none is what a group without work passes in,
  // while without_reboot is what a run ends with.
  constexpr int none = 0, up_to_date = 2, newer = 3, activated = 20, deferred = 21, unconfirmed = 101,
                interrupted = 102, refused = 103, incomplete = 106, failed = 107, unexpected = 140, generic = 6,
                without_reboot = 0;
  // When devices of the tree were to be flashed, the highest number wins: 20, 21 and 107 give 107.
  // When only others were, failures such as 103, 107 or 140 become 6, while 102 and 21 pass
  // through and 20 becomes 0. When nothing was flashed, the tree's own 2 or 3 wins; without one, a
  // 2 from either other group beats a 3, and three times none gives 3.
  const struct {
    int devices, dunmar, pellox;
    int run;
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
  for (const auto& [devices, dunmar, pellox, run] : cases) {
    try {
      end_run({devices}, {dunmar}, {pellox});
    } catch (const InstallerExitException& exit) {
      EXPECT_EQ(exit.code(), run) << devices << " " << dunmar << " " << pellox;
    }
  }
}

}  // namespace
