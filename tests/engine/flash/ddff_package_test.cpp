/*
 * Builds update packages for a simulated drive behind an array controller and checks their bytes,
 * their instructions, their text dump and their comparison. The tests change the drive's
 * attributes first and then call build, which takes them over into the package without a new
 * inventory. Finished packages are read back through fixed record offsets: 48 bytes of header, 44
 * of status and 112 of request, 204 in all, followed by instructions of 40 bytes each and then the
 * image. The last test checks the makers of single instructions at their limits.
 */
#include "engine/flash/ddff_package.hpp"

#include <gtest/gtest.h>

#include "base/text.hpp"
#include "engine/flash/ddff_instructions.hpp"
#include "engine/runtime/common_time.hpp"
#include "engine/runtime/extensions.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

// The drive is registered behind the controller named "array", and the inventory is taken last
// because device() has to find both. Tests reach the drive's attributes through attribute(), so a
// change is seen by the next build.
struct Package : PackageRun, testing::Test {
  Package() {
    // A value inherited from the shell would remove the I/O pauses that the expected programs
    // contain.
    unsetenv("ZIDOVUD");
    hardware->add("array", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER);
    add_drive("drive",
              {{names::ATTR_NAME_DRIVE_MODEL, "VENDOR01MODEL-X"}, {names::ATTR_NAME_FIRMWARE_REVISION, "0003"}},
              "array");
    take_inventory();
  }

  std::string& attribute(std::string_view symbol) { return hardware->devices["drive"].attributes[symbol]; }

  // Each call refills image_ with the letter i, which makes the image easy to count in the
  // finished package. The default limit leaves enough table for the ordinary cases; tests pass a
  // smaller one to run out of it.
  DDFFPackage build(std::size_t size, int mode, bool immediate, std::size_t limit = 4096) {
    image_.assign(size, 'i');
    return {dynamic_cast<hal::FlashDevice::Disk&>(*device("drive")),
            {.component = "CP000001.zvexe",
             .version = version,
             .image = bytes_in(image_),
             .mode = mode,
             .immediate = immediate,
             .tableLimit = limit}};
  }

  std::string version = "0002";

 private:
  std::string image_;
};

std::string hex(std::span<const std::uint8_t> bytes) {
  std::string text;
  for (const std::uint8_t byte : bytes) {
    // Two digits and the terminating zero.
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", byte);
    text += digits;
  }
  return text;
}

/// Written from the records' layout: a header, a status, a request, and a program that sends 40000 bytes in two pieces.
/// The date and the checksums over it are left out.
constexpr std::string_view before_the_image =
    "72426c433000000000000000300000002c000000000000005c000000b00100008c2227420c020000409c0000bfb9e2322c000000"
    "00000000010000000000000000000000000000000000000030303033000000000000000000000000700000001200000043503030"
    "303030312e7a7665786520202020202020202020202020202020202030303032303030323031303156454e444f5230314d4f4445"
    "4c2d5820202020202020202030303033202053455249414c370000000000000000000000700000000800000028000000533c0100"
    "000000000000000000000000000000000000000603000000000000000000000000000000533c0000040000000000000000800000"
    "000000000000000a3b070000000000800000000000000000533c60000400000000800000401c0000000000000000000a3b070000"
    "8000001c400000000000000043000000000000000000000000000000000000000000000301102700000000000000000000000000"
    "43000000000000000000000000000000000000000000000102000000000000000000000000000000430000000000000000000000"
    "00000000000000000000000301d00700000000000000000000000000533c01000000000000000000000000007800f40100000006"
    "1b000000010000000000000000000000533c01000000000000000000000000007800f40100000006000000000000000000000000"
    "00000000";

