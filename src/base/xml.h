// Reads and writes the XML messages of devices and servers.
#pragma once

#include <tinyxml.h>

#include <memory>
#include <string>
#include <string_view>

namespace base {

// Parses an XML document. Ignores text after the root element. Returns null if there is no element.
//
// Also returns null if elements are nested too deeply or have too many attributes. Otherwise, a
// malicious message could make the parser overflow the stack or run for minutes.
std::unique_ptr<TiXmlDocument> ParseXml(std::string_view text);

// Escapes & < > and " so that the text can be used as an attribute's value or an element's content.
std::string EscapeXml(std::string_view text);

// Returns an attribute's value, or "" if the element doesn't have this attribute.
std::string GetAttribute(const TiXmlElement* element, const char* name);

// Iterates over an element and all elements inside it, in the order of their start tags. Returns
// only the elements with the given name, or all elements if the name is empty.
class CXmlTraversal {
 public:
  explicit CXmlTraversal(const TiXmlElement* root, std::string name = {})
      : root_(root), name_(std::move(name)) {}

  // Returns the next element, or null after the last one.
  const TiXmlElement* FindNextElement();

 private:
  const TiXmlElement* const root_;
  const std::string name_;
  const TiXmlElement* current_ = nullptr;
};

}  // namespace base
