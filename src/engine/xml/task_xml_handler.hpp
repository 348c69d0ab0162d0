// TASK.xml, the file that says on which systems and for which devices a package may run.
#pragma once

#include "engine/xml/xml_handler_base.hpp"

namespace KestroComponent {

/// It stands for a package without restrictions until a file is parsed. The first element in
/// "dependencies/restrictions" is an expression for Xml::XmlDeviceMatcher that holds for devices that must not be
/// flashed, and "dependencies/description" tells a person why.
class TaskXmlHandler : public Xml::XmlHandlerBase {
 public:
  TaskXmlHandler();

  /// Whether the package may run while the system is at its ordinary work.
  bool canRunOnline() const;

 private:
  void check() const override;
};

}  // namespace KestroComponent
