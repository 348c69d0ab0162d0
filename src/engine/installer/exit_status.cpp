#include "engine/installer/exit_status.hpp"

#include "engine/flash/flash_outcome.hpp"
#include "engine/installer/installer_exit.hpp"

namespace KestroComponent {

Outcome worst_of(const Outcome& devices, const Outcome& dunmar, const Outcome& pellox) {
  const Outcome& worse = dunmar.status > devices.status ? dunmar : devices;
  return pellox.status > worse.status ? pellox : worse;
}

void end_without_targets(NothingToFlash reason, bool has_drives, const Outcome& dunmar, const Outcome& pellox) {
  const int not_attempted = NoFlashAttemptMadeException().code(), not_required = FlashNotRequiredException().code();
  const bool none_chosen = reason == NothingToFlash::none_chosen;
  if (none_chosen && (!has_drives || (dunmar.status == not_attempted && pellox.status == not_attempted)))
    throw NoFlashAttemptMadeException();

  const Outcome& worst = pellox.status > dunmar.status ? pellox : dunmar;
  if (worst.status >= FlashingInterruptException().code()) throw InstallerExitException(worst.message);
  if (worst.status >= SuccessWithReboot().code()) throw SuccessWithReboot();
  if (worst.status >= ImmediateFlashSuccessException().code()) throw SuccessWithoutReboot();

  if (reason == NothingToFlash::newer_firmware) throw NoFlashAttemptMadeException();
  if (reason == NothingToFlash::up_to_date || dunmar.status == not_required || pellox.status == not_required)
    throw FlashNotRequiredException();
  throw InstallerExitException();
}

}  // namespace KestroComponent
