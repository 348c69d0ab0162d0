#include "storage/catalogue.hpp"

#include <gtest/gtest.h>

#include "storage/core/operation_registry.hpp"

namespace {

TEST(Catalogue, ForgetsNoOperation) {
  Interface::StorageMod::InitializeModule();
  EXPECT_EQ(Core::undeclaredOperations(), std::vector<std::string_view>()) << "their rows have no line in it";
}

}  // namespace
