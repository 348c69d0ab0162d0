#include "host/esxi_host.hpp"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/stat.h>

#include <cerrno>
#include <csignal>
#include <fstream>
#include <thread>

#include "host/file.hpp"
#include "host/health_library.hpp"
#include "tests/support/temporary_folder.hpp"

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

TEST(EsxiHost, CarriesPackets) {
  const TemporaryFolder folder;
  ASSERT_EQ(mkfifo((folder / "node").c_str(), 0600), 0);
  const auto [node, error] = host::EsxiHost().open_node(folder / "node", host::Access::read_write);
  ASSERT_TRUE(node);
  const std::uint8_t request[] = {1, 2, 3};
  std::uint8_t reply[8] = {};
  EXPECT_EQ(node->write(request), 3u);
  EXPECT_EQ(node->read(reply), 3u) << "it waits for no more than there is";
  EXPECT_EQ(reply[2], 3);
  EXPECT_EQ(host::EsxiHost().open_node("/dev/full", host::Access::read_write).item->write(request), 0u);
}

TEST(EsxiHost, TellsWhereLinksLead) {
  const TemporaryFolder folder;
  const host::Link expected[] = {host::Link::to_device_node, host::Link::elsewhere, host::Link::elsewhere};
  const char* const targets[] = {"/dev/null", "/dev", "missing"};
  for (std::size_t i = 0; i < std::size(targets); ++i) {
    const std::filesystem::path link = folder / std::to_string(i);
    std::filesystem::create_symlink(targets[i], link);
    EXPECT_EQ(host::EsxiHost().link_at(link), expected[i]) << targets[i];
  }
  for (const char* path : {"/dev/null", "/dev/no-such-node"})
    EXPECT_EQ(host::EsxiHost().link_at(path), host::Link::none) << path;
}

TEST(EsxiHost, ReachesTheHealthDriverByItsLibrary) {
  const std::string path = "/dev/zrkhealth/crom";
  EXPECT_EQ(host::EsxiHost().open_node(path, host::Access::read_write).error, ENOENT);

  const TemporaryFolder folder;
  const auto installed = [&](const std::string& name, const std::string& file) {
    const std::filesystem::path place = folder / name, link = place / "libqnasmintrfc.so";
    std::filesystem::create_directory(place);
    std::filesystem::create_symlink(file, place / name);
    std::filesystem::create_symlink(name, link);
    return link.string();
  };
  auto* const open_nodes = reinterpret_cast<int (*)()>(dlsym(dlopen(FAKE_HEALTH_LIBRARY, RTLD_NOW), "fake_open_nodes"));
  for (const int version : {2, 3}) {
    const std::string library = installed("libqnasmintrfc.so." + std::to_string(version) + ".1", FAKE_HEALTH_LIBRARY);
    EXPECT_EQ(host::open_health_node("/dev/zrkhealth/other", O_RDWR, library).error, ENXIO);
    const auto [node, error] = host::open_health_node(path, O_RDWR, library);
    ASSERT_TRUE(node) << version;
    EXPECT_EQ(open_nodes(), 1);
    std::uint8_t record[20] = {};
    EXPECT_EQ(node->control(1, {record}), 0);
    EXPECT_EQ(record[0], 1);
    EXPECT_TRUE(version == 2 || record[1] == sizeof record);
    EXPECT_NE(node->control(0, {record}), 0);
  }
  EXPECT_EQ(open_nodes(), 0);

  for (const auto& library :
       {installed("libqnasmintrfc.so.3.2", FAKE_VMKERNEL), installed("no-version.so", FAKE_HEALTH_LIBRARY)})
    EXPECT_EQ(host::open_health_node(path, O_RDWR, library).error, ENOENT) << library;
}

TEST(EsxiHost, ReadsEntriesUpToALimit) {
  host::EsxiHost esxi;
  EXPECT_EQ(esxi.read_entry("/proc/self/comm", 4).value().size(), 4u);
  EXPECT_EQ(esxi.read_entry("/proc/no-such-entry", 4), std::nullopt);
  EXPECT_EQ(esxi.read_entry("/proc", 4), std::nullopt);
  EXPECT_EQ(esxi.list_entries("/proc/self/task").size(), 1u);
  EXPECT_TRUE(esxi.list_entries("/proc/no-such-entry").empty());
}

TEST(EsxiHost, WritesEntriesThatAreThere) {
  host::EsxiHost esxi;
  const TemporaryFolder folder;
  const std::string file = folder / "entry";
  const std::uint8_t content[] = {'n', 'e', 'w'};
  EXPECT_EQ(esxi.write_entry(file, content), ENOENT);
  std::ofstream(file) << "old";
  EXPECT_EQ(esxi.write_entry(file, content), 0);
  EXPECT_EQ(esxi.read_entry(file), "new");
  EXPECT_EQ(esxi.write_entry("/dev/full", content), ENOSPC);
  EXPECT_EQ(esxi.remove_entry(file), 0);
  EXPECT_EQ(esxi.remove_entry(file), ENOENT);
}

