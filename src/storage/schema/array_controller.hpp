// A RAID controller of the KestroArray family: its arrays, drives, enclosures and ports hang below it.
#pragma once

#include "base/payloads.hpp"
#include "storage/command/concrete_devices.hpp"
#include "storage/command/questions.hpp"
#include "storage/core/device.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/relatives.hpp"
#include "storage/schema/feature_pages.hpp"
#include "storage/schema/listed.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/logical_devices.hpp"
#include "storage/system/physical_devices.hpp"

namespace Schema {

class ArrayController : public Core::Device, public ConcreteBMICDevice, public ConcreteSCSIDevice {
 public:
  /// What the controller can do, as it tells itself.
  struct Support {
    bool allowRAID56 = true;
    bool allowNWayMirror = false;
    bool RAID5Supported = false;
    bool extendedDrivemapSupport = false;
    bool over2TBSupport = false;
    bool splitMirrorSupport = false;
    bool isKestroArrayMode = true;  ///< RAID; otherwise it only passes its drives on
    bool powerlessTransform = false;
    std::uint32_t transformationMemorySize = 0;
  };

  ArrayController(const std::string& handle, std::uint16_t maxLogicalUnits, std::uint16_t maxPhysicalUnits,
                  std::string uniqueId)
      : Device(names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, copy_of<ArrayController>),
        ConcreteBMICDevice(handle, maxLogicalUnits, maxPhysicalUnits),
        ConcreteSCSIDevice(handle),
        uniqueId_(std::move(uniqueId)) {}

  Support support;
  /// `senseFeature` counts when the controller has feature pages.
  void InitializeSupport(const payload::IDENTIFY_CONTROLLER& identify, const SenseFeature& senseFeature,
                         bool hasSenseFeature);

  /// What it means when the controller refuses. It does so in many ways for a number that nothing has: whoever finds
  /// all that the controller counts has missed nothing then, and otherwise says so by miss().
  enum class Refusal { hides_something, is_an_answer };
  // Within one re-enumeration it isn't asked the same twice.
  template <class Trait>
  const SenseControllerCommand<Trait>& asked(const typename Trait::Address& address = {},
                                             Refusal refusal = Refusal::hides_something) {
    const auto& question = questions.ask<Trait>(*this, reenumeration(), address);
    if (!question.isAnswered() && (refusal != Refusal::is_an_answer || !question.isRefused())) miss<Trait>(address);
    return question;
  }
  template <class Trait>
  void miss(const typename Trait::Address& address) {
    if (const auto hidden = hiddenWithout<Trait>()) search_gaps::add(partInWords(address), *hidden);
  }
  /// What a device is that it lists with its tapes. Nobody misses a tape: whoever may miss a disk says so by miss().
  const SenseControllerCommand<PassThroughSpecialInquiryTrait>& inquired(std::uint16_t device) {
    return questions.ask<PassThroughSpecialInquiryTrait>(*this, reenumeration(), device);
  }
  const PhysicalDeviceIterator& physicalDevices() {
    return physicalDevices_.of(*this,
                               [&] { return PhysicalDeviceIterator(handle(), questions.patienceIn(reenumeration())); });
  }
  const LogicalDeviceIterator& logicalDevices() {
    return logicalDevices_.of(*this,
                              [&] { return LogicalDeviceIterator(handle(), questions.patienceIn(reenumeration())); });
  }
  Questions questions;

  void SetControllerStatusNotOk(std::string_view state);

  /// An older line, which doesn't tell all that it can do.
  bool isKelmarController() const {
    return getValueFor(names::ATTR_NAME_CONTROLLER_NAME).starts_with("ATTR_VALUE_CONTROLLER_NAME_KELMAR");
  }

  /// Whether it can change the layout of a logical drive that holds data.
  bool isATransformer() const { return support.transformationMemorySize != 0 || support.powerlessTransform; }

  // Of any controller, a failed one too.
  static bool IsOFARunning(const Core::AttributeSource& controller);
  static bool IsOFADelayedOrPending(const Core::AttributeSource& controller);

 private:
  /// Whom a question is about: the controller, or one of its drives.
  std::string partInWords(const BMICAddress&) const { return Core::SysMod::place_in_words(handle()); }
  std::string partInWords(const PhysicalDriveAddress& drive) const {
    return "device " + std::to_string(drive.number()) + " of " + Core::SysMod::place_in_words(handle());
  }

  std::string key() const override { return uniqueId_; }
  std::string toStringImpl() const override { return "AC:" + uniqueId_; }
  void UpdateWith(const Core::Device& found) override;
  /// Arrays come last: they are read when their drives have been.
  int rank(const Core::Device& child) const override { return child.type() == names::ATTR_VALUE_TYPE_ARRAY; }

  std::string uniqueId_;
  Listed<PhysicalDeviceIterator> physicalDevices_;
  Listed<LogicalDeviceIterator> logicalDevices_;
};

inline unsigned logicalDriveCount(const payload::IDENTIFY_CONTROLLER& identify) {
  return identify.bConfiguredLogicalDrives == 0xFF ? identify.wExtendedLogicalUnitCount.value()
                                                   : identify.bConfiguredLogicalDrives;
}

bool isActivatingFirmware(Core::Device& device);
/// Or is about to.
bool willActivateFirmware(Core::Device& device);
bool hasControllerProblem(Core::Device& device);

inline constexpr std::string_view activationComment =
    "The controller is performing Online Firmware Activation or delay <= 1 minute, config changes are disabled.";

// For filters of operations on a controller and what is below it.
inline const Core::Filter notDuringActivation = {
    {isActivatingFirmware, names::ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE, activationComment}};
inline const Core::Filter notDuringOrBeforeActivation = {
    {willActivateFirmware, names::ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE, activationComment}};
inline const Core::Filter onlyBehindArrayController = {
    {[](Core::Device& device) { return !Core::findUp<ArrayController>(device); },
     names::ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE, "Parent controller not found - probably an HBA."}};
inline const Core::Filter onlyWithStatusOk = {{hasControllerProblem,
                                               names::ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK,
                                               "Controller attr ATTR_NAME_STATUS is not OK"}};

}  // namespace Schema
