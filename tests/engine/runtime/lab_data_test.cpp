#include "engine/runtime/lab_data.hpp"

#include <gtest/gtest.h>

#include "engine/hal/attribute_cache.hpp"
#include "engine/hal/command/ata_commands.hpp"
#include "engine/hal/flash_device.hpp"
#include "tests/support/hardware.hpp"

namespace {

TEST(LabData, StandsInForTheAnswersOfDevices) {
  const struct {
    const char* device;
    std::string_view attribute;
    std::string_view variable;
    const char* otherwise = "";
  } cases[] = {
      {"ctrl", names::CtrlAttrImmediate, LabData::CtrlImmediateVarName},
      {"drive", names::PhysicalDriveAttrImmediate, LabData::DriveImmediateVarName},
      {"drive", names::PhysicalDriveAttrSuppWrBufModes, LabData::SuppWriteBufferModesMaskVarName, "8"},
      {"drive", names::PhysicalDriveAttrFastWrBufModes, LabData::FastWriteBufferModesMaskVarName},
      {"drive", names::PhysicalDriveAttrTFWDL, LabData::TfwdlVarName, "0"},
      {"drive", names::PhysicalDriveAttrFFWDL, LabData::FfwdlVarName, "1"},
      {"drive", names::PhysicalDriveAttrPOA_SUP, LabData::PoaSupVarName},
      {"drive", names::PhysicalDriveAttrHRA_SUP, LabData::HraSupVarName},
  };
  const auto told = [](const char* device, std::string_view attribute) {
    const auto hardware = std::make_shared<Hardware>();
    hardware->add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
    hardware->add("drive", names::ATTR_VALUE_TYPE_PHYSICAL_DRIVE,
                  {{names::ATTR_NAME_INTERFACE, names::ATTR_VALUE_INTERFACE_SAS}}, "ctrl");
    hardware->answers["SCSI_ModeSense drive 9 0"] = Hardware::Bytes(24, 0x40);
    return hal::StorageApiExtension(hardware).getAttribute(device, attribute);
  };
  for (const auto& [device, attribute, variable, otherwise] : cases) {
    {
      const LabData::Override laboratory(variable, 27);
      EXPECT_EQ(told(device, attribute), "27") << variable;
    }
    EXPECT_EQ(told(device, attribute), otherwise) << variable;
  }
}

TEST(LabData, ChangesHowDrivesAreSpokenTo) {
  constexpr std::uint8_t return_registers = 0x20;
  const hal::FlashDevice::Disk drive("drive", nullptr);
  for (const bool set : {true, false}) {
    std::optional<LabData::Override> microcode, registers;
    if (set) {
      microcode.emplace(LabData::EnableDownloadMicrocodeVarName);
      registers.emplace(LabData::SetATAPassThrough16ChkCondVarName);
    }
    EXPECT_EQ(drive.useDownloadMicrocode(), set);
    EXPECT_EQ((hal::ATAIdentifyDevice().get()[2] & return_registers) != 0, set);
  }
}

}  // namespace
