#include "host/esxi_host.hpp"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cerrno>

namespace {

const host::ManagementSignature fake{0x01000000, "fake.api", "com.example", {}};

TEST(EsxiHost, CarriesCallsToANativeDriver) {
  host::EsxiHost esxi{host::Vmkernel(FAKE_VMKERNEL, FAKE_VMKERNEL)};
  EXPECT_EQ(esxi.system_version(), "8.0.2");
  EXPECT_EQ(esxi.open_session({0x01000000, "other.api", "com.example", {}}).error, 42);

  auto [session, error] = esxi.open_session(fake);
  ASSERT_TRUE(session);
  std::uint8_t number[] = {7}, packet[12] = {}, buffer[4] = {};
  EXPECT_EQ(session->invoke(18, {{number}, {packet, {{4, buffer}}}}), 0);
  EXPECT_EQ(buffer[3], 7);
  EXPECT_EQ(session->invoke(19, {{number}, {packet}}), 43);
  EXPECT_NE(session->invoke(18, {{number}, {packet, {{5, buffer}}}}), 0) << "the address would not fit into the record";

  auto* const open_sessions = reinterpret_cast<int (*)()>(dlsym(dlopen(FAKE_VMKERNEL, RTLD_NOW), "fake_open_sessions"));
  EXPECT_EQ(open_sessions(), 1);
  session.reset();
  EXPECT_EQ(open_sessions(), 0);
}

TEST(EsxiHost, SaysSoWhereTheLibrariesOfEsxiAreMissing) {
  host::EsxiHost elsewhere{host::Vmkernel("libmissing.so", "libmissing.so")};
  EXPECT_EQ(elsewhere.system_version(), std::nullopt);
  const auto [session, error] = elsewhere.open_session(fake);
  EXPECT_FALSE(session);
  EXPECT_NE(error, 0);
}

TEST(EsxiHost, ReportsTheErrorsOfDeviceNodes) {
  host::EsxiHost esxi;
  EXPECT_EQ(esxi.open_node("/dev/no-such-node", host::Access::read_write).error, ENOENT);

  const auto [node, error] = esxi.open_node("/dev/null", host::Access::read_write);
  ASSERT_TRUE(node);
  std::uint8_t record[16] = {}, buffer[1];
  EXPECT_EQ(node->control(0x2285, {record}), ENOTTY);
  EXPECT_EQ(node->control(0x2285, {record, {{9, buffer}}}), EINVAL);
}

TEST(EsxiHost, ReadsEntriesUpToALimit) {
  host::EsxiHost esxi;
  EXPECT_EQ(esxi.read_entry("/proc/self/comm", 4).value().size(), 4u);
  EXPECT_EQ(esxi.read_entry("/proc/no-such-entry", 4), std::nullopt);
  EXPECT_EQ(esxi.read_entry("/proc", 4), std::nullopt);
  EXPECT_EQ(esxi.list_entries("/proc/self/task").size(), 1u);
  EXPECT_TRUE(esxi.list_entries("/proc/no-such-entry").empty());
}

TEST(EsxiHost, RunsChildrenInAGroupOfTheirOwn) {
  host::EsxiHost esxi;
  const auto child = esxi.run({"sh", "-c", "echo out; echo $1 >&2; exit 3", "sh", "a 'b' $c"});
  EXPECT_EQ(child.status, 3);
  EXPECT_EQ(child.output, "out\na 'b' $c\n");
  EXPECT_EQ(esxi.run({"sh", "-c", "kill -9 $$"}).status, 128 + 9);
  EXPECT_EQ(esxi.run({"./no-such-program"}).status, 127);

  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(esxi.run({"sh", "-c", "sleep 9 & echo done"}).output, "done\n");
  EXPECT_EQ(esxi.run({"sh", "-c", "exec >&- 2>&-; sleep 0.2; exit 4"}).status, 4);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "it waits for what a child left behind";

  const std::string own_group = "[ $(cut -d' ' -f5 /proc/$$/stat) = $$ ]";
  EXPECT_EQ(esxi.run({"sh", "-c", own_group}).status, 0);
}

}  // namespace
