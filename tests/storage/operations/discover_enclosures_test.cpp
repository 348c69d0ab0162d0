#include "simulator/enclosure.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/enclosure.hpp"
#include "storage/schema/physical_drive.hpp"
#include "tests/storage/operations/told_controller.hpp"

namespace {

using namespace names;
using namespace told;
using simulator::Enclosure;
using simulator::Fault;
using Box = payload::SENSE_BUS_PARAMETERS;

constexpr std::uint8_t sense_bus = 0x65;

TEST(DiscoverEnclosures, TellsTheHealthOfABox) {
  const struct {
    std::string_view settings, fan, power, temperature, status;
  } cases[] = {
      {"", "OK", "REDUNDANT", "OK", "OK"},
      {"fan=failed", "FAILURE", "REDUNDANT", "OK", "CRITICAL"},
      {"fan=degraded", "DEGRADED", "REDUNDANT", "OK", "DEGRADED"},
      {"power=degraded", "OK", "REDUNDANT_DEGRADED", "OK", "DEGRADED"},
      {"temperature=warning", "OK", "REDUNDANT", "WARNING_CONDITION", "DEGRADED"},
      {"temperature=critical", "OK", "REDUNDANT", "CRITICAL_CONDITION", "CRITICAL"},
      {"fan=failed temperature=warning", "FAILURE", "REDUNDANT", "WARNING_CONDITION", "CRITICAL"},
  };
  for (const auto& [settings, fan, power, temperature, status] : cases)
    check({{.expected = {{ATTR_NAME_FAN_STATUS, fan},
                         {ATTR_NAME_POWER_SUPPLY_STATUS, power},
                         {ATTR_NAME_TEMPERATURE_STATUS, temperature},
                         {ATTR_NAME_STATUS, status}},
            .device = "SE:S00",
            .behind = "enclosure serial=S " + std::string(settings)}});
}

/// The drives of the machine, and in which enclosure each is: "PD:0", or "PD:0 in S00".
std::multiset<std::string> drives(Core::Device& root) {
  const auto end_of = [](const Core::Device& device) {
    return device.toString().substr(device.toString().find(',') + 1);
  };
  std::multiset<std::string> found;
  for (const auto& drive : Core::findDown<Schema::PhysicalDrive>(root)) {
    const auto enclosure = Core::findUp<Schema::StorageEnclosure>(*drive);
    found.insert(end_of(*drive) + (enclosure ? " in " + end_of(*enclosure) : ""));
  }
  return found;
}

/// Whatever a controller says of its boxes.
TEST(DiscoverEnclosures, LosesNoDriveAndFindsNoneTwice) {
  const Machine machine{"controller", "sas-drive\nenclosure serial=A\nsas-drive\nenclosure serial=B\nsas-drive"};
  Enclosure &a = machine->device<Enclosure>("enclosure"), &b = machine->device<Enclosure>("enclosure-2");
  const auto root = read(machine);
  const std::multiset<std::string> healthy = {"PD:0", "PD:1 in SE:A00", "PD:2 in SE:B10"};
  EXPECT_EQ(drives(*root), healthy);
  const auto has_drives = [](std::uint8_t drives) { return [=](Box& box) { box.reserved1[0] = drives; }; };
  const auto serial = [](std::string_view text) {
    return [=](Box& box) { simulator::put(box.sChassisSerialNumber, text); };
  };
  const struct {
    std::function<void(Box&)> a, b;
    std::multiset<std::string> found;
    std::uint8_t more_boxes = 0;
  } cases[] = {
      {has_drives(0b110), {}, {"PD:0", "PD:1 in SE:A00", "PD:2 in SE:A00"}},
      {{}, has_drives(0b110), {"PD:0", "PD:1 in SE:A00", "PD:2 in SE:B10"}},
      {has_drives(0), has_drives(0), {"PD:0", "PD:1", "PD:2"}},
      {serial("S"), serial("S"), {"PD:0", "PD:1 in SE:S00", "PD:2 in SE:S10"}},
      {{}, {}, {"PD:0", "PD:1", "PD:2"}, 0xFE},
      {{}, {}, healthy, 7},
      {[](Box& box) { box.bActivePathNumber = 0xFF; }, {}, healthy},
      {[](Box& box) { box.wOffsetToExtendedInstalledDriveMap = 0xFFFF; }, {}, {"PD:0", "PD:1", "PD:2 in SE:B10"}},
  };
  for (int number = 1; const auto& [tells_a, tells_b, found, more_boxes] : cases) {
    a.tells = tells_a;
    b.tells = tells_b;
    identity(machine->device<KestroArray>("controller")).bEnclosureCount = more_boxes;
    for (const char* const when : {"at first", "again"}) {
      root->Reenumerate();
      EXPECT_EQ(drives(*root), found) << "case " << number << ", " << when;
    }
    ++number;
  }
}

/// What is in it must not pass for drives that no box has a say in.
TEST(DiscoverEnclosures, TakesNoBoxForHealthyThatTheControllerToldNothingAbout) {
  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::cut_short}) {
    const Machine machine{"controller serial=C",
                          "sas-drive\nenclosure serial=A\nsas-drive\nenclosure serial=B\nsas-drive"};
    machine->traffic.disturb(
        fault, [](const auto& asked) { return simulator::bmic(sense_bus)(asked) && asked.block[5] == 0; }, 9);
    const auto root = read(machine);
    const auto unknown = root->find(root->children().front()->toString() + ",PD:1")->pParent()->pParent();
    EXPECT_EQ(value_of(*unknown, ATTR_NAME_STATUS), "UNKNOWN") << static_cast<int>(fault);
    EXPECT_EQ(drives(*root).count("PD:0") + drives(*root).count("PD:2 in SE:B10"), 2);
  }
}

}  // namespace