TEST_F(Package, IsRightToTheByte) {
  attribute(names::PhysicalDriveAttrSPCRev) = "6";
  attribute(names::PhysicalDriveAttrActivateUcode) = "0";
  // A header of four bytes whose last one is the length, 9, and then nine characters. The two
  // leading spaces belong to the serial number and have to arrive in the package.
  hardware->answers["SCSI_GetVPDPage drive 128"] = {0, 0x80, 0, 9, ' ', ' ', 'S', 'E', 'R', 'I', 'A', 'L', '7'};
  // Packs the date and the time as the package does, one byte for each smaller unit: 13:05:09
  // becomes 0x0D0509. The month is counted from zero, hence the one added. As a pair the date is
  // compared first, so a midnight between two readings does no harm.
  const auto now = [] {
    const CommonTime time;
    return std::pair(time.year() << 16 | (time.month() + 1) << 8 | time.day(),
                     time.hour() << 16 | time.minute() << 8 | time.second());
  };
  const auto before = now();
  const DDFFPackage built = build(40000, 7, true);
  std::vector<std::uint8_t> package = built.get();
  // The date is read before the bytes are blanked below. It can't be compared with a constant, so
  // it has to lie between a reading before the build and one after it.
  const auto fixed = record_at<payload::ZEPHAL_DDFF_FIXED>(package);
  const std::pair<int, int> told(fixed.DDFFStatus.dwRequestDate, fixed.DDFFStatus.dwRequestTime);
  EXPECT_TRUE(before <= told && told <= now());

  // Two digits stand for one byte. The head is 524 bytes long: 204 of fixed records and eight
  // instructions of 40.
  const std::size_t head = before_the_image.size() / 2;
  ASSERT_EQ(package.size(), head + 40000);
  // Nothing but the image may follow the head, so all 40000 bytes there are the filler.
  EXPECT_EQ(std::count(package.begin() + head, package.end(), 'i'), 40000);
  package.resize(head);
  // Blanks what changes from run to run: the two checksums of four bytes at 8 and 20, and the date
  // and time, eight bytes at 60, which is 12 into the status.
  for (const auto& [offset, size] : {std::pair(8, 4), {20, 4}, {60, 8}}) std::fill_n(package.begin() + offset, size, 0);
  EXPECT_EQ(hex(package), before_the_image);

  const std::string dump = built.dump();
  // The first column is the offset in the package and the second the offset in the record, both in
  // hexadecimal: bCDB of the third instruction is at 204 + 2 * 40 + 24 = 308, or 134. Numbers and
  // command bytes are printed from the last byte to the first, so 3B, the first byte of the
  // command, stands at the end.
  for (const char* line : {"\n GlO LO Sz  DDFF_REQUEST\n === == ==  ============\n",
                           "\n 004 04 04  dwHeaderSize           00000030                        \n",
                           "\n 090 34 08  sDeviceVendorId        VENDOR01                        \n",
                           "\n GlO LO Sz  DDFF_SCSI_INST (3 of 8)\n === == ==  =======================\n",
                           "\n 134 18 0A  bCDB                   00401C0000800000073B            \n"})
    EXPECT_NE(dump.find(line), std::string::npos) << line << dump;
}

/// "3B 07 32768!" is a piece of the image during which the controller pauses the drive's I/O.
std::string program_of(const DDFFPackage& ddff) {
  // Only as many instructions are read as the request counts, so a wrong count shows up as a
  // shorter or longer program.
  const auto fixed = record_at<payload::ZEPHAL_DDFF_FIXED>(ddff.get());
  std::vector<std::string> program;
  for (std::uint32_t i = 0; i < fixed.DDFFRequest.dwInstructionCount; ++i) {
    const auto scsi =
        record_at<payload::DDFF_SCSI_INST>(ddff.get(), sizeof fixed + i * sizeof(payload::DDFF_SCSI_INST));
    // Both kinds of instruction have the same size, so the record can be read as either one. The
    // tag decides which reading holds; a controller's own command other than 1 is listed as a
    // reset.
    const auto own = std::bit_cast<payload::DDFF_CTRL_INST>(scsi);
    if (own.bTag == 'C') {
      program.push_back(own.bCommand == 1 ? "sleep " + std::to_string(record_at<le16>(own.bParameters)) : "reset");
    } else if (scsi.bCDB[0] != 0x3B) {
      program.push_back(hex({scsi.bCDB, 1}));
    } else {
      // The byte after 3B is the mode. The length comes from the instruction and not from the
      // command bytes.
      program.push_back("3b " + hex({scsi.bCDB + 1, 1}) + " " + std::to_string(scsi.dwDataLength) +
                        (scsi.wFlags == DDFF::INSTRUCTION::DDFF_PAUSE_IO ? "!" : ""));
    }
  }
  return Extensions::Container::join(program, ", ");
}

