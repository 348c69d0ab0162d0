// The variables of the machine's firmware, and the two orders in them by which it starts. Half of one can keep it from
// starting.
#include "storage/system/firmware_variables.hpp"

#include <gtest/gtest.h>

#include "base/attribute_names.hpp"
#include "base/health_driver.hpp"
#include "base/text.hpp"
#include "storage/service/boot_order.hpp"
#include "storage/system/boot_records.hpp"
#include "tests/support/impatient.hpp"
#include "tests/support/machine.hpp"

namespace {

using namespace Interface::SysMod::System;
using namespace Core::SysMod;
using simulator::Bytes;
using simulator::Fault;

Bytes bytes(std::string_view text) { return {text.begin(), text.end()}; }

// A write either takes effect completely or leaves the old content. The call gets the content that
// the caller read before, which serves as a check against changes in between and as what to put
// back after a failure.
TEST(FirmwareVariables, AreWholeOrAsBefore) {
  const Machine machine{"controller boots=yes"};
  // A reference into the simulated machine, so the checks see what the firmware holds and not what
  // a read reports.
  Bytes& order = machine->variables["ZRHIPL"];
  const Bytes before = bytes("old order");
  for (const Fault fault : {Fault::refused, Fault::cut_short, Fault::nonsense, Fault::ignored}) {
    order = before;
    machine->traffic.disturb(fault, simulator::driver_ioctl(write_variable));
    EXPECT_FALSE(WriteLegacyEV("ZRHIPL", before, bytes("new order"))) << static_cast<int>(fault);
    EXPECT_EQ(order, before) << static_cast<int>(fault);
  }
  // Three writes in a row are cut short, so a single attempt to restore the old content wouldn't
  // be enough.
  machine->traffic.disturb(Fault::cut_short, simulator::driver_ioctl(write_variable), 3);
  EXPECT_FALSE(WriteLegacyEV("ZRHIPL", before, bytes("new order")));
  EXPECT_EQ(order, before) << "the old one has to be written more than once";
  EXPECT_FALSE(WriteLegacyEV("ZRHIPL", bytes("older order"), bytes("new order")));
  EXPECT_EQ(order, before) << "it was changed since it was read";
  EXPECT_TRUE(WriteLegacyEV("ZRHIPL", before, bytes("new order")));
  EXPECT_EQ(order, bytes("new order"));

  // 257 bytes are one too many; 256 can still be read below. A variable that doesn't exist isn't
  // created either.
  EXPECT_FALSE(WriteLegacyEV("ZRHIPL", bytes("new order"), Bytes(257, 1)));
  EXPECT_FALSE(WriteLegacyEV("ZRHNEW", {}, bytes("new")));
  EXPECT_FALSE(machine->variables.contains("ZRHNEW"));
  EXPECT_EQ(order, bytes("new order"));
  order.assign(256, 1);
  EXPECT_EQ(ReadLegacyEV("ZRHIPL"), order);
}

TEST(FirmwareVariables, TakeATextOrTheBytesThatItStandsFor) {
  const Machine machine{"controller boots=yes"};
  const struct {
    std::string_view text;
    Bytes content;  ///< as before when the text is refused
    // After a lower-case "0x" the digits are taken in pairs from the left, and an odd one at the
    // end stands alone: "0x0041f" gives 00 41 0F. "0X41" is plain text. One bad digit refuses the
    // whole text, and the variable keeps its 1.
    bool taken = true;
  } cases[] = {{"AB", {'A', 'B'}},          {"0x4142", {0x41, 0x42}},
               {"0x0041f", {0, 0x41, 0xF}}, {"0X41", {'0', 'X', '4', '1'}},
               {"0x41zz", {1}, false},      {"0x-1", {1}, false}};
  for (const auto& [text, content, taken] : cases) {
    machine->variables["ZRHIPL"] = {1};
    EXPECT_EQ(WriteEV("ZRHIPL", text), taken) << text;
    EXPECT_EQ(machine->variables["ZRHIPL"], content) << text;
  }
  EXPECT_FALSE(WriteEV("ZRHNEW", "AB"));
  EXPECT_FALSE(machine->variables.contains("ZRHNEW"));
}

TEST(FirmwareVariables, AreWholeWhenTheirWriterIsGivenUp) {
  bool given_up = true;
  // Each round lets the writer get further before it's given up, until a round ends without the
  // exception. The write is cut short every time, so the rounds also give up while the old content
  // is being restored.
  for (int calls = 1; given_up; ++calls) {
    SCOPED_TRACE(calls);
    const Machine machine{"controller boots=yes"};
    const Bytes before = machine->variables["ZRHORD"];
    machine->traffic.disturb(Fault::cut_short, simulator::driver_ioctl(write_variable));
    Impatient watch(calls);
    try {
      const host::Watched thread(watch);
      EXPECT_FALSE(WriteLegacyEV("ZRHORD", before, bytes("new records")));
      // Reached only if nothing was thrown, which ends the loop.
      given_up = false;
    } catch (const host::Abandoned&) {
    }
    // Holds in both cases: after an ordinary failure and after the writer was abandoned.
    EXPECT_EQ(machine->variables["ZRHORD"], before);
  }
}

TEST(FirmwareVariables, OfUefiAreEntries) {
  const Machine machine{};
  // With this entry present the machine counts as one with UEFI, and variables are files instead
  // of driver requests.
  machine->entries["/sys/firmware/efi/systab"] = [] { return ""; };
  std::function<std::string()>& entry =
      machine->entries["/sys/firmware/efi/efivars/RaidConfig-e85b6529-7f4b-4691-985b-980e87cd48d8"];
  // A file starts with four bytes of attributes, which reads leave out and writes keep. The 10
  // characters and 30 zeros after them make 40 bytes of data.
  const std::string attributes("\7\0\0\0", 4), zeros(30, '\0');
  entry = [&] { return attributes + "0123456789" + zeros; };
  EXPECT_EQ(ReadLegacyEV("ZRHRRAC"), bytes("0123456789" + zeros));
  EXPECT_EQ(ReadLegacyEV("ZRHORD"), std::nullopt);

  // The length stays at 40: shorter content is filled up with zeros, and the 41 bytes below are
  // refused.
  EXPECT_TRUE(WriteLegacyEV("ZRHRRAC", bytes("0123456789" + zeros), bytes("abcdefghij")));
  EXPECT_EQ(entry(), attributes + "abcdefghij" + zeros);
  EXPECT_FALSE(WriteLegacyEV("ZRHRRAC", bytes("abcdefghij" + zeros), Bytes(41)));
  EXPECT_FALSE(IsLegacyEVSupported());

  // The caller's buffer sets the limit. 39 bytes are too few for 40, and the buffer is left
  // untouched by the failed reads.
  efi_var variable{"RaidConfig", "e85b6529-7f4b-4691-985b-980e87cd48d8", Bytes(39)};
  EXPECT_EQ(readEFIVar(variable), EFI_INVALID_PARAMETER) << "it is longer";
  entry = [] { return "\7"; };
  EXPECT_EQ(readEFIVar(variable), EFI_INVALID_PARAMETER) << "it has no attributes";
  EXPECT_EQ(variable.data, Bytes(39));
  EXPECT_EQ(deleteEFIVar(variable), EFI_SUCCESS);
  EXPECT_EQ(deleteEFIVar(variable), EFI_ACCESS_DENIED);
  EXPECT_EQ(readEFIVar(variable), EFI_NOT_FOUND);
  EXPECT_EQ(writeEFIVar(variable), EFI_INVALID_PARAMETER);
}

/// Each board by the last letter of its number.
class BootRecords : public testing::Test {
 protected:
  // Replaces the variable with one record for each letter, all in slot 1.
  void list(std::string_view boards) {
    records().clear();
    for (const char board : boards) {
      const auto record = bytes_of(BootRecord{number(board), 1, {}, 1});
      records().insert(records().end(), record.begin(), record.end());
    }
  }
  // The reverse of list: takes the lowest byte of each record's number, so an emptied record shows
  // as a zero character.
  std::string listed() {
    std::string boards;
    for (std::size_t at = 0; at < records().size(); at += sizeof(BootRecord))
      boards += static_cast<char>(record_at<BootRecord>(records(), at).subsystemId & 0xFF);
    return boards;
  }
  static std::uint32_t number(char board) {
    // '*' stands for a number that ends in 0xFF, which listed gives back as "\xFF". The other
    // letters go into the lowest byte: 'A' is 0x90050041.
    return board == '*' ? 0x0E11FFFF : 0x90050000u + static_cast<std::uint8_t>(board);
  }
  Bytes& records() { return machine_->variables[std::string(boot_records)]; }

