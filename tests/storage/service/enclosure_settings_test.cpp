#include "storage/service/enclosure_settings.hpp"

#include <gtest/gtest.h>

#include "tests/support/machine.hpp"
#include "tests/support/scripted_device.hpp"

namespace {

using Texts = std::vector<std::string>;

const std::array<std::uint8_t, 0x160> configuration{1, 2, 3};
const std::array<std::uint8_t, 32> serial_number{'7'};

TEST(EnclosureSettings, AreAskedForAndWrittenByTheirBlocks) {
  const Machine machine{};
  std::array<std::uint8_t, 300> memory;
  struct {
    bool (*run)(SCSIDevice& processor, host::Bytes buffer);
    std::string block;
    std::size_t length;
  } const cases[] = {
      {[](auto& processor, auto) { return ReadSEPConfigurationMode()(processor); }, "26000000000011000400", 4},
      {[](auto& processor, auto) { return ReadSEPZoning()(processor); }, "26000000000011000200", 2},
      {[](auto& processor, auto) { return WriteSEPConfigurationMode(5)(processor); }, "27000500000010000000", 0},
      {[](auto& processor, auto) { return WriteSEPZoning(true)(processor); }, "27000200000010000000", 0},
      {[](auto& processor, auto) { return WriteSEPZoning(false)(processor); }, "27000000000010000000", 0},
      {[](auto& processor, auto) { return ReadSwitchConfiguration()(processor); }, "3C010100000000016000", 352},
      {[](auto& processor, auto) { return WriteSwitchConfiguration(configuration)(processor); }, "3B010100000000016000",
       352},
      {[](auto& processor, auto) { return ReadChassisSerialNumber()(processor); }, "080000932000", 32},
      {[](auto& processor, auto) { return WriteChassisSerialNumber(serial_number)(processor); }, "0AE000932000", 32},
      {[](auto& processor, auto) { return ReadExpanderAsicRevision()(processor); }, "3C01D000000000001800", 24},
      {[](auto& processor, auto buffer) { return ReadSEPSubComponentNVRAM(7, buffer)(processor); },
       "3C01070000000001"
       "2C00",
       300},
  };
  for (const auto& [run, block, length] : cases) {
    SCOPED_TRACE(block);
    ScriptedDevice processor;
    EXPECT_TRUE(run(processor, memory));
    ASSERT_FALSE(processor.sent.empty());
    EXPECT_EQ(processor.blocks()[0], block);
    EXPECT_EQ(processor.sent[0].length, length);
    processor.answers = {Answer::check(5, 0x24)};
    EXPECT_FALSE(run(processor, memory));
  }
}

TEST(EnclosureSettings, AreWaitedForOnceTheyAreWritten) {
  using std::chrono::milliseconds;
  const Machine machine{};
  const auto run = [&](auto command, std::deque<Answer> answers, bool succeeds) {
    ScriptedDevice enclosure;
    enclosure.answers = std::move(answers);
    const auto start = machine->now();
    EXPECT_EQ(command(enclosure), succeeds);
    const auto waited = std::chrono::duration_cast<milliseconds>(machine->now() - start);
    return std::pair(enclosure.sent.size(), waited / milliseconds(500));
  };
  const Answer busy = Answer::check(2, 4);
  std::deque<Answer> busy_for_ever(1000, busy);
  busy_for_ever.front() = {};
  const WriteSwitchConfiguration write_switch(configuration);
  const WriteChassisSerialNumber write_serial(serial_number);
  using Sent = std::pair<std::size_t, std::int64_t>;
  EXPECT_EQ(run(write_switch, {{}, busy, {}}, true), Sent(3, 4));
  EXPECT_EQ(run(write_serial, {{}, busy, {}}, true), Sent(3, 3));
  EXPECT_EQ(run(write_switch, busy_for_ever, true), Sent(1 + 120, 119 * 4));
  EXPECT_EQ(run(write_serial, busy_for_ever, true), Sent(1 + 59, 58 + 2));
  EXPECT_EQ(run(write_switch, {busy}, false), Sent(1, 0)) << "nothing was written";
  EXPECT_EQ(run(write_serial, {{.sent = false}}, false), Sent(1, 0));
}

TEST(ReadAutoRevNumber, SearchesTheMemoryOfTheEnclosure) {
  const auto read = [](std::size_t place, std::size_t failing = 1000) {
    Bytes memory(256);
    if (place < memory.size()) memory[place] = 's';
    if (place + 3 < memory.size()) memory[place + 3] = 42;
    ScriptedDevice enclosure;
    for (std::size_t offset = 0; offset < memory.size(); offset += 4) {
      Bytes answer{9, 9, 9};
      answer.insert(answer.end(), &memory[offset], &memory[offset] + 4);
      enclosure.answers.push_back({});
      enclosure.answers.push_back({.data = answer});
    }
    if (failing < enclosure.answers.size()) enclosure.answers[failing] = Answer::check(4, 0);
    ReadAutoRevNumber command;
    const bool found = command(enclosure);
    EXPECT_EQ(enclosure.sent[0].length, 512);
    if (found) {
      EXPECT_EQ(enclosure.blocks()[126], "0AE000900800");
      EXPECT_EQ(Bytes(enclosure.sent[126].data.begin(), enclosure.sent[126].data.begin() + 5),
                (Bytes{0x90, 2, 0xAC, 252, 0}));
      EXPECT_EQ(enclosure.blocks()[127], "080000900800");
    }
    return found ? int{command.number()} : -1;
  };
  EXPECT_EQ(read(6), 42);
  EXPECT_EQ(read(252), 42);
  EXPECT_EQ(read(253), -1) << "the number would lie behind the memory";
  EXPECT_EQ(read(256), -1);
  EXPECT_EQ(read(6, 127), -1);
}

TEST(ReadSOB, ReadsAsMuchAsTheDeviceSaysThereIs) {
  const auto answer = [](std::uint32_t length, std::uint32_t version = 1) {
    struct Words {
      be32 version, byteOrder, length;
    };
    Answer told{.data = bytes_of(Words{version, 0xA5A55A5A, length})};
    told.data.resize(2048);
    told.data[1027] = 7;
    return told;
  };
  ScriptedDevice device;
  ReadSOB command;
  device.answers = {answer(2000), answer(2000)};
  ASSERT_TRUE(command(device));
  EXPECT_EQ(device.blocks(), (Texts{"3C050000000000040000", "3C05000000000007D000"}));
  EXPECT_EQ(command.result()->version, 1);
  EXPECT_EQ(command.result().bytes().size(), 2000);
  EXPECT_EQ(command.result().bytes()[1024], 7);

  device.answers = {answer(2000, 2), answer(2000, 2)};
  ASSERT_TRUE(command(device));
  EXPECT_EQ(command.result().bytes()[1027], 7) << "no word";

  // Lengths that can't be, a device that never says the same twice, and one that fails.
  const std::deque<Answer> failures[] = {
      {answer(0)}, {answer(0x1000000)}, {answer(0xFFFFFFFF)}, {answer(2000), Answer::check(4, 0)}};
  for (const auto& answers : failures) {
    device.answers = answers;
    EXPECT_FALSE(command(device));
    EXPECT_FALSE(command.result());
    EXPECT_TRUE(device.answers.empty());
  }
  for (std::uint32_t length = 1100; length < 1200; ++length) device.answers.push_back(answer(length));
  EXPECT_FALSE(command(device));
}

}  // namespace