TEST_F(Package, RunsWhatTheDriveNeeds) {
  constexpr std::size_t mega = 1 << 20;
  const std::string_view sas = names::ATTR_VALUE_INTERFACE_SAS, sata = names::ATTR_VALUE_INTERFACE_SATA_SSD;
  // In mode 7 an image of 40000 bytes goes in pieces of 32768 and 7232, while mode 5 sends it
  // whole. Activation "2" puts a reset before the wait, and mode 14 needs a further command of
  // mode 0F without data to activate the image. With a limit of 1024, one mebibyte would take 32
  // pieces, and 32 * 40 = 1280 bytes of table don't fit, so it goes whole; the SATA drive then
  // gets mode 5.
  const struct {
    std::string_view interface;
    const char *standard, *activation, *transparent;
    int mode;
    bool immediate;
    std::size_t size, limit;
    const char* program;
  } cases[] = {
      {sas, "6", "1", "0", 7, true, 40000, 4096, "03, 3b 07 32768, 3b 07 7232!, sleep 2000, 1b, 00"},
      {sas, "6", "2", "0", 7, true, 512, 4096, "03, 3b 07 512, reset, sleep 2000, 1b, 00"},
      {sas, "5", "0", "1", 5, true, 40000, 4096, "03, 3b 05 40000, sleep 2000, 1b, 00"},
      {sas, "5", "0", "0", 7, false, 512, 4096, "03, 3b 07 512, sleep 2000, 1b, 00"},
      {sata, "6", "0", "1", 7, true, 512, 4096, "03, 3b 07 512!, sleep 2000, 1b, 00"},
      {sas, "6", "2", "0", 14, true, 512, 4096, "03, 3b 0e 512, 3b 0f 0!, sleep 2000, 1b, 00"},
      // More pieces than the controller's table has room for.
      {sas, "6", "0", "0", 7, false, mega, 1024, "03, 3b 07 1048576, sleep 10000, reset, sleep 2000, 1b, 00"},
      {sata, "", "", "", 7, false, mega, 1024, "03, 3b 05 1048576, sleep 2000, 1b, 00"},
  };
  for (const auto& each : cases) {
    attribute(names::ATTR_NAME_INTERFACE) = each.interface;
    attribute(names::PhysicalDriveAttrSPCRev) = each.standard;
    attribute(names::PhysicalDriveAttrActivateUcode) = each.activation;
    attribute(names::PhysicalDriveAttrTFWDL) = each.transparent;
    // Builds the package anew at each call, because the environment is changed between the two
    // calls and has its effect during the build.
    const auto program = [&] { return program_of(build(each.size, each.mode, each.immediate, each.limit)); };
    EXPECT_EQ(program(), each.program);
    setenv("ZIDOVUD", "1", 1);  // for the update manager, the host rests
    // The same program is expected, in the same order, with only the pause marks gone.
    std::string without_pauses = each.program;
    std::erase(without_pauses, '!');
    EXPECT_EQ(program(), without_pauses);
    // Left set, it would take the pauses out of the next case.
    unsetenv("ZIDOVUD");
  }
}

TEST_F(Package, TellsWhichDriveItIsFor) {
  // Of the SATA drive's eight characters the last four are the old version and the first four the
  // revision. A short revision is filled up with spaces to four characters. The package holds
  // version 0002, so a drive that already runs 0002 gets the reflash flag and one that runs "1"
  // gets none.
  const struct {
    std::string_view interface;
    const char *firmware, *old_version, *revision, *engine;
    unsigned flags;
  } cases[] = {
      {names::ATTR_VALUE_INTERFACE_SATA, "ABCD0001", "0001", "ABCD", "0102", DDFF::REQUEST::DDFF_FLAG_DOWNGRADE},
      {names::ATTR_VALUE_INTERFACE_SAS, "0002", "0002", "0002", "0101", DDFF::REQUEST::DDFF_FLAG_REFLASH},
      {names::ATTR_VALUE_INTERFACE_SAS, "1", "1", "1   ", "0101", 0},
  };
  for (const auto& each : cases) {
    attribute(names::ATTR_NAME_INTERFACE) = each.interface;
    attribute(names::ATTR_NAME_FIRMWARE_REVISION) = each.firmware;
    const auto fixed = record_at<payload::ZEPHAL_DDFF_FIXED>(build(512, 7, false).get());
    EXPECT_EQ(field_text(fixed.DDFFStatus.sOldRomVersion), each.old_version);
    EXPECT_EQ(field_text(fixed.DDFFRequest.sDeviceFWRevision), each.revision);
    EXPECT_EQ(field_text(fixed.DDFFRequest.sMinimumEngineVersion), each.engine);
    // Shorter serial numbers are moved to the right end of their field and filled up from the
    // left.
    EXPECT_EQ(field_text(fixed.DDFFRequest.sDeviceSerialNumber), "          Sdrive");
    EXPECT_EQ(fixed.DDFFRequest.dwFlags, each.flags) << each.firmware;
  }
}

