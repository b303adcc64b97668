// Reading and writing the XML messages of devices and servers.
#pragma once

#include <tinyxml.h>

#include <memory>
#include <string>
#include <string_view>

namespace base {

// Parses one document; what stands behind its root element doesn't matter. Null for text without an
// element, for elements nested so deep that the parser's recursion could exhaust a small stack, and
// for so many attributes that it could take minutes.
std::unique_ptr<TiXmlDocument> ParseXml(std::string_view text);

// The text with & < > and " made safe for an attribute or an element.
std::string EscapeXml(std::string_view text);

// An attribute's text, "" when the element lacks it.
std::string Attribute(const TiXmlElement* element, const char* name);

// Walks the elements of one name, or all when that is empty, in document order. The root is one.
class CXmlTraversal {
 public:
  explicit CXmlTraversal(const TiXmlElement* root, std::string name = {})
      : root_(root), name_(std::move(name)) {}

  // The next one, null when there are no more.
  const TiXmlElement* FindNextElement();

 private:
  const TiXmlElement* const root_;
  const std::string name_;
  const TiXmlElement* current_ = nullptr;
};

}  // namespace base
