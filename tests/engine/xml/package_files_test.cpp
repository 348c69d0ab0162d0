/*
 * Checks the readers of the two XML files that describe a package: one tells whether it may run
 * online, the other gives its names, type, target models and version. The sample package in the
 * source tree serves as valid input, and the failure cases are made from it by replacing one text.
 * Both handlers throw while parsing if something required is missing, so their getters work on
 * complete data.
 */
#include <gtest/gtest.h>

#include "engine/runtime/files.hpp"
#include "engine/xml/component_xml_handler.hpp"
#include "engine/xml/task_xml_handler.hpp"
#include "tests/support/hardware.hpp"

using KestroComponent::ComponentXmlHandler;
using KestroComponent::TaskXmlHandler;

namespace {

// SOURCE_FOLDER has to be defined by the build as a string literal, since it is joined to the next
// one at compile time.
const std::string sample = SOURCE_FOLDER "/sample/controller";

TEST(TaskXmlHandler, TellsWhetherThePackageRunsOnline) {
  TaskXmlHandler task;
  EXPECT_TRUE(task.canRunOnline()) << "without a file";
  // The handler is reused, so each call also shows that a new file replaces the earlier answer.
  const auto parse = [&](const std::string& online) {
    task.parse("<any><installation><install><install_caps " + online + "/></install></installation></any>");
    return task.canRunOnline();
  };
  // Case, leading spaces and further words don't matter. A value of just a space means no, whereas
  // an empty value is treated like a missing attribute and throws.
  EXPECT_TRUE(parse("online=' yEs always'"));
  EXPECT_FALSE(parse("online='no'"));
  EXPECT_FALSE(parse("online=' '"));
  EXPECT_THROW(parse("online=''"), TaskXmlHandler::InvalidOrMissingTagException);
  EXPECT_THROW(parse("on='yes'"), TaskXmlHandler::InvalidOrMissingTagException);
}

/// The sample's description with one text in place of another.
std::string description(const std::string& from, const std::string& to) {
  // Only the first occurrence is replaced. If the sample doesn't hold the text, find returns npos
  // and replace throws std::out_of_range, so a changed sample can't go unnoticed.
  std::string text =
      FileManager::FileHandler(sample + "/CP000001.xml", FileManager::FileHandler::Mode::read).read().value();
  return text.replace(text.find(from), from.size(), to);
}

TEST(ComponentXmlHandler, ReadsTheSample) {
  ComponentXmlHandler component;
  component.parseFile(sample + "/CP000001.xml");
  EXPECT_EQ(component.getFilename(), "CP000001.zvexe");
  EXPECT_EQ(component.getType(), "firmware:sd:ctrl");
  EXPECT_EQ(component.getName("en"), "Firmware for the simulated Kestro Array controller");
  EXPECT_EQ(component.getAltName("en"), "Simulated Kestro Array firmware");
  // The language must match in case; an unknown one gives an empty name, not an exception.
  EXPECT_EQ(component.getName("EN"), "");
  EXPECT_EQ(component.getVersion(), "5.20");
  EXPECT_EQ(component.getFirmwareImageName(), "");

  // The controller that its image and its description mean is that of simulator/README.md.
  Hardware hardware;
  // The sample names its model 08009005: the halves of this subsystem ID, 9005 and 0800, in the
  // opposite order.
  hardware.add("ctrl", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER, {{names::ATTR_NAME_SUBSYSTEM_ID_HEX, "90050800"}});
  const hal::FlashDevice::Ctrl controller("ctrl", &hardware);
  EXPECT_EQ(component.getNode(ComponentXmlHandler::xmlPathToTargetModels)["sw_key/name"], controller.flashModel());
  // The description now says 5.10 while the image in the sample's folder still says 5.20, so the
  // result shows which of them was used. Without a readable folder the description's version
  // applies.
  component.parse(description("\"5.20\"", "\"5.10\""));
  EXPECT_EQ(component.getVersion(controller, sample), "5.20");
  EXPECT_EQ(component.getVersion(controller, "/nowhere"), "5.10");
}

TEST(ComponentXmlHandler, SaysWhatADescriptionLacks) {
  // Adds a second group of keys after the sample's valid one, to show that a later key without a
  // path is found too.
  const std::string other_model =
      "<sw_keys_and><sw_key name=\"XY\"><sw_key_expectedpath/></sw_key></sw_keys_and></sw_keys>";
  const std::string type = "/sw_keys/sw_keys_and/sw_key/sw_key_expectedpath";
  // Most rows empty a value, which must be reported like a missing one. The last renames the
  // attribute instead.
  const struct {
    std::string from, to, problem;
  } cases[] = {
      {"CP000001.zvexe", "", "Element Value At: /filename"},
      {"firmware:sd:ctrl", "", "Element Value At: " + type},
      {"08009005", "", "Attribute 'name' at: sw_keys/sw_keys_and/sw_key"},
      {"</sw_keys>", other_model, "Element Value At: " + type},
      {"Firmware for the simulated Kestro Array controller", "", "Element Value At: /name/name_xlate"},
      {"Simulated Kestro Array firmware", "", "Element Value At: /alt_name/alt_name_xlate"},
      {"version value=", "version is=", "Attribute Value At: /version/value"},
  };
  for (const auto& [from, to, problem] : cases) {
    try {
      ComponentXmlHandler().parse(description(from, to));
      ADD_FAILURE() << problem;
    } catch (const ComponentXmlHandler::InvalidOrMissingTagException& error) {
      EXPECT_EQ(error.what(), "A required tag in the XML data is missing\n\t" + problem);
    }
  }
}

}  // namespace
