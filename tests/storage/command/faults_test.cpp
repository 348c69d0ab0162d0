// Each command of a run, by each road that leads to its device, while driver and device fail it, answer short and
// answer nonsense. The sanitizers watch what is made of the answers.
#include <gtest/gtest.h>

#include "simulator/firmware.hpp"
#include "storage/command/ata_commands.hpp"
#include "storage/command/concrete_devices.hpp"
#include "storage/command/controller_command.hpp"
#include "storage/command/enclosure_commands.hpp"
#include "storage/command/firmware_commands.hpp"
#include "storage/service/access_control.hpp"
#include "storage/service/report_luns.hpp"
#include "storage/system/csmi_command_handler.hpp"
#include "storage/system/nvme_management.hpp"
#include "storage/system/send_command.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/roads.hpp"

namespace {

using Core::SysMod::CSMICommandHandler;
using Core::SysMod::OpenDeviceNode;
using simulator::Fault;
using simulator::firmware_image;
using namespace Interface::SysMod::Command;

struct Command {
  const char* name;
  bool (*run)(const Road& road);
};

template <class T>
bool to_sas_drive(const Road& road, T command) {
  ConcreteSCSIDevice drive(road.to(road.sas_drive));
  return command(drive);
}

template <class T>
bool to_controller(const Road& road, T command) {
  ConcreteBMICDevice controller(road.to(controller_address, "ARRAY_CONTROLLER"), 64, 256);
  command.SetNumMaxRetries(0);
  return command(controller);
}

const Command drive_commands[] = {
    {"identify a SAS drive", [](const Road& road) { return to_sas_drive(road, SCSIIdentify()); }},
    {"read a serial number", [](const Road& road) { return to_sas_drive(road, VPDPage80()); }},
    {"flash a SAS drive",
     [](const Road& road) {
       const auto image = firmware_image("sas-drive", "SA02", 2000);
       return to_sas_drive(road, FlashPhysicalDriveFirmware(7, image, 1000));
     }},
    {"identify a SATA drive",
     [](const Road& road) {
       ConcreteATADevice drive(road.to(road.sata_drive));
       return ATAIdentify()(drive);
     }},
    {"flash a SATA drive",
     [](const Road& road) {
       const auto image = firmware_image("sata-drive", "SB02", 2048);
       ConcreteSCSIDevice drive(road.to(road.sata_drive));
       return FlashATAPhysicalDriveFirmware(3, image, 1024)(drive);
     }},
};

const Command controller_commands[] = {
    {"identify the controller",
     [](const Road& road) { return to_controller(road, SenseControllerCommand<IdentifyControllerTrait>()); }},
    {"identify a drive",
     [](const Road& road) { return to_controller(road, SensePhysicalDriveCommand<IdentifyPhysicalDriveTrait>(1)); }},
    {"flash the controller",
     [](const Road& road) {
       const auto image = firmware_image("controller", "5.20", 2000);
       return to_controller(road, SetControllerCommand<CollectBufferTrait>(image, 0x101)) &&
              to_controller(road, NoTransferControllerCommand<FlashControllerFirmwareTrait>());
     }},
};

const Command adapter_commands[] = {
    {"ask for the configuration",
     [](const Road& road) {
       OpenDeviceNode node = OpenDeviceNode::at(road.node);
       return CSMICommandHandler::SendHBAControllerConfigCommand(node).has_value();
     }},
    {"ask for the driver",
     [](const Road& road) {
       OpenDeviceNode node = OpenDeviceNode::at(road.node);
       return CSMICommandHandler::SendDriverInfoCommand(node).has_value();
     }},
};

const Command expander_commands[] = {
    {"ask an expander",
     [](const Road& road) {
       SMPRequest request;
       request.sasAddress = {0x50, 0, 0x51, 0, 0, 0, 0, 4};
       request.frameType = 0x40;
       return SendSMPCommand(road.to(first_drive, "EXPANDER"), request);
     }},
};

const Command nvme_commands[] = {
    {"identify an NVMe drive",
     [](const Road&) {
       std::array<std::uint8_t, 4096> data;
       return Nvme_Identify(*Nvme_Open(adapterList, "vmhba1"), -1, data) == 0;
     }},
    {"flash an NVMe drive",
     [](const Road& road) {
       const auto image = firmware_image("nvme-drive", "SN02", 2000);
       ConcreteNVMEDevice drive(road.to(""));
       return NVMEFirmwareDownload(image, 1000)(drive) &&
              NVMEFirmwareCommit(NVMEFirmwareCommit::activateWithoutReset, 0, 60)(drive);
     }},
};

void expect_no_failure_is_taken_for_success(const Road& road, std::span<const Command> commands) {
  for (const Command& command : commands)
    for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed, Fault::cut_short, Fault::nonsense}) {
      SCOPED_TRACE(road.adapter + ": " + command.name + ", fault " + std::to_string(static_cast<int>(fault)));
      const Machine machine{road.adapter, "sas-drive", "sata-drive", "expander", "nvme-drive"};
      Nvme_GetAdapterList(adapterList);
      machine->traffic.disturb(fault, simulator::any_command());
      const bool done = command.run(road);
      EXPECT_FALSE(done && fault <= Fault::failed);
      EXPECT_TRUE(command.run(road)) << "the fault is over";
    }
}

