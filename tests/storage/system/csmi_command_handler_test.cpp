/*
 * Checks the CSMI requests to a host bus adapter through its device node. The adapter is asked for
 * its configuration, driver and status first, then for its phys. The address found at a phy is
 * then used to send SMP requests to the expander there.
 */
#include "storage/system/csmi_command_handler.hpp"

#include <gtest/gtest.h>

#include "base/driver_record.hpp"
#include "base/text.hpp"
#include "tests/support/machine.hpp"

namespace {

using Core::SysMod::CSMICommandHandler;
using Core::SysMod::OpenDeviceNode;

TEST(CsmiCommandHandler, AsksAnAdapterForItselfAndItsPhys) {
  const Machine machine{"host-bus-adapter serial=HBA7", "sas-drive", "expander", "sata-drive",
                        "expander on=host-bus-adapter"};
  OpenDeviceNode node = OpenDeviceNode::at("/dev/mpt2ctl:0");
  const auto configuration = CSMICommandHandler::SendHBAControllerConfigCommand(node);
  ASSERT_TRUE(configuration);
  EXPECT_EQ(field_text(configuration->serialNumber), "HBA7");
  EXPECT_EQ(configuration->firmwareRevision[2], 7);
  EXPECT_EQ(CSMICommandHandler::SendDriverInfoCommand(node)->revision[0], 20);
  EXPECT_EQ(CSMICommandHandler::SendControllerStatusCommand(node)->status, 1u);

  Csmi_Record<Csmi_PhyInfo> phys{};
  ASSERT_EQ(CSMICommandHandler::SendCSMICommand(node, CsmiIoctl::phy_info, driver_record(phys).bytes), 0);
  const std::uint8_t end_device = 0x10, expander = 0x20, nothing = 0;
  // Phy 0 has the SAS drive, phys 1 and 2 the two expanders, and phy 3 nothing. The SATA drive
  // isn't listed, as it sits behind the first expander.
  for (const auto& [phy, type] : {std::pair(0, end_device), {1, expander}, {2, expander}, {3, nothing}})
    EXPECT_EQ(phys.body.phys[phy].attachedType, type) << phy;

  // DISCOVER for the expander's first phy, and for one that it doesn't have.
  std::vector<std::uint8_t> request(8), response(40);
  Interface::SysMod::Command::SMPRequest discover;
  discover.sasAddress = phys.body.phys[1].attachedSasAddress;
  discover.request = request;
  discover.response = response;
  // Phy, SMP result and attached protocols: 0x01 is a SATA device, and result 0x10 says that
  // there's no such phy.
  for (const auto& [phy, result, protocols] : {std::tuple(0, 0x00, 0x01), {1, 0x10, 0x00}}) {
    // The call writes the answer's frame type back into the request, so it has to be set again
    // each round.
    discover.frameType = 0x40;
    discover.function = 0x10;
    // The four header bytes are kept outside this buffer, so byte 9 of the frame, the phy, is byte
    // 5 here.
    request[5] = static_cast<std::uint8_t>(phy);
    ASSERT_EQ(CSMICommandHandler::SendCSMISMPPassthruCommand(node, discover), 0);
    EXPECT_EQ(discover.returned[0], result);
    EXPECT_EQ(response[11], protocols);
  }
  machine->traffic.answer(simulator::any_command(), {});
  EXPECT_EQ(CSMICommandHandler::SendCSMISMPPassthruCommand(node, discover), 0);
  EXPECT_EQ(discover.frameType, 0) << "the answer was empty";

  OpenDeviceNode missing = OpenDeviceNode::at("/dev/mpt2ctl:1");
  EXPECT_FALSE(missing.isOpen());
  EXPECT_FALSE(CSMICommandHandler::SendHBAControllerConfigCommand(missing));
}

}  // namespace
