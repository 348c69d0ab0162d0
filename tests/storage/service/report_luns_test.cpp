#include "storage/service/report_luns.hpp"

#include <gtest/gtest.h>

#include "storage/command/concrete_devices.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/roads.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Texts = std::vector<std::string>;

TEST(ReportLuns, ReadsTheWholeList) {
  ScriptedDevice controller;
  Bytes list{0, 0, 0, 16, 0, 0, 0, 0};
  list.resize(24, 5);
  controller.answers = {{.data = list}, {.data = list}};
  ReportLogicalLuns plain;
  ASSERT_TRUE(plain(controller));
  EXPECT_EQ(controller.blocks(), (Texts{"C20000000000000000080000", "C20000000000000000180000"}));
  EXPECT_EQ(plain.entries(), std::vector<LunAddress>(2, LunAddress{5, 5, 5, 5, 5, 5, 5, 5}));

  ReportPhysicalLunsType2 physical;
  list[4] = 1;
  controller.answers = {{.data = list}};
  EXPECT_FALSE(physical(controller)) << "a list of another form";
  list[4] = 2;
  controller.answers = {{.data = list}, Answer::check(4, 0)};
  EXPECT_FALSE(physical(controller));
  EXPECT_TRUE(physical.entries().empty());
}

TEST(ReportLuns, FindsWhatAControllerHas) {
  const Machine machine{"controller", "sas-drive", "sata-drive", "logical-drive"};
  ConcreteSCSIDevice controller(roads_to_controllers()[0].to(controller_address, "ARRAY_CONTROLLER"));
  ReportPhysicalLunsType2 physical;
  ReportLogicalLuns plain;
  ReportLogicalLunsEx logical;
  ASSERT_TRUE(physical(controller) && plain(controller) && logical(controller));
  EXPECT_EQ(physical.entries().size(), 2);
  ASSERT_EQ(logical.entries().size(), 1);
  EXPECT_EQ(plain.entries(), std::vector{logical.entries()[0].lun});
}

}  // namespace
