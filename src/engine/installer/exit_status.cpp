#include "engine/installer/exit_status.hpp"

#include "engine/flash/flash_outcome.hpp"
#include "engine/installer/installer_exit.hpp"

namespace KestroComponent {

void end_run(const Outcome& devices, const Outcome& dunmar, const Outcome& pellox) {
  Outcome worst = devices;
  worst.add(dunmar);
  worst.add(pellox);
  const int interrupted = FlashingInterruptException().code(), waits_for_reboot = SuccessWithReboot().code(),
            activated = ImmediateFlashSuccessException().code(), not_required = FlashNotRequiredException().code();

  if (devices.status >= activated || worst.status == interrupted)
    throw InstallerExitException(worst.message, std::source_location::current(), worst.status);
  // At most drives outside the tree were flashed: then the run ends with fewer codes.
  if (worst.status >= interrupted) throw InstallerExitException(worst.message);
  if (worst.status >= waits_for_reboot) throw SuccessWithReboot();
  if (worst.status >= activated) throw SuccessWithoutReboot();
  // Nothing was flashed. The tree's devices have the word, if any were chosen; then drives that are up to date.
  const bool up_to_date = devices.status != 0 ? devices.status == not_required
                                              : dunmar.status == not_required || pellox.status == not_required;
  if (up_to_date) throw FlashNotRequiredException();
  throw NoFlashAttemptMadeException();
}

}  // namespace KestroComponent