TEST(EsxiHost, SeesMemoryFromAnyAddressOn) {
  const TemporaryFolder folder;
  const std::string file = folder / "memory";
  std::ofstream(file) << std::string(10000, '-') << "table" << std::string(10000, '-');
  EXPECT_EQ(host::File(file, O_RDONLY).mapped(10000, 5), "table");
  EXPECT_EQ(host::File(folder / "none", O_RDONLY).mapped(10000, 5), std::nullopt);
}

/// As an old C library has it, for all children of these tests: what isn't there is started too, and ends with 127.
extern "C" int posix_spawnp(pid_t* child, const char* program, const posix_spawn_file_actions_t* files,
                            const posix_spawnattr_t* attributes, char* const words[], char* const environment[]) {
  static const auto spawn = reinterpret_cast<decltype(&posix_spawnp)>(dlsym(RTLD_NEXT, "posix_spawnp"));
  if (spawn(child, program, files, attributes, words, environment) == 0) return 0;
  const char* const failing[] = {"sh", "-c", "exit 127", nullptr};
  return spawn(child, "sh", files, attributes, const_cast<char**>(failing), environment);
}

using End = host::ChildResult::End;
constexpr std::chrono::seconds long_enough(30);

TEST(EsxiHost, RunsChildrenInAGroupOfTheirOwn) {
  host::EsxiHost esxi;
  const auto shell = [&](const char* commands) { return esxi.run({"sh", "-c", commands}, long_enough); };
  const auto child = esxi.run({"sh", "-c", "echo out; echo $1 >&2; exit 3", "sh", "a 'b' $c"}, long_enough);
  EXPECT_EQ(child.end, End::exit);
  EXPECT_EQ(child.number, 3);
  EXPECT_EQ(child.output, "out\na 'b' $c\n");
  const auto killed = shell("kill -9 $$");
  EXPECT_EQ(killed.end, End::signal);
  EXPECT_EQ(killed.number, SIGKILL);
  const auto missing = esxi.run({"./no-such-program"}, long_enough);
  EXPECT_EQ(missing.end, End::not_started);
  EXPECT_EQ(missing.number, ENOENT);

  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(shell("sleep 9 & echo done").output, "done\n");
  EXPECT_EQ(shell("exec >&- 2>&-; sleep 0.2; exit 4").number, 4);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "it waits for what a child left behind";

  EXPECT_EQ(shell("[ $(cut -d' ' -f5 /proc/$$/stat) = $$ ]").number, 0);
}

/// A tool that checks its writes must be able to finish, however much it tells.
TEST(EsxiHost, ReadsAllThatAChildWrites) {
  for (const auto at_limit : {host::AtLimit::killed, host::AtLimit::left_running}) {
    const auto child =
        host::EsxiHost().run({"sh", "-c", "echo begin; head -c 5000000 /dev/zero && echo end"}, long_enough, at_limit);
    EXPECT_EQ(child.end, End::exit);
    EXPECT_EQ(child.number, 0);
    EXPECT_TRUE(child.output.starts_with("begin\n"));
    EXPECT_TRUE(child.output.ends_with("end\n"));
    EXPECT_EQ(child.output.size(), host::ChildResult::longest_output);
  }
}

TEST(EsxiHost, EndsAChildThatHangsWithAllThatItStarted) {
  const TemporaryFolder folder;
  const std::string file = folder / "late";
  const auto start = std::chrono::steady_clock::now();
  const auto child = host::EsxiHost().run({"sh", "-c", "echo begun; (sleep 1; touch $0) & sleep 30", file},
                                          std::chrono::milliseconds(300));
  EXPECT_EQ(child.end, End::out_of_time);
  EXPECT_EQ(child.output, "begun\n");
  std::this_thread::sleep_until(start + std::chrono::milliseconds(1500));
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST(EsxiHost, LeavesAChildAloneThatMustNotBeKilled) {
  const TemporaryFolder folder;
  const std::string file = folder / "late";
  // By then nobody reads what it writes, and more than a pipe holds.
  const char* const commands = "sleep 1; head -c 300000 /dev/zero; echo end; touch $0";
  const auto child =
      host::EsxiHost().run({"sh", "-c", commands, file}, std::chrono::milliseconds(100), host::AtLimit::left_running);
  EXPECT_EQ(child.end, End::out_of_time);
  for (int i = 0; i < 300 && !std::filesystem::exists(file); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_TRUE(std::filesystem::exists(file));
}

}  // namespace
