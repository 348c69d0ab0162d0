// TASK.xml, the file that says on which systems and for which devices a package may run.
#pragma once

#include "engine/xml/xml_handler_base.hpp"

namespace KestroComponent {

/// It stands for a package without restrictions until a file is parsed, such as this one:
///
///   <task>
///     <installation><install><install_caps online="yes"/></install></installation>
///     <dependencies>
///       <description>Their controller is too old, or they can't wait for the reboot</description>
///       <restrictions>
///         <expr operator="OR">
///           <expr-recursive operator="AND">
///             <expr operator="eq" lhs="device:AttrType" rhs="attr:CtrlAttrNameType"/>
///             <firmware_lt>5.00</firmware_lt>
///           </expr-recursive>
///           <expr-defer operator="eq" lhs="device:PhysicalDriveAttrModel" rhs="QN      SAS900"/>
///         </expr>
///       </restrictions>
///     </dependencies>
///   </task>
///
/// The first element in "restrictions" is an expression for Xml::XmlDeviceMatcher that holds for devices that must not
/// be flashed, and "description" tells a person why. Where expr-recursive holds, that goes for all below the device,
/// too: here for a controller that runs firmware before 5.00, with its drives. Where expr-defer holds, the device is
/// flashed all the same, but runs its new firmware only after a reboot. It is left out if it can't wait for that. Only
/// NVMe drives on an adapter run it at once even then, where they can.
///
/// "install_caps" has to be there. With online="no" the package doesn't run on a host that is at its ordinary work.
class TaskXmlHandler : public Xml::XmlHandlerBase {
 public:
  TaskXmlHandler();

  /// Whether the package may run while the system is at its ordinary work.
  bool canRunOnline() const;

 private:
  void check() const override;
};

}  // namespace KestroComponent
