/*
 * Checks the base of the XML handlers: finding elements and attributes by path, writing a
 * document, escaping text, and refusing input that is malformed, unreadable or too large. Document
 * adds no rules of its own, so the results are those of the base class.
 */
#include <gtest/gtest.h>

#include "engine/runtime/extensions.hpp"
#include "engine/xml/xml_handler_base.hpp"
#include "tests/support/temporary_folder.hpp"

namespace {

class Document : public Xml::XmlHandlerBase {
 public:
  explicit Document(const std::string& text = "<empty/>") { parse(text); }

 private:
  // Accepts any well-formed document, where other handlers look for their required elements.
  void check() const override {}
};

TEST(XmlHandler, FindsElementsAndAttributesByPath) {
  const Document document(
      "<root a='0'> text <A><B n=' one two '/><C/><B n='x'> 1.20 (B)\n</B></A> <A><B/><B/><B/></A> text </root>");
  const Xml::XmlHandlerElement& root = document.getNode("");
  // Extra slashes are ignored. The index operator returns the text unchanged, whereas
  // getAttributeValue and getElementValue return only its first word.
  EXPECT_EQ(root["/A//B/n/"], " one two ");
  EXPECT_EQ(root.getAttributeValue("A/B/n"), "one");
  EXPECT_EQ(root("A/B", 1), " 1.20 (B)\n");
  EXPECT_EQ(document.getNode("A").getElements().back().getElementValue(""), "1.20");
  EXPECT_EQ(root["a"], "0");
  EXPECT_EQ(root.getValue(), "") << "text between elements";
  // The path leads through the first A, which has two B elements. The three in the second A are
  // reached only by choosing that A explicitly, as in the next line.
  EXPECT_FALSE(root.hasElement("A/B", 2)) << "only the last step counts";
  EXPECT_TRUE(root.getElement("A", 1).hasElement("B", 2));
  // A path starts below the root, so the root's name isn't part of it. Attributes aren't elements,
  // and case matters.
  for (const char* path : {"root/A", "a", "A/b", "A/D/B"}) EXPECT_FALSE(root.hasElement(path)) << path;
  for (const char* path : {"", "/", "A", "A/n", "A/D/n"}) EXPECT_FALSE(root.hasAttribute(path)) << path;
}

TEST(XmlHandler, ListsTheAttributesOfAnElement) {
  const Document document("<a x='1' y=''><b z='2'/></a>");
  std::string list;
  for (const auto& [name, value] : document.getNode("").getAttributes()) list += name + "=" + value + " ";
  EXPECT_EQ(list, "x=1 y= ");
}

// The comment and the white space between elements are dropped, and B, which holds text, is
// written without its attribute.
TEST(XmlHandler, WritesOneElementALine) {
  EXPECT_EQ(Document("<A x='1' y=''><!-- -->\n<B z='2'>text</B><C/>\n</A>").toStr(),
            "<A x=\"1\" y=\"\">\n\t<B>text</B>\n\t<C />\n</A>\n");
}

TEST(XmlHandler, BringsBackWhatWasEscaped) {
  const std::string text = "R&D <\"QN\"> ' Turbo\xE2\x84\xA2 \x80\xFF\t\r\n";
  // The zero byte is appended as a character because it would end a string literal. Tabs and line
  // breaks must be escaped too, as a parser would otherwise turn them into spaces within an
  // attribute.
  const std::string written = Xml::escaped(text + "\x01\x7F" + '\0');
  const Document document("<a b=\"" + written + "\">" + written + "</a>");
  EXPECT_EQ(document.getNode("")["b"], text + "???");
  EXPECT_EQ(document.getNode("").getValue(), text + "???");
  // One byte for each UTF-16 unit, whatever the file's encoding.
  EXPECT_EQ(Document("<a>\xC3\xA9\xE2\x84\xA2\xF0\x9F\x98\x8E</a>").getNode("").getValue(), "\xE9\x22\x3D\x0E");
}

TEST(XmlHandler, ShowsWhereATextIsNoXml) {
  Document document("<a><b/></a>");
  try {
    document.parse("<a>\n  <b>\n  </c>\n</a>");
    FAIL();
  } catch (const Document::FailedParseException& error) {
    EXPECT_STREQ(error.what(),
                 "Failed to parse XML data\n\tError Code: 7(mismatched tag) at line 3, at column 4\n"
                 "  <b>\n  </c>\n   ^\n</a>\n");
  }
  // A failed parse leaves an empty document, not the previous one.
  EXPECT_TRUE(document.getNode("").isNull());
  EXPECT_THROW(document.parse(""), Document::FailedParseException);
}

TEST(XmlHandler, RefusesWhatWouldExhaustTheProcess) {
  using Extensions::String::times;
  const auto nested = [](std::size_t depth) { return times("<a>", depth) + times("</a>", depth); };
  // A depth of 100 is still allowed; the path takes 99 steps from the root to the innermost
  // element.
  EXPECT_FALSE(Document(nested(100)).getNode(times("a/", 99)).isNull());
  // The second and third texts are small but grow when parsed: a default attribute of 1 MiB for
  // each of 10,000 elements, and 1000 references to an entity of 1000 elements, which makes a
  // million. The last is 32 MiB of plain spaces.
  const std::pair<std::string, std::string> cases[] = {
      {nested(50'000), "elements nested too deep"},
      {"<!DOCTYPE a [<!ATTLIST b c CDATA '" + times("x", 1 << 20) + "'>]><a>" + times("<b/>", 10'000) + "</a>",
       "document too large"},
      {"<!DOCTYPE a [<!ENTITY b '" + times("<b/>", 1000) + "'>]><a>" + times("&b;", 1000) + "</a>",
       "document too large"},
      {"<a/>" + times(" ", 1 << 25), "document too large"},
  };
  for (const auto& [text, problem] : cases) {
    try {
      // The braces matter: with parentheses this would declare a variable named text instead of
      // parsing.
      Document{text};
      ADD_FAILURE() << problem;
    } catch (const Document::FailedParseException& error) {
      EXPECT_NE(std::string(error.what()).find(problem), std::string::npos) << std::string(error.what(), 100);
    }
  }
}

TEST(XmlHandler, ReadsFiles) {
  const TemporaryFolder folder;
  Document document;
  for (const std::string& path : {folder.path(), std::string("/dev/zero")})  // which has no end
    EXPECT_THROW(document.parseFile(path), Document::InvalidXmlFileException);
  try {
    document.parseFile(folder / "missing.xml");
    FAIL();
  } catch (const Document::InvalidXmlFileException& error) {
    EXPECT_EQ(error.getMessage(),
              "Path to XML file is invalid or file could not be read\n\tFailed to open XML file\nFile: " +
                  (folder / "missing.xml"));
  }
}

}  // namespace