  const Machine machine_{"controller boots=yes"};
};

TEST_F(BootRecords, GiveWayToTheOneToBootFrom) {
  const std::string full = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdef";
  // The chosen board moves to the front and the others keep their order. The '*' record stays in
  // second place while the rest moves around it: A*CDE becomes D*ACE. The full list has 32
  // records, which at 8 bytes each fill the 256 bytes, and moving one needs no further room.
  const struct {
    std::string before;
    char board;
    std::string after;
  } cases[] = {{"ABCDE", 'D', "DABCE"},
               {"A*CDE", 'D',
                "D\xFF"
                "ACE"},
               {"AB", 'A', "AB"},
               {full, 'f', "f" + full.substr(0, 31)}};
  for (const auto& [before, board, after] : cases) {
    list(before);
    EXPECT_TRUE(BootUtils::SetBootController(1, number(board))) << before;
    EXPECT_EQ(listed(), after);
    EXPECT_EQ(BootUtils::IsBootController(1, number(board)), true);
    EXPECT_EQ(BootUtils::GetBootControlerPciID(), number(board));
  }
  // The records are all for slot 1, so a known number in slot 2 isn't found.
  EXPECT_FALSE(BootUtils::SetBootController(2, number('A'))) << "another slot";
  // Indexes start at 0, where 'f' now stands after the last case.
  EXPECT_EQ(BootUtils::GetIndexInBootRecord(1, number('A')), 1);
  machine_->traffic.disturb(Fault::nonsense, simulator::driver_ioctl(read_variable));
  EXPECT_EQ(BootUtils::AddControllerToBootRecords(number('G'), 1, 2, 3), std::nullopt) << "it was misread";
  EXPECT_EQ(listed(), cases[3].after);
  EXPECT_EQ(BootUtils::AddControllerToBootRecords(number('G'), 1, 2, 3), std::nullopt) << "there is no room";
  EXPECT_EQ(listed(), cases[3].after);
}

TEST_F(BootRecords, AreAddedAndEmptiedAtTheEnd) {
  // Zeros count as free records, so the first board gets index 0.
  records().assign(256, 0);
  EXPECT_EQ(BootUtils::AddControllerToBootRecords(number('A'), 1, 2, 3), 0);
  EXPECT_EQ(BootUtils::AddControllerToBootRecords(0x90050042, 4, 5, 6), 1);
  // The number is stored high byte first, followed by the three arguments and a 1. The comparison
  // runs to the end of the variable, so it also shows that the free records weren't written back:
  // 16 bytes remain of 256.
  EXPECT_EQ(Bytes(records().begin() + 8, records().end()), (Bytes{0x90, 0x05, 0, 0x42, 4, 5, 6, 1}));
  EXPECT_TRUE(BootUtils::DeleteLastRecord());
  // The last record is zeroed but not removed. The length is given because the text holds a zero
  // character.
  EXPECT_EQ(listed(), std::string("A\0", 2));

  // Four refused reads, one for each call below. A failed read mustn't be taken for an empty list,
  // or the writers would replace the real one.
  machine_->traffic.disturb(Fault::refused, simulator::driver_ioctl(read_variable), 4);
  EXPECT_FALSE(BootUtils::SetBootController(1, number('A')));
  EXPECT_EQ(BootUtils::AddControllerToBootRecords(number('C'), 1, 0, 0), std::nullopt);
  EXPECT_FALSE(BootUtils::DeleteLastRecord());
  EXPECT_EQ(BootUtils::GetIndexInBootRecord(1, number('A')), std::nullopt);
  EXPECT_EQ(listed(), std::string("A\0", 2)) << "a list that couldn't be read was written";
}

TEST(BootOrder, NamesTheDevicesOfTheRom) {
  const Machine machine{"controller boots=yes"};
  EXPECT_TRUE(readIPLTable().empty());
  std::string& rom = machine->memory[0xF0000];
  // The mark begins 80 bytes before the end of the 64 KiB ROM. After its 4 bytes come four entries
  // of 16, and the 12 bytes left can't hold a fifth.
  rom = std::string(0x10000 - 80, '\0') + "$IPL";
  for (const char type : {'\x01', '\x02', '\x80', '\x77'}) {
    std::string entry(16, '\0');
    entry[0] = type;
    // Byte 8 points to the description, at 0x10 in the ROM, where "disk" is put below. Byte 0 is
    // the type, and 0x77 is one without a name.
    entry[8] = '\x10';
    rom += entry;
  }
  rom.replace(0x10, 4, "disk");
  const auto table = readIPLTable();
  ASSERT_EQ(table.size(), 4) << "it ends with the ROM";
  EXPECT_EQ(table[0].description, "disk");
  EXPECT_EQ(table[3].name, names::ATTR_VALUE_BOOT_DEVICE_ORDER_UNKNOWN_DEVICE);

  Bytes& order = machine->variables[std::string(boot_order)];
  // Each byte is an index into the table: 0 is the floppy, 2 PXE and 1 the hard disk. 0xFF and 9
  // match no entry, so they're left out of the names but must survive a change of the order.
  order = {0xFF, 0, 9, 2, 1};
  EXPECT_EQ(BootOrder::GetOrder(),
            (std::vector{names::ATTR_VALUE_BOOT_DEVICE_ORDER_FLOPPY, names::ATTR_VALUE_BOOT_DEVICE_ORDER_PXE,
                         names::ATTR_VALUE_BOOT_DEVICE_ORDER_HD}));
  // Index 2 moves to the front and the rest keeps its order, unknown bytes included.
  EXPECT_TRUE(BootOrder::SetFirstBootDevice(names::ATTR_VALUE_BOOT_DEVICE_ORDER_PXE));
  EXPECT_EQ(order, (Bytes{2, 0xFF, 0, 9, 1}));
  // The table has no USB entry, so there is no index to move.
  EXPECT_FALSE(BootOrder::SetFirstBootDevice(names::ATTR_VALUE_BOOT_DEVICE_ORDER_USB));
  EXPECT_EQ(order, (Bytes{2, 0xFF, 0, 9, 1}));
  // The order is read before it's rewritten; after a shortened read, writing would drop the
  // devices that are missing from it.
  machine->traffic.disturb(Fault::cut_short, simulator::driver_ioctl(read_variable));
  EXPECT_FALSE(BootOrder::SetFirstBootDevice(names::ATTR_VALUE_BOOT_DEVICE_ORDER_FLOPPY));
  EXPECT_EQ(order, (Bytes{2, 0xFF, 0, 9, 1})) << "what wasn't read is lost";
}

}  // namespace