TEST_F(Package, RefusesWhatTheControllerCannotTake) {
  // The largest image here yields the fixed 204 bytes and five instructions besides itself.
  // Another 512 bytes are too many.
  EXPECT_EQ(build(8355328, 5, false).get().size(), 8355328u + 204 + 5 * 40);
  EXPECT_THROW(build(8355840, 5, false), DDFFPackage::DDFFOverflowException);
  // One byte more than the mebibyte that still goes whole when the table is too small for its
  // pieces.
  EXPECT_THROW(build((1 << 20) + 1, 7, false, 1024), RuntimeExceptionBase);
  // Five characters don't fit the revision's four. They must be refused and not cut, or the
  // package would name another firmware.
  attribute(names::ATTR_NAME_FIRMWARE_REVISION) = "00003";
  EXPECT_THROW(build(512, 7, false), DDFFPackage::InvalidStringLengthException);
  attribute(names::ATTR_NAME_FIRMWARE_REVISION) = "";
  EXPECT_THROW(build(512, 7, false), DDFFPackage::EmptyStringException);
  attribute(names::ATTR_NAME_FIRMWARE_REVISION) = "0001";
  // The first eight characters are the vendor, so this model leaves nothing for the product.
  attribute(names::ATTR_NAME_DRIVE_MODEL) = "VENDOR01";
  EXPECT_THROW(build(512, 7, false), DDFFPackage::InvalidStringLengthException);
  attribute(names::ATTR_NAME_DRIVE_MODEL) = "VENDOR01MODEL-X";
  version.clear();
  // The message has to show both versions, so that one can tell which of them was empty. FAIL
  // covers the case that nothing is thrown.
  try {
    build(512, 7, false);
    FAIL();
  } catch (const DDFFPackage::EmptyStringException& error) {
    EXPECT_NE(error.getMessage().find("OldRomVersion:(0001)and ComponentVersion:()"), std::string::npos);
  }
}

/// What the lines of a dump are about: the records, and at last what is wrong.
std::string outline(std::span<const std::uint8_t> bytes) {
  std::vector<std::string> titles;
  for (const std::string& line : Extensions::String::split(DDFFPackage::dump(bytes), "\n", true)) {
    // A heading's name follows its last double space. An error's text follows ":dump ", which is
    // six characters long.
    if (line.starts_with(" GlO")) titles.push_back(line.substr(line.rfind("  ") + 2));
    if (const auto at = line.find(":dump "); at != line.npos) titles.push_back(line.substr(at + 6));
  }
  return Extensions::Container::join(titles, ", ");
}

TEST_F(Package, IsShownAsFarAsItGoes) {
  const std::vector<std::uint8_t> whole = build(512, 5, false).get();
  const std::string fixed = "DDFF_HEADER, DDFF_STATUS, DDFF_REQUEST, ", lost = "Missing or truncated DDFF instruction";
  // Offsets of the records in the package; size_of_entry counts from the start of the request, so
  // it is at 92 + 108 = 200, in the last four bytes before the program.
  constexpr std::size_t status = 48, request = 92, size_of_entry = 108, program = 204;
  // 254 bytes hold the first instruction, which ends at 244, and ten bytes of the second. The
  // other cuts end inside a record, and that record is named as truncated instead of being read
  // past the end.
  EXPECT_EQ(outline(std::span(whole).first(program + 50)), fixed + "DDFF_SCSI_INST (1 of 5), " + lost);
  EXPECT_EQ(outline(std::span(whole).first(200)), "DDFF_HEADER, DDFF_STATUS, Truncated DDFF_REQUEST");
  EXPECT_EQ(outline(std::span(whole).first(91)), "DDFF_HEADER, Truncated DDFF_STATUS");
  EXPECT_EQ(outline(std::span(whole).first(47)), "Truncated DDFF_HEADER");
  EXPECT_EQ(outline({}), "No resident buffer to dump");

  // As a controller tells of its package. More than that has no place in it.
  const std::span<const std::uint8_t> told = std::span(whole).subspan(status);
  EXPECT_EQ(outline(told), "DDFF_STATUS, DDFF_REQUEST");
  // Offsets are still counted as in a whole package, so the status begins at hexadecimal 30
  // although the header isn't there. 2C is its size, 44.
  EXPECT_NE(DDFFPackage::dump(told).find("\n 030 00 04  dwFixedSize            0000002C"), std::string::npos);

  // Numbers are stored with the lowest byte first, so FF in the fourth byte makes a size enormous.
  // A huge status no longer fits the data; a huge instruction size still lets the first one be
  // read, but puts the second beyond the end. A size of zero must not be taken for an instruction.
  const std::tuple<std::size_t, std::uint8_t, std::string> damages[] = {
      {status + 3, 0xFF, "DDFF_HEADER, Truncated DDFF_STATUS"},
      {program, 'X', fixed + "Unrecognized instruction opcode 58"},
      {request + size_of_entry, 0, fixed + lost},
      {request + size_of_entry + 3, 0xFF, fixed + "DDFF_SCSI_INST (1 of 5), " + lost}};
  for (const auto& [place, byte, expected] : damages) {
    std::vector<std::uint8_t> damaged = whole;
    damaged[place] = byte;
    EXPECT_EQ(outline(damaged), expected) << place;
  }
}

