/*
 * Checks that the factory hands out one and the same root, which carries its version, is found by
 * its own unique id and has no children of its own accord.
 */
#include "storage/schema/mod_root.hpp"

#include <gtest/gtest.h>

#include "storage/catalogue.hpp"

namespace {

TEST(ModRoot, IsOneForTheProcessAndFindsNothingByItself) {
  Interface::StorageMod::InitializeModule();
  const auto root = Core::DeviceFactory::pRoot();
  EXPECT_EQ(root, Core::DeviceFactory::pRoot());
  EXPECT_EQ(root->getValueFor(names::ATTR_NAME_VANTLEMOD_VERSION), "6.10.8.0 2022-04-26");
  EXPECT_EQ(root->find(root->getValueFor(names::ATTR_NAME_UNIQUE_ID)), root);
  EXPECT_TRUE(root->children().empty());
  EXPECT_TRUE(root->hasOperation(names::OPERATION_DISCOVER_ARRAY_CONTROLLERS));
  EXPECT_FALSE(root->hasOperation(names::OPERATION_WRITE_BUS_RESCAN_TYPE)) << "nobody switched it on";
}

}  // namespace
