// The device nodes of simulated drivers.
#pragma once

#include <algorithm>
#include <cerrno>
#include <functional>
#include <map>
#include <string>

#include "host/host.hpp"
#include "simulator/kestro_array.hpp"
#include "simulator/traffic.hpp"

namespace simulator {

/// What a driver does with an ioctl on its node. Returns 0 or an error number.
using Control = std::function<int(unsigned long request, const host::Record& record)>;

/// What a driver answers to a packet that is written to its node. What it has no answer for isn't taken.
using PacketDriver = std::function<std::optional<Bytes>(host::ConstBytes packet)>;

/// The node of a controller's legacy driver: its own pass-through, and the plain SCSI generic interface.
Control legacy_raid_node(KestroArray& controller, Traffic& traffic);

/// What the same driver shows of a controller under /proc/driver.
std::string legacy_raid_entry(const KestroArray& controller);

/// The node of a controller's aacraid driver, and what that shows under /proc/scsi.
Control sis_node(KestroArray& controller, Traffic& traffic);
std::string sis_entry(const KestroArray& controller);

/// The lines by which drivers' entries say which controller it is.
std::string identifiers_in_entry(const KestroArray& controller);

/// The health driver's node on a machine whose BIOS boots it from this controller. The variables have their names.
using Variables = std::map<std::string, Bytes, std::less<>>;
Control health_node(const KestroArray& controller, Variables& variables, Traffic& traffic);

/// A node of the block layer: SCSI commands in its own form, to this device only.
Control block_scsi_node(Device& device, Traffic& traffic);

/// The plain form of the SCSI generic interface.
int scsi_generic(Device& device, const host::Record& record, Traffic& traffic);

/// Whether the ioctl that carries a command succeeds, whatever the device said.
inline int ioctl_error(const std::optional<Answer>& answer) {
  if (!answer) return EIO;
  if (answer->command_status == finds_none) return ENODEV;
  return answer->command_status == try_again ? EBUSY : 0;
}

/// Fills a buffer with what a driver itself answered. False when it failed, or when the buffer is too short.
inline bool put(const Answer& answer, host::Bytes buffer) {
  if (answer.status != good || answer.command_status == out_of_time || answer.data.size() > buffer.size()) return false;
  std::ranges::copy(answer.data, buffer.begin());
  return true;
}

}  // namespace simulator