TEST_F(Package, IsTheSameWhateverTheControllerWroteIntoIt) {
  using enum DDFFPackage::Difference;
  const DDFFPackage package = build(512, 7, false);
  const std::vector<std::uint8_t>& whole = package.get();
  std::vector<std::uint8_t> other = whole;
  // Words of four bytes that the comparison passes over. 2, 5 and 8 are in the header, the others
  // in the status; 15 and 16 are the request's date and time.
  for (const std::size_t word : {2, 5, 8, 13, 14, 15, 16, 17, 18, 21, 22}) other[4 * word] ^= 1;
  EXPECT_EQ(DDFFPackage::diff(whole, other), none);
  // The 156 bytes from 48 to 204 are the status and the request, as a controller reports them.
  // Only what both sides have is compared.
  EXPECT_EQ(DDFFPackage::diff(std::span(other).subspan(48, 156), whole), none);
  // The second build may fall into a later second, which must not make it a different package.
  EXPECT_TRUE(package == build(512, 7, false));
  EXPECT_TRUE(package != build(516, 7, false));

  for (const std::size_t word : {11, 19, 20, 24, 60}) {
    other = whole;
    other[4 * word + 3] ^= 1;
    EXPECT_EQ(DDFFPackage::diff(whole, other), some) << word;
    // Words below 12 lie in the first 48 bytes, the header. The shortened copy has no header, so a
    // change to word 11 can't be seen there.
    EXPECT_EQ(DDFFPackage::diff(whole, std::span(other).subspan(48)), word < 12 ? none : some) << word;
  }
  EXPECT_EQ(DDFFPackage::diff({}, whole), first_is_empty);
  EXPECT_EQ(DDFFPackage::diff(whole, {}), second_is_empty);
}

// Gives the message of the expected exception, or an empty text when nothing is thrown. An
// exception of another type passes through and fails the test.
template <class Exception, class Call>
std::string refusal(Call call) {
  try {
    call();
  } catch (const Exception& refused) {
    return refused.getMessage();
  }
  return "";
}

TEST(Instructions, AreRefusedWhenThereIsNoRoomForThem) {
  const std::vector<std::uint8_t> bytes(17, 1);
  const std::span<const std::uint8_t> all = bytes;
  // One below and one above the permitted lengths, 6 to 16.
  for (const std::size_t size : {5, 17})
    EXPECT_EQ(refusal<InvalidScsiCdbSizeException>([&] { scsi_instruction(all.first(size)); }),
              "Invalid cdb size.\n\tscsi cdb length should be between 6 and 16\n");
  EXPECT_EQ(refusal<InvalidCtrlCmdCodeException>([&] { controller_instruction(0); }),
            "Invalid Controller command code\n\tNonzero command code expected\n");
  EXPECT_EQ(refusal<MaxParametersException>([&] { controller_instruction(3, all.first(16)); }),
            "Will exceed maximum parameters limit\n\tCannot add 16bytes. Only15 bytes left\n");
  // Fifteen parameters just fit. The length is 16 because it counts the command code as well.
  const payload::DDFF_CTRL_INST longest = controller_instruction(3, all.first(15));
  EXPECT_EQ(longest.bCommandLength, 16);
  EXPECT_EQ(std::ranges::count(longest.bParameters, 1), 15);
}

}  // namespace
