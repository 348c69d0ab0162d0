#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

#include "base/text.hpp"
#include "simulator/scsi_device.hpp"
#include "tests/support/controller.hpp"
#include "tests/support/machine.hpp"

namespace {

using controller::lun;

class HostFile : public testing::Test {
 protected:
  void write(std::string_view text) { std::ofstream(path_) << text; }
  std::string read() const { return (std::ostringstream() << std::ifstream(path_).rdbuf()).str(); }
  void TearDown() override { std::filesystem::remove(path_); }

  const std::filesystem::path path_ =
      std::filesystem::temp_directory_path() /
      (std::string(testing::UnitTest::GetInstance()->current_test_info()->name()) + std::to_string(getpid()));
};

TEST_F(HostFile, KeepsWhatDevicesLearn) {
  write("# my host\n\ncontroller model=\"Kestro Array 16i\"\nsas-drive firmware=SA01 serial=7\n");
  {
    const Machine machine(path_);
    auto& drive = machine->device<simulator::ScsiDevice>("sas-drive");
    const auto image = simulator::firmware_image("sas-drive", "SA02", 1024);
    const std::array<std::uint8_t, 10> deferred = {0x3B, 0x0E, 0, 0, 0, 0, 0, 0x04, 0x00, 0};
    EXPECT_TRUE(controller::send(deferred, image, lun(0)).good);
    EXPECT_EQ(drive.firmware().pending(), "SA02");
  }
  EXPECT_EQ(read(),
            "# my host\n\ncontroller model=\"Kestro Array 16i\"\nsas-drive firmware=SA01 serial=7 pending=SA02\n");

  ASSERT_EQ(std::system((SOURCE_FOLDER "/simulator/reboot " + path_.string()).c_str()), 0);
  const Machine again(path_);
  EXPECT_EQ(again->device<simulator::ScsiDevice>("sas-drive").firmware().running(), "SA02");
  EXPECT_EQ(again->device<simulator::ScsiDevice>("sas-drive").firmware().pending(), "");
}

TEST_F(HostFile, IsRefusedWithTheLineThatIsWrong) {
  const auto drives = [](int count) {
    std::string lines;
    for (int i = 0; i < count; ++i) lines += "\nsas-drive";
    return lines;
  };
  const std::pair<std::string, std::string> lines[] = {
      {"controler", "there is no kind of device called 'controler'"},
      {"controller frimware=1", "'controller' has no setting 'frimware'"},
      {"controller firmware", "'firmware' is not a setting of the form name=value"},
      {"controller pci=9005", "pci is not of the form"},
      {"controller firmware=123456789012345678901234567890123", "the version '12"},
      {"controller model=\"A", "a quotation mark is not closed"},
      {"sas-drive", "'sas-drive' needs a controller above it"},
      {"sas-drive on=expander", "the host has no device 'expander'"},
      {"controller\nenclosure" + drives(256), "no bay is left for it"},
      {"controller\nenclosure" + drives(255) + "\nenclosure" + drives(2), "the controller has numbers for 256 devices"},
      {"controller max-drives=128" + drives(129), "the controller has numbers for 128 devices"},
      {"controller\nsas-drive\nlogical-drive drives=",
       "raid=0 needs more drives: at least as many as drives=1-1 names"},
      {"controller" + drives(3) + "\nlogical-drive raid=50 drives=1-3", "raid=50 needs more drives"},
  };
  for (const auto& [line, reason] : lines) {
    write("# one\n" + line + "\n");
    try {
      const Machine machine(path_);
      ADD_FAILURE() << line << " was taken";
    } catch (const std::runtime_error& error) {
      const std::string last = "line " + std::to_string(2 + std::ranges::count(line, '\n'));
      EXPECT_NE(std::string(error.what()).find(last + ": " + reason), std::string::npos) << error.what();
    }
  }
}

TEST(SimulatedHost, HasHealthyDevicesThatTellWhoTheyAre) {
  const Machine machine{"controller serial=C7", "sas-drive", "sata-drive model=XY100", "enclosure-processor"};

  const std::array<std::uint8_t, 12> report = {0xC3, 0x02, 0, 0, 0, 0, 0, 0, 0, 80, 0, 0};
  const Reply<be32> luns(controller::receive(report, 80).data);
  EXPECT_EQ(*luns, 3 * 24u);
  const std::uint8_t kinds[] = {2, 1, 6};  // SAS, SATA, enclosure processor
  const std::string models[] = {"SAS900", "XY100", "CAGE8"};
  for (std::uint8_t number = 0; number < 3; ++number) {
    const std::size_t entry = 8 + 24u * number;
    EXPECT_EQ(luns.part<be64>(entry), be64(number * 256u + 1));
    EXPECT_EQ(luns.part<std::uint8_t>(entry + 16), kinds[number]);

    // A drive's number stands in the highest byte of the index.
    const auto block = controller::sense_block(0x15, 3072, std::uint32_t{number} << 24);
    const Reply<payload::PHYSICAL_DRIVE_STATUS> status(controller::receive(block, 3072).data);
    EXPECT_EQ(status->bDeviceType, kinds[number]);
    EXPECT_NE(field_text(status->sDriveModel).find(models[number]), std::string::npos);

    const std::array<std::uint8_t, 6> inquiry = {0x12, 0, 0, 0, 96, 0};
    const auto answer = controller::receive(inquiry, 96, lun(number));
    ASSERT_TRUE(answer.good);
    EXPECT_EQ(std::string(answer.data.begin() + 16, answer.data.begin() + 32).substr(0, models[number].size()),
              models[number]);
  }

  const std::array<std::uint8_t, 6> serial_page = {0x12, 1, 0x80, 0, 96, 0};
  EXPECT_EQ(controller::receive(serial_page, 6).data, (simulator::Bytes{0x0C, 0x80, 0, 2, 'C', '7'}));

  const std::array<std::uint8_t, 16> identify = {0x85, 0x09, 0x2E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xEC, 0};
  const auto ata = controller::receive(identify, 512, lun(1));
  EXPECT_EQ(ata.status, simulator::check_condition) << "the block asks for the registers, which come as sense data";
  EXPECT_EQ(std::string(ata.data.begin() + 46, ata.data.begin() + 50), "BS10") << "words have their bytes exchanged";

  const simulator::Passage last{"sata-drive", {identify.begin(), identify.end()}, 0, 512, 30};
  EXPECT_EQ(machine->traffic.log().back(), last);
}

TEST(SimulatedHost, TellsOfALogicalDriveWithASingleDriveThatItIsOneGroup) {
  const Machine machine{"controller", "sas-drive", "logical-drive"};
  using Pairs = payload::MIRROR_DRIVE_PAIR_INFO;
  const Reply<Pairs> pairs(controller::receive(controller::sense_block(0x5D, sizeof(Pairs)), sizeof(Pairs)).data);
  EXPECT_EQ(pairs->dwTotalStructureLength, sizeof(Pairs));
  EXPECT_EQ(pairs->pwPairedDrive[0], 0);
}

TEST(SimulatedHost, LetsTimePassAtOnce) {
  const Machine machine{};
  const auto before = machine->now();
  machine->sleep(std::chrono::minutes(10));
  EXPECT_GE(machine->now() - before, std::chrono::minutes(10));
}

/// A command that runs out of time takes the 30 s for which its sender waits.
TEST(SimulatedHost, HasDrivesThatTakeTheirTimeAndAreAwayWithNewFirmware) {
  const struct {
    const char* while_away;
    bool sent;
    std::uint8_t sense_key;
    int seconds;
  } cases[] = {
      {"refused", false, 0, 0}, {"held", true, 0, 30}, {"no-such-device", false, 0, 0}, {"becoming-ready", true, 2, 2}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.while_away);
    const Machine machine{
        "controller mode=hba",
        "sas-drive command-time=2 image-time=20 away=45 attentions=2 while-away=" + std::string(each.while_away)};
    const auto seconds_for = [&](const auto& command) {
      const auto start = machine->steady_now();
      command();
      return (machine->steady_now() - start) / std::chrono::seconds(1);
    };
    controller::Result answer;
    const auto ask = [&] { answer = controller::receive(std::array<std::uint8_t, 6>{}, 0, lun(0)); };
    const auto tells_attention = [&](std::uint8_t code) {
      ask();
      return answer.sense.key == 6 && answer.sense.asc == code;
    };
    EXPECT_TRUE(tells_attention(0x29) && tells_attention(0x29));
    EXPECT_EQ(seconds_for(ask), 2);
    EXPECT_TRUE(answer.good);

    const auto image = simulator::firmware_image("sas-drive", "SA02", 1024);
    constexpr std::array<std::uint8_t, 10> write = {0x3B, 5, 0, 0, 0, 0, 0, 4, 0, 0};
    EXPECT_EQ(seconds_for([&] { EXPECT_TRUE(controller::send(write, image, lun(0)).good); }), 22);
    const auto tells_what_is_new = [&] { return tells_attention(0x3F) && tells_attention(0x29); };
    const bool is_starting = each.sense_key == 2;
    EXPECT_TRUE(!is_starting || tells_what_is_new());
    EXPECT_EQ(seconds_for(ask), each.seconds);
    EXPECT_FALSE(answer.good);
    EXPECT_EQ(answer.sent, each.sent);
    EXPECT_EQ(answer.sense.key, each.sense_key);
    EXPECT_EQ(controller::receive(std::array<std::uint8_t, 6>{0x12, 0, 0, 0, 36}, 36, lun(0)).good, is_starting);
    machine->sleep(std::chrono::seconds(45));
    EXPECT_TRUE(is_starting || tells_what_is_new());
    ask();
    EXPECT_TRUE(answer.good);
  }
}

}  // namespace
