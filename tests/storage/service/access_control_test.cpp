/*
 * Checks the commands that read hosts, host modes and host attributes from a storage system, and
 * the one that writes attributes. The scripted device hands out its prepared answers in order and
 * records what it was sent, so both the command bytes and the parsed entries can be compared. A
 * reply states its own length, but the entries also have to fit the buffer that was asked for. The
 * last test sends commands over the simulated roads and searches the debug log for the key.
 */
#include "storage/service/access_control.hpp"

#include <gtest/gtest.h>

#include "storage/command/concrete_devices.hpp"
#include "storage/common/debug_logger.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/roads.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Texts = std::vector<std::string>;

constexpr AccessKey key{1, 2, 3, 4, 5, 6, 7, 8};

TEST(AccessControl, ReadsHostsAsFarAsTheyCame) {
  ScriptedDevice system;
  // These are the full buffer sizes, which return in the command blocks as 0x0A08, 0x0A1C and
  // 0x13E0.
  Bytes list(2568), modes(2588), attributes(5088);
  list[1] = 1;
  list[3] = 2;
  list[32 + 40 + 8] = 0x50;
  // The length counts the generation of 4 bytes and two entries of 20. The entries start at byte
  // 8, so the second one is at 28.
  modes[3] = 4 + 2 * 20;
  modes[7] = 9;
  modes[28] = 3;
  std::ranges::copy(std::string_view("ESXi"), &modes[32]);
  attributes[3] = 4 + 40;
  attributes[8 + 31] = 'z';

  SSP1ReportACL hosts(key);
  ReportHostModes host_modes;
  ReportHostAttributes host_attributes(key);
  // The answers are used up in order, so the commands have to run in the order of the line below.
  system.answers = {{.data = list}, {.data = modes}, {.data = attributes}};
  ASSERT_TRUE(hosts(system) && host_modes(system) && host_attributes(system));
  EXPECT_EQ(system.blocks(), (Texts{"86000102030405060708"
                                    "00000A080000",
                                    "86180000000000000000"
                                    "00000A1C0000",
                                    "86190102030405060708"
                                    "000013E00000"}));
  EXPECT_EQ(hosts.result()->result, 1);
  ASSERT_EQ(hosts.entries().size(), 2);
  EXPECT_EQ(hosts.entries()[1].identifier[0], 0x50);
  EXPECT_EQ(host_modes.result()->generation, 9);
  ASSERT_EQ(host_modes.entries().size(), 2);
  EXPECT_EQ(host_modes.entries()[1].number, 3);
  EXPECT_EQ(std::string_view(host_modes.entries()[1].name, 4), "ESXi");
  ASSERT_EQ(host_attributes.entries().size(), 1);
  EXPECT_EQ(host_attributes.entries()[0].name[15], 'z');

  // More than was asked for, and less than the generation alone.
  const Bytes endless(8, 0xFF), nothing(8);
  // The stated lengths exceed the buffers, which then set the limit: (2568 - 32) / 40 = 63, (2588
  // - 8) / 20 = 129 and (5088 - 8) / 40 = 127. The last answer states a length of 0, and taking
  // the 4 bytes of the generation from it must not wrap around.
  system.answers = {{.data = endless}, {.data = endless}, {.data = endless}, {.data = nothing}};
  ASSERT_TRUE(hosts(system) && host_modes(system) && host_attributes(system));
  EXPECT_EQ(hosts.entries().size(), 63);
  EXPECT_EQ(host_modes.entries().size(), 129);
  EXPECT_EQ(host_attributes.entries().size(), 127);
  ASSERT_TRUE(host_modes(system));
  EXPECT_TRUE(host_modes.entries().empty());
}

TEST(AccessControl, SetsAllAttributesOfAHostOrNone) {
  ScriptedDevice system;
  std::vector<HostAttribute> attributes(1);
  attributes[0] = {
      .mode = 5, .flags = 0xFF, .others1 = {1}, .identifier = {6}, .name = {'n'}, .value = {7}, .others2 = {1}};
  MaintainHostAttributes set(attributes, {0x21, 0x22}, 0x01020304, key);
  ASSERT_TRUE(set(system));
  EXPECT_EQ(system.blocks(), Texts{"87190000000000000000"
                                   "000000440000"});
  // A header of 28 bytes comes before the entry of 40, together the 0x44 of the command. Of the
  // flags just the top bit is sent, and the two reserved parts stay zero although they were filled
  // above.
  Bytes expected(28 + 40);
  std::ranges::copy(key, &expected[4]);
  std::ranges::copy(Bytes{0x21, 0x22}, &expected[12]);
  std::ranges::copy(Bytes{1, 2, 3, 4, 5, 0x80}, &expected[24]);
  expected[28 + 8] = 6;
  expected[28 + 16] = 'n';
  EXPECT_EQ(system.sent[0].data, expected);
  system.answers = {Answer::check(5, 0x26)};
  EXPECT_FALSE(set(system));

  system.sent.clear();
  // 127 attributes are the most that one command takes. With one more nothing is sent at all, not
  // a part of the list, which is why the device has seen a single command.
  attributes.resize(127);
  EXPECT_TRUE(MaintainHostAttributes(attributes, {}, 1)(system));
  attributes.resize(128);
  EXPECT_FALSE(MaintainHostAttributes(attributes, {}, 1)(system));
  EXPECT_EQ(system.sent.size(), 1);
}

TEST(AccessControl, KeepsTheKeyOutOfTheLog) {
  struct Lines : Common::OutputStream {
    void Accept(std::string_view line) override { text += line; }
    std::string text;
  };
  // A repeated byte is easy to find in a hex dump, whether or not the bytes are set apart by
  // blanks.
  AccessKey secret;
  secret.fill(0xA7);
  for (const Road& road : all_roads()) {
    const Machine machine{road.adapter, "sas-drive"};
    const auto lines = std::make_shared<Lines>();
    Common::DebugLogger::RegisterDebugOutputStream(~0, lines);
    ConcreteSCSIDevice device(road.to(road.sas_drive));
    ReportHostModes{secret}(device);
    MaintainHostAttributes({}, {}, 1, secret)(device);
    Common::DebugLogger::UnRegisterAllDebugOutputStreams();
    // Without the command in the log, the missing key would prove nothing.
    EXPECT_NE(lines->text.find("8618"), std::string::npos) << road.adapter;
    for (const std::string_view told : {"A7A7", "A7 A7"})
      EXPECT_EQ(lines->text.find(told), std::string::npos) << road.adapter;
  }
}

}  // namespace
