#include "engine/runtime/outcome.hpp"

namespace KestroComponent {

using namespace outcomes;

Outcome outcome_of_run(const Outcome& devices, const Outcome& dunmar, const Outcome& pellox) {
  Outcome worst = devices;
  worst.add(dunmar);
  worst.add(pellox);
  if (devices.code() >= ImmediateFlashSuccess.code || worst.code() == FlashingInterrupt.code) return worst;
  // At most drives outside the tree were flashed: then the run ends with fewer codes.
  if (worst.code() >= FlashingInterrupt.code) return {InstallerExit, worst.text()};
  if (worst.code() >= SuccessWithReboot.code) return SuccessWithReboot;
  if (worst.code() >= ImmediateFlashSuccess.code) return SuccessWithoutReboot;
  // Nothing was flashed. The tree's devices have the word, if any were chosen; then drives that are up to date.
  if (devices.code() != NothingToFlash.code) return devices;
  const bool up_to_date = dunmar.code() == FlashNotRequired.code || pellox.code() == FlashNotRequired.code;
  return up_to_date ? FlashNotRequired : NoFlashAttemptMade;
}

}  // namespace KestroComponent
