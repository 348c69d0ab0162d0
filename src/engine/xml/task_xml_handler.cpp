#include "engine/xml/task_xml_handler.hpp"

#include "base/text.hpp"

namespace KestroComponent {
namespace {

constexpr const char* online = "installation/install/install_caps/online";

}  // namespace

TaskXmlHandler::TaskXmlHandler() {
  parse("<task><installation><install><install_caps online=\"yes\"/></install></installation></task>");
}

bool TaskXmlHandler::canRunOnline() const { return upper_case(root_.getAttributeValue(online)) == "YES"; }

void TaskXmlHandler::check() const {
  if (root_[online].empty()) throw InvalidOrMissingTagException() << "Attribute Value At: " << online;
}

}  // namespace KestroComponent
