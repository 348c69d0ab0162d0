/*
 * Checks access to packed structures by the names of their members. A proxy takes the name of a
 * structure and a span of bytes, looks up offset, size and type, and turns bytes into text and
 * back. The proxy works directly on the caller's buffer, so the tests look for its writes there.
 * Types can be given their own conversion by a registration that outlasts the proxy that uses it.
 */
#include "storage/service/structure_proxy.hpp"

#include <gtest/gtest.h>

#include "base/payloads.hpp"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Page = payload::SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE;

TEST(StructureProxy, KnowsWhereEachMemberLies) {
  StructureProxy page("SENSE_FEATURE_PAGE_1_CACHE_SUB_PAGE_2_LU_CACHE", {});
  EXPECT_EQ(page.getStructureSize(), sizeof(Page));
  EXPECT_EQ(page.memberNameList().front(), "PageHeader");
  EXPECT_EQ(page.memberNameList().size(), 8u) << "the byte without a name is no member";
  const auto header = page.MemberInfo("PageHeader"), size = page.MemberInfo("dwMaxStripSize");
  ASSERT_TRUE(header && size);
  EXPECT_EQ(header->type, "SENSE_FEATURE_PAGE_HEADER");
  EXPECT_TRUE(header->isStructure);
  EXPECT_EQ(size->type, "[unknown]");
  EXPECT_EQ(size->offset, offsetof(Page, dwMaxStripSize));
  EXPECT_EQ(size->size, 4u);
  EXPECT_FALSE(size->isStructure);
  // An array's type ends in " []", while isStructure tells of its elements.
  const auto ports = StructureProxy("SUBSYSTEM_PARAMETERS", {}).MemberInfo("internalPortInfo");
  EXPECT_TRUE(ports && ports->type == "PHYSICAL_PORT_INFO []" && ports->isStructure);
  EXPECT_FALSE(page.MemberInfo("") || page.MemberInfo("pageheader"));

  // An unknown name doesn't throw; it gives a structure of size 0 without members.
  const StructureProxy unknown("no_payload", {});
  EXPECT_EQ(unknown.getStructureSize(), 0u);
  EXPECT_TRUE(unknown.memberNameList().empty());
}

TEST(StructureProxy, ReadsAndWritesMembersAsNumbers) {
  Bytes buffer(sizeof(payload::DRIVE_PARAM_TABLE), 0xEE);
  StructureProxy table("DRIVE_PARAM_TABLE", buffer);
  // Two bytes at offset 5 are written. Numbers are hexadecimal with or without 0x, surplus ones
  // are dropped, and bytes without a number keep their 0xEE. "0x1234 x" fills just the first byte,
  // with 0x12.
  const std::pair<std::string, Bytes> cases[] = {{"0x01 0xFF", {1, 0xFF}},   {" 5   a", {5, 0x0A}},
                                                 {"0x1234 x", {0x12, 0xEE}}, {"0x7", {7, 0xEE}},
                                                 {"01 02 03", {1, 2}},       {"", {0xEE, 0xEE}}};
  for (const auto& [text, bytes] : cases) {
    std::ranges::fill(buffer, 0xEE);
    table.Write("wPreCompCylinder", text);
    EXPECT_EQ(Bytes(buffer.begin() + 5, buffer.begin() + 7), bytes) << text;
    // Of the table's 16 bytes, the 14 outside the member must still be 0xEE.
    EXPECT_EQ(std::ranges::count(buffer, 0xEE), 14 + std::ranges::count(bytes, 0xEE)) << text;
  }
  table.Write("wPreCompCylinder", "0x01 0xFF");
  EXPECT_EQ(table.read("wPreCompCylinder"), "0x01 0xFF");
  EXPECT_EQ(table.read("none"), "");
  // Six bytes hold just the first half of the member at 5 and 6, so neither half is written:
  // buffer[5] keeps the 1 from the write above.
  StructureProxy cut("DRIVE_PARAM_TABLE", std::span(buffer).first(6));
  cut.Write("wPreCompCylinder", "0x05 0x05");
  EXPECT_EQ(cut.read("wPreCompCylinder"), "");
  EXPECT_EQ(buffer[5], 1) << "the member reaches past the buffer";
}

struct TextProxy : TypeProxy {
  std::string Read(std::span<const std::uint8_t> member) const override { return {member.begin(), member.end()}; }
  void Write(std::span<std::uint8_t> member, std::string_view text) const override {
    // The shorter length wins: long text is cut at the member's end, and short text leaves the
    // remaining bytes as they were.
    std::copy_n(text.begin(), std::min(text.size(), member.size()), member.begin());
  }
};

TEST(StructureProxy, TakesOtherWordsForAType) {
  AddTypeProxy("char []", std::make_shared<TextProxy>());
  // A null proxy doesn't displace the one before it, as the reads below still give text.
  AddTypeProxy("char []", nullptr);
  Bytes buffer(sizeof(payload::BOX_INQUIRY_DATA));
  StructureProxy inquiry("BOX_INQUIRY_DATA", buffer);
  inquiry.Write("sProductRevision", "1.23");
  EXPECT_EQ(inquiry.read("sProductRevision"), "1.23");
  EXPECT_EQ(inquiry.MemberInfo("sProductRevision")->type, "char []");
  // A type without a proxy of its own is still shown as numbers.
  EXPECT_EQ(inquiry.read("bVersions"), "0x00");
}

}  // namespace
