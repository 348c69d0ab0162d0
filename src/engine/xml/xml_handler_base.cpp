#include "engine/xml/xml_handler_base.hpp"

#include <expat.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"

namespace {

using Xml::XmlHandlerElement;

/// Far more than any of the engine's files needs. Deeper elements would exhaust the stack, and a document's own type
/// definition can turn a few lines into gigabytes.
constexpr std::size_t deepest = 100, largest = 16 << 20;

/// One byte for each UTF-16 unit: its lower one.
std::string narrowed(std::string_view utf8) {
  std::string text;
  for (std::size_t i = 0; i < utf8.size();) {
    const auto lead = static_cast<std::uint8_t>(utf8[i++]);
    const int following = lead < 0x80 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    std::uint32_t character = following ? lead & (0x3F >> following) : lead;
    for (int n = 0; n < following && i < utf8.size(); ++n) character = character << 6 | (utf8[i++] & 0x3F);
    if (character > 0xFFFF) text += static_cast<char>((character - 0x10000) >> 10);
    text += static_cast<char>(character);
  }
  return text;
}

/// The lines around an error, with a caret below its column.
std::string lines_around(const std::string& text, std::size_t line, std::size_t column) {
  const auto lines = Extensions::String::split(text, "\n", true);
  if (line < 1 || column < 1 || line > lines.size() || column - 1 > lines[line - 1].size()) return {};
  std::string context;
  if (line > 1 && !lines[line - 2].empty()) context += lines[line - 2] + "\n";
  context += lines[line - 1] + "\n" + std::string(column - 1, ' ') + "^\n";
  if (line < lines.size() && !lines[line].empty()) context += lines[line] + "\n";
  return context;
}

/// Builds a tree of elements from expat's events.
class XmlHandlerParser {
 public:
  explicit XmlHandlerParser(XmlHandlerElement& root) : root_(root) {
    XML_SetUserData(parser_.get(), this);
    XML_SetElementHandler(parser_.get(), start, end);
    XML_SetCharacterDataHandler(parser_.get(), characters);
  }

  void parse(const std::string& text) {
    if (text.size() > largest) throw Xml::XmlHandlerBase::FailedParseException() << too_large;
    if (XML_Parse(parser_.get(), text.data(), static_cast<int>(text.size()), XML_TRUE) == XML_STATUS_OK) return;
    const XML_Error error = XML_GetErrorCode(parser_.get());
    const char* const name = refusal_ ? refusal_ : XML_ErrorString(error);
    const auto line = XML_GetCurrentLineNumber(parser_.get());
    const auto column = XML_GetCurrentColumnNumber(parser_.get());
    throw Xml::XmlHandlerBase::FailedParseException()
        << "Error Code: " << static_cast<int>(error) << "(" << (name ? name : "UNKNOWN_ERROR") << ") at line " << line
        << ", at column " << column << "\n"
        << lines_around(text, line, column);
  }

 private:
  static constexpr const char* too_large = "document too large";

  static void start(void* parser, const char* name, const char** attributes) {
    auto& self = *static_cast<XmlHandlerParser*>(parser);
    XmlHandlerElement& element = self.open_.empty() ? self.root_ : self.open_.back()->addElement();
    element.setName(self.kept(name));
    for (; *attributes; attributes += 2) element.addAttribute(self.kept(attributes[0]), self.kept(attributes[1]));
    self.open_.push_back(&element);
    self.text_.clear();
    if (self.open_.size() > deepest) self.refuse("elements nested too deep");
  }

  static void end(void* parser, const char*) {
    auto& self = *static_cast<XmlHandlerParser*>(parser);
    // What stands between children is no text.
    if (self.open_.back()->getElements().empty()) self.open_.back()->setValue(self.text_);
    self.open_.pop_back();
  }

  static void characters(void* parser, const char* text, int length) {
    auto& self = *static_cast<XmlHandlerParser*>(parser);
    self.text_ += self.kept({text, static_cast<std::size_t>(length)});
  }

  std::string kept(std::string_view utf8) {
    std::string text = narrowed(utf8);
    size_ += sizeof text + text.size();
    if (size_ > largest) refuse(too_large);
    return text;
  }

  void refuse(const char* reason) {
    refusal_ = reason;
    XML_StopParser(parser_.get(), XML_FALSE);
  }

  XmlHandlerElement& root_;
  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser_{XML_ParserCreate(nullptr), XML_ParserFree};
  std::vector<XmlHandlerElement*> open_;
  std::string text_;  ///< since the last start of an element
  std::size_t size_ = 0;
  const char* refusal_ = nullptr;
};

}  // namespace

namespace Xml {

void XmlHandlerBase::parse(const std::string& text) {
  root_ = XmlHandlerElement();
  XmlHandlerElement parsed;
  XmlHandlerParser(parsed).parse(text);
  root_ = std::move(parsed);
  check();
}

void XmlHandlerBase::parseFile(const std::string& path) try {
  FileManager::FileHandler file(path, FileManager::FileHandler::Mode::read);
  const auto text = file.read(largest);
  if (!text)
    throw InvalidXmlFileException() << "Failed to open XML file"
                                    << (file.isOpen() ? ": it is a folder, or larger than 16 MiB" : "");
  parse(*text);
} catch (RuntimeExceptionBase& error) {
  error << "\nFile: " << path;
  throw;
}

}  // namespace Xml
