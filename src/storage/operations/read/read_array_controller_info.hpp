// Reads what a RAID controller is, what it can do and how it is.
#pragma once

#include "storage/command/controller_command.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/schema/array_controller.hpp"

namespace Operations {

class ReadArrayControllerInfo : public Core::OperationFor<Schema::ArrayController> {
 public:
  ReadArrayControllerInfo();
  Core::OperationReturn visit(Schema::ArrayController& controller) override;

  using Identify = payload::IDENTIFY_CONTROLLER;
  using SenseFeature = Reply<payload::SENSE_FEATURE>;

  // Which parts of the identify reply count.
  static bool isEvenMoreControllerFlagsValid(const Identify& identify);
  static bool isExtraControllerFlagsValid(const Identify& identify);
  static bool isSenseFeatureSupported(const Identify& identify);

  /// What a publisher works with. Feature pages are all zero when the controller has none.
  struct Source {
    Schema::ArrayController& controller;
    const Reply<Identify>& identify;
    const SenseFeature& senseFeature;
    bool senseFeatureSupported;
  };

 private:
  void publishFirmwareVersion(const Source& source);
  void classify(const Source& source);
  void publishIdentifyInfo(const Source& source);
  void publishDisabledConfigInfo(const Source& source);
  void checkForAbnormalLogicalDriveStatus(const Source& source, unsigned count);
  bool hasKnownLogicalDrives(const Source& source, unsigned count);

  static void publishCommandInfo(const Source& source);
  static void publishIdentifyControllerSupportInfo(const Source& source);
  static void publishManufacturingDataInfo(const Source& source);
};

}  // namespace Operations