TEST(EachCommand, FailsWhenDriverOrDeviceFailIt) {
  for (const Road& road : all_roads()) expect_no_failure_is_taken_for_success(road, drive_commands);
  for (const Road& road : roads_to_controllers()) expect_no_failure_is_taken_for_success(road, controller_commands);
  expect_no_failure_is_taken_for_success(all_roads().back(), adapter_commands);
  for (const Road& road : {Road{"host-bus-adapter", Protocol::CSMI_PQI, "/dev/mpt2ctl:0"},
                           {"controller driver=native-pqi", Protocol::ESXnPQI, "0"},
                           {"controller driver=block-scsi", Protocol::CISS_PQI, "/dev/bsg/qnka0"}})
    expect_no_failure_is_taken_for_success(road, expander_commands);
  expect_no_failure_is_taken_for_success({"controller", Protocol::SPT_NONE, "vmhba1"}, nvme_commands);
}

// What a reply says of its own lengths and counts is nothing to rely on.
TEST(EachCommand, ReadsNonsenseWithinBounds) {
  const Machine machine{"controller", "enclosure-processor"};
  constexpr unsigned rounds = 1000;
  machine->traffic.disturb(Fault::nonsense, simulator::any_command(), 11 * rounds);
  ConcreteSCSIDevice device(all_roads()[0].to(first_drive));
  for (unsigned round = 0; round < rounds; ++round) {
    SupportedVPDPages pages;
    VPDPage80 serial;
    VPDPage83 identification;
    ReadSupportedLogPages logs;
    ReadEnclosureConfigurationDiagnosticPage configuration;
    ReadEnclosureSubcomponentVersions versions;
    ReadEnclosureSubcomponentVersions2 more_versions;
    ASSERT_TRUE(pages(device) && serial(device) && identification(device) && logs(device) && configuration(device) &&
                versions(device) && more_versions(device));
    EXPECT_LE(pages.pages().count(), 92u);
    EXPECT_LE(serial.serialNumber().size(), 251u);
    identification.identifiers();
    logs.pages();
    configuration.getSEPRevisionLevel();
    versions.getEnclosureSubcomponentVersions();
    more_versions.getEnclosureSubcomponentVersions(configuration);
    ReportPhysicalLunsType2 luns;
    luns(device);
    luns.entries();
    SSP1ReportACL hosts;
    ReportHostModes modes;
    ASSERT_TRUE(hosts(device) && modes(device));
    hosts.entries();
    modes.entries();
  }
}

}  // namespace
