// The health driver, which reads and writes the variables of a BIOS.
#include "base/health_driver.hpp"

#include "base/text.hpp"
#include "simulator/device_node.hpp"
#include "simulator/driver.hpp"

namespace simulator {

// Returns the function that serves reads and writes of BIOS variables, passing each through
// Traffic, which may change the outcome. It holds its three arguments by reference, so they must
// outlive it. Only variables that exist already can be written.
Control health_node(const KestroArray& controller, Variables& variables, Traffic& traffic) {
  return [&](unsigned long request, const host::Record& record) {
    auto variable = record_at<EV_IOCTL_STRUCT>(record.bytes);
    const auto kept = variables.find(field_text(variable.name));
    const bool writes = request == write_variable;
    if (record.bytes.size() != sizeof variable || variable.length > sizeof variable.data || kept == variables.end() ||
        (request != read_variable && !writes))
      return EINVAL;
    const auto answer = traffic.pass(controller, request,
                                     writes ? Bytes(variable.data, variable.data + variable.length) : kept->second);
    if (const int error = ioctl_error(answer)) return error;
    if (writes) {
      if (answer->data.empty()) return 0;  // it says that it did it
      // What is kept is the answer's data, not the caller's. A length that differs from the
      // request is reported as EIO, but the value stays changed.
      kept->second = answer->data;
      return kept->second.size() == variable.length ? 0 : EIO;
    }
    if (!put(*answer, variable.data)) return EIO;
    // Reports no more than the caller asked for: a value of 40 bytes gives 40 for a length of 100,
    // but 8 for a length of 8.
    variable.length = std::min<std::uint32_t>(variable.length, static_cast<std::uint32_t>(answer->data.size()));
    write(record, variable);
    return 0;
  };
}

}  // namespace simulator
