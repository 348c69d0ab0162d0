// An XML document in memory: elements with texts, attributes and children, found by paths such as "sw_keys/sw_key".
#pragma once

#include <cstddef>
#include <list>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/runtime/printable.hpp"

namespace Xml {

/// What is looked up and missing reads as empty. Of several elements with the same name, each step of a path takes the
/// first; only the last one can take another by its index. An empty path is the element itself.
class XmlHandlerElement : public PrintableInterface {
 public:
  struct XmlHandlerAttribute {
    std::string name;
    std::string value;
  };

  /// What a lookup without result finds.
  static const XmlHandlerElement nullElement;

  explicit XmlHandlerElement(std::string name = {}, std::string value = {})
      : name_(std::move(name)), value_(std::move(value)) {}

  const std::string& getName() const { return name_; }
  const std::string& getValue() const { return value_; }
  void setName(std::string name) { name_ = std::move(name); }
  void setValue(std::string value) { value_ = std::move(value); }

  /// The child stays where it is as long as this element lives.
  XmlHandlerElement& addElement(std::string name = {}, std::string value = {});
  /// Returns this element.
  XmlHandlerElement& addAttribute(std::string name, std::string value);

  const std::list<XmlHandlerElement>& getElements() const { return elements_; }
  const std::vector<XmlHandlerAttribute>& getAttributes() const { return attributes_; }
  const XmlHandlerElement& getElement(std::string_view path, std::size_t index = 0) const;
  bool hasElement(std::string_view path, std::size_t index = 0) const { return !getElement(path, index).isNull(); }
  /// The last step of the path names the attribute.
  bool hasAttribute(std::string_view path) const { return find_attribute(path) != nullptr; }

  /// The whole text of an element.
  const std::string& operator()(std::string_view path, std::size_t index = 0) const {
    return getElement(path, index).getValue();
  }
  /// The whole value of an attribute.
  const std::string& operator[](std::string_view path) const;
  /// Only the first word of the text or the value.
  std::string getElementValue(std::string_view path) const;
  std::string getAttributeValue(std::string_view path) const;

  bool isNull() const { return name_.empty() && value_.empty() && attributes_.empty() && elements_.empty(); }

  /// The element as XML, with a line for each element in it. An element with a text shows nothing but that. Names,
  /// texts and values are written as they are: pass those that can hold anything through escaped() when you add them.
  std::string toStr() const override { return toStr(0); }

 private:
  const XmlHandlerElement& walk(std::span<const std::string> steps, std::size_t index) const;
  const XmlHandlerAttribute* find_attribute(std::string_view path) const;
  std::string toStr(std::size_t level) const;

  std::string name_;
  std::string value_;
  std::list<XmlHandlerElement> elements_;
  std::vector<XmlHandlerAttribute> attributes_;
};

/// The text in a form that may stand in any XML file. Read back, it is the same but for control characters, for which
/// XML has no form: they become question marks.
std::string escaped(std::string_view text);
/// The text as it is read back.
std::string legible(std::string_view text);

}  // namespace Xml
