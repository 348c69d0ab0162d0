#include "engine/xml/xml_handler_element.hpp"

#include <algorithm>
#include <sstream>
#include <utility>

#include "engine/runtime/extensions.hpp"

namespace {

std::string first_word(const std::string& text) {
  std::string word;
  std::istringstream(text) >> word;
  return word;
}

}  // namespace

namespace Xml {

const XmlHandlerElement XmlHandlerElement::nullElement;

XmlHandlerElement& XmlHandlerElement::addElement(std::string name, std::string value) {
  return elements_.emplace_back(std::move(name), std::move(value));
}

XmlHandlerElement& XmlHandlerElement::addAttribute(std::string name, std::string value) {
  attributes_.push_back({std::move(name), std::move(value)});
  return *this;
}

const XmlHandlerElement& XmlHandlerElement::walk(std::span<const std::string> steps, std::size_t index) const {
  const XmlHandlerElement* element = this;
  for (std::size_t step = 0; step < steps.size(); ++step) {
    std::size_t before = step + 1 == steps.size() ? index : 0;
    const auto child = std::ranges::find_if(element->elements_, [&](const XmlHandlerElement& candidate) {
      return candidate.name_ == steps[step] && before-- == 0;
    });
    if (child == element->elements_.end()) return nullElement;
    element = &*child;
  }
  return *element;
}

const XmlHandlerElement& XmlHandlerElement::getElement(std::string_view path, std::size_t index) const {
  return walk(Extensions::String::split(path, "/"), index);
}

const XmlHandlerElement::XmlHandlerAttribute* XmlHandlerElement::find_attribute(std::string_view path) const {
  const auto steps = Extensions::String::split(path, "/");
  if (steps.empty()) return nullptr;
  const auto& attributes = walk(std::span(steps).first(steps.size() - 1), 0).attributes_;
  const auto found = std::ranges::find(attributes, steps.back(), &XmlHandlerAttribute::name);
  return found == attributes.end() ? nullptr : &*found;
}

const std::string& XmlHandlerElement::operator[](std::string_view path) const {
  const XmlHandlerAttribute* attribute = find_attribute(path);
  return attribute ? attribute->value : nullElement.value_;
}

std::string XmlHandlerElement::getElementValue(std::string_view path) const { return first_word((*this)(path)); }
std::string XmlHandlerElement::getAttributeValue(std::string_view path) const { return first_word((*this)[path]); }

std::string XmlHandlerElement::toStr(std::size_t level) const {
  const std::string indent(level, '\t');
  std::string text = indent + "<" + name_;
  if (!value_.empty()) return text + ">" + value_ + "</" + name_ + ">\n";
  for (const auto& [name, value] : attributes_) text += " " + name + "=\"" + value + "\"";
  if (elements_.empty()) return text + " />\n";
  text += ">\n";
  for (const XmlHandlerElement& element : elements_) text += element.toStr(level + 1);
  return text + indent + "</" + name_ + ">\n";
}

std::string legible(std::string_view text) {
  std::string changed(text);
  std::ranges::replace_if(
      changed, [](unsigned char c) { return (c < ' ' && c != '\t' && c != '\n' && c != '\r') || c == 0x7F; }, '?');
  return changed;
}

std::string escaped(std::string_view text) {
  std::string escaped;
  for (const unsigned char c : legible(text)) {
    // Tabs and line ends, too, would be read back as blanks if they stood in an attribute as they are.
    if (c < ' ' || c >= 0x80 || c == '&' || c == '<' || c == '"') {
      escaped += "&#" + std::to_string(c) + ";";
    } else {
      escaped += static_cast<char>(c);
    }
  }
  return escaped;
}

}  // namespace Xml
