// What the readers of the engine's XML files have in common.
#pragma once

#include <string>
#include <string_view>

#include "engine/runtime/exception.hpp"
#include "engine/xml/xml_handler_element.hpp"

namespace Xml {

/// A document from a file. Paths begin below its outermost element, whose own name doesn't matter.
class XmlHandlerBase : public PrintableInterface {
 public:
  FW_EXCEPTION(InvalidXmlFileException, RuntimeExceptionBase, "Path to XML file is invalid or file could not be read");
  FW_EXCEPTION(FailedParseException, RuntimeExceptionBase, "Failed to parse XML data");
  FW_EXCEPTION(InvalidOrMissingTagException, RuntimeExceptionBase, "A required tag in the XML data is missing");

  XmlHandlerBase() = default;
  XmlHandlerBase(const XmlHandlerBase&) = delete;
  XmlHandlerBase& operator=(const XmlHandlerBase&) = delete;

  /// Replaces the document. It is empty after a text that isn't XML.
  ///
  /// A character becomes one byte: those up to U+00FF that of ISO 8859-1, any other the low byte of its number. So
  /// bytes that were written as character references come back as they were.
  void parse(const std::string& text);
  void parseFile(const std::string& path);

  const XmlHandlerElement& getNode(std::string_view path) const { return root_.getElement(path); }
  std::string toStr() const override { return root_.toStr(); }

 protected:
  /// Called with each new document: throws when it lacks what its reader needs.
  virtual void check() const = 0;

  XmlHandlerElement root_;
};

}  // namespace Xml
