/*
 * Checks the filters that refuse an operation because of the state of a controller, and the
 * finders that lead from a device to the controller or storage system above it. The trees are put
 * together by hand with receive, without a simulated machine. A filter asked about a drive answers
 * from the attributes of its controller, so publishing on the controller changes the answer for
 * the drive. The finders depend on the links of the tree and find nothing once these are gone.
 */
#include "storage/schema/array_controller.hpp"

#include <gtest/gtest.h>

#include "storage/schema/failed_array_controller.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/schema/physical_drive.hpp"
#include "storage/schema/storage_system.hpp"

namespace {

// An empty text stands for a filter that lets the device pass.
std::string reason(const Core::Filter& filter, Core::Device& device) {
  const auto refusal = filter.refusal(device);
  return refusal ? refusal->getValueFor(names::ATTR_NAME_UNAVAILABLE_REASON) : "";
}

TEST(ArrayController, DecidesWhatIsDoneToItsDrives) {
  const auto root = std::make_shared<Schema::ModRoot>();
  const auto controller = std::make_shared<Schema::ArrayController>("", std::uint16_t{1}, std::uint16_t{1}, "1");
  const auto unusable = std::make_shared<Schema::FailedArrayController>("2");
  const auto drive = std::make_shared<Schema::PhysicalDrive>("", std::uint16_t{1}, Schema::PhysicalDrive::data);
  root->receive(controller);
  root->receive(unusable);
  controller->receive(drive);

  const std::string not_ok(names::ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK);
  // This has to come before the first Publish: a status that nobody has told counts as not OK.
  EXPECT_EQ(reason(Schema::onlyWithStatusOk, *drive), not_ok) << "before its status is known";
  for (const auto& device : Core::Device::Devices{controller, drive}) {
    controller->Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK);
    EXPECT_EQ(reason(Schema::onlyWithStatusOk, *device), "");
    controller->Publish(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_NOT_OK);
    EXPECT_EQ(reason(Schema::onlyWithStatusOk, *device), not_ok);
  }
  // Neither of these can show a good status: the failed controller was given none, and the root
  // has no controller above it.
  EXPECT_EQ(reason(Schema::onlyWithStatusOk, *unusable), not_ok);
  EXPECT_EQ(reason(Schema::onlyWithStatusOk, *root), not_ok);

  // Three states let an operation through, and a text that isn't among them refuses it, so an
  // unknown state errs on the side of refusal.
  const std::pair<std::string_view, std::string_view> activations[] = {
      {names::ATTR_VALUE_OFA_STATUS_NOT_RUNNING, ""},
      {names::ATTR_VALUE_OFA_STATUS_INITIATE_DELAYING, ""},
      {names::ATTR_VALUE_OFA_STATUS_INITIATE_PENDING, ""},
      {"any other", names::ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE},
  };
  // Here a missing status lets the operation pass, the opposite of onlyWithStatusOk, and so does a
  // missing controller.
  EXPECT_EQ(reason(Schema::notDuringActivation, *drive), "");
  EXPECT_EQ(reason(Schema::notDuringActivation, *root), "");
  for (const auto& [status, expected] : activations) {
    controller->Publish(names::ATTR_NAME_OFA_STATUS, status);
    EXPECT_EQ(reason(Schema::notDuringActivation, *drive), expected) << status;
  }
}

TEST(ArrayController, IsFoundFromWhatHangsBelowItOnlyInTheTree) {
  const auto root = std::make_shared<Schema::ModRoot>();
  const auto unusable = std::make_shared<Schema::FailedArrayController>("1");
  const auto drive = std::make_shared<Schema::PhysicalDrive>("", std::uint16_t{1}, Schema::PhysicalDrive::data);
  root->receive(unusable);
  unusable->receive(drive);
  for (const auto find : {Schema::arrayControllerFinder, Schema::storageSystemFinder}) {
    EXPECT_EQ(find(*drive), unusable);
    EXPECT_EQ(find(*unusable), unusable);
    EXPECT_EQ(find(*root), nullptr);
  }
  // The local pointers keep the controller and the drive alive, so the finders must return null
  // because the tree was taken apart, not because the objects are gone.
  root->Reset();
  for (const auto find : {Schema::arrayControllerFinder, Schema::storageSystemFinder}) EXPECT_EQ(find(*drive), nullptr);
}

}  // namespace
