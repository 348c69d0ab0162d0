// Whole runs in which a controller's answer ends before it says all that it has to say.
#include "base/payload_fields.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/run/drive_package.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using simulator::Fault;
using simulator::KestroArray;
using simulator::Passage;

/// The answers that tell how long they are.
const std::pair<std::uint8_t, const char*> records[] = {
    {told::identify, "IDENTIFY_CONTROLLER"},
    {told::features, "SENSE_FEATURE"},
    {told::drive_status, "LOGICAL_DRIVE_STATUS"},
    {told::drive_configuration, "LOGICAL_DRIVE_CONFIG"},
    {told::parameters, "CONTROLLER_PARAMETERS"},
    {told::subsystem, "SUBSYSTEM_PARAMETERS"},
    {told::cache, "CACHE_CONFIG_STATUS"},
    {told::expansion, "SENSE_EXPANSION_ABILITY"},
    {told::surface_analysis, "SURFACE_STATUS"},
    {0x65, "SENSE_BUS_PARAMETERS"},
    {0xE5, "ERASE_STATE"},
};

/// What keeps a device from being flashed, which a whole answer tells.
struct Gate {
  const char *name, *package, *host;
  void (*shut)(KestroArray& controller) = [](KestroArray&) {};

  friend std::ostream& operator<<(std::ostream& stream, const Gate& gate) { return stream << gate.name; }
};

void lock_firmware(KestroArray& controller) {
  told::identity(controller).pbFeaturesSupported[8] = 1;
  told::identity(controller).dwEncryptionStatus = 1 << 14;
}
void activate_firmware(KestroArray& controller) {
  told::add<payload::SENSE_FEATURE_PAGE_D_NVME_SUB_PAGE_1>(controller, {});
  told::add<payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_6_OFA>(controller, {.bOFASupport = 3});
  controller.tells<payload::OFA_INITIATE_STATUS_DATA>(told::activation, 3).bCurrentStatus = 1;
}

class ShortAnswer : public DrivePackage, public testing::WithParamInterface<Gate> {
 protected:
  ShortAnswer() : DrivePackage(GetParam().package) {}

  struct End {
    int status;
    bool is_flashed;
  };
  End run_on(const Machine& machine) {
    GetParam().shut(machine->device<KestroArray>("controller"));
    const int status = run({"--silent"});
    const simulator::Declaration& device = machine->device(GetParam().package).declaration();
    return {status, device.get("pending", "") + device.get("queued", "") != ""};
  }
};

TEST_P(ShortAnswer, OpensNoGate) {
  const Machine machine{GetParam().host};
  const End whole = run_on(machine);
  EXPECT_FALSE(whole.is_flashed) << output;
  std::size_t runs = 0;
  for (const auto& [opcode, record] : records) {
    const std::vector<Passage> log = machine->traffic.log();
    const auto asked = std::ranges::find_if(log, simulator::bmic(opcode));
    if (asked == log.end()) continue;
    std::size_t place = 0;
    for (const payload::Field& field : payload::fields_of(record)) {
      for (const unsigned times : {1u, 100000u}) {
        const Machine other{GetParam().host};
        other->traffic.disturb(Fault::cut_short, simulator::bmic(opcode), times, place);
        const End end = run_on(other);
        ++runs;
        EXPECT_FALSE(end.is_flashed) << record << " up to " << field.name << ", " << times << " times\n" << output;
        EXPECT_TRUE(end.status > 2 || end.status == whole.status)
            << record << " up to " << field.name << ", " << times << " times: " << end.status << "\n"
            << output;
      }
      place += field.size;
    }
  }
  std::cerr << runs << " runs\n";
}

const Gate gates[] = {
    {"newer firmware", "controller", "controller firmware=9.99"},
    {"locked firmware", "controller", "controller", lock_firmware},
    {"an activation", "controller", "controller", activate_firmware},
    {"a drive's controller that activates firmware", "sas-drive", "controller\nsas-drive", activate_firmware},
    {"a failed logical drive", "sas-drive", "controller\nsas-drive\nsas-drive\nlogical-drive drives=1-2 state=failed"},
    {"a drive that is erased", "sas-drive", "controller\nsas-drive state=erasing"},
};
INSTANTIATE_TEST_SUITE_P(Gate, ShortAnswer, testing::ValuesIn(gates));

}  // namespace
