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

  if (devices.status >= activated)
    throw InstallerExitException(worst.message, std::source_location::current(), worst.status);
  // At most drives outside the tree were flashed: then the run ends with fewer codes.
  if (worst.status >= interrupted) throw InstallerExitException(worst.message);
  if (worst.status >= waits_for_reboot) throw SuccessWithReboot();
  if (worst.status >= activated) throw SuccessWithoutReboot();
  if (worst.status == not_required) throw FlashNotRequiredException();
  throw NoFlashAttemptMadeException();
}

}  // namespace KestroComponent
