#include "base/xml.h"

#include <cctype>

namespace base {
namespace {

// The messages of the devices and servers nest 4 deep at most.
constexpr int kDeepestNesting = 32;
// Their elements have some twenty. The parser looks through all of them before each new one.
constexpr int kMostAttributes = 1000;

constexpr size_t kEnd = std::string_view::npos;

// Where the text goes on behind the mark; kEnd when the mark is missing.
size_t Behind(std::string_view text, std::string_view mark, size_t from) {
  const size_t at = text.find(mark, from);
  return at == kEnd ? kEnd : at + mark.size();
}

struct Tag {
  size_t end;
  int attributes;
};

// An element's first tag. Attributes may have any character between their quotes.
Tag ReadTag(std::string_view text, size_t at) {
  int attributes = 0;
  while ((at = text.find_first_of("\"'=>", at)) != kEnd && text[at] != '>') {
    if (text[at] == '=') {
      ++attributes;
      ++at;
    } else {
      at = Behind(text, text.substr(at, 1), at + 1);
    }
  }
  return {at, attributes};
}

// Follows the parser from tag to tag. What isn't well formed is left to it: it stops there.
bool IsTooMuch(std::string_view text) {
  int depth = 0;
  for (size_t at = text.find('<'); at != kEnd; at = text.find('<', at)) {
    const std::string_view rest = text.substr(at);
    const auto first = static_cast<unsigned char>(rest.size() > 1 ? rest[1] : 0);
    if (rest.starts_with("<!--")) {
      at = Behind(text, "-->", at + 4);
    } else if (rest.starts_with("<![CDATA[")) {
      at = Behind(text, "]]>", at);
    } else if (first == '?' && depth > 0) {
      return true;  // declarations stand in front; inside an element they hide tags in their quotes
    } else if (first == '/') {
      if (depth > 0) --depth;
      at = Behind(text, ">", at);
    } else if (std::isalpha(first) || first == '_' || first >= 127) {
      const Tag tag = ReadTag(text, at);
      if (tag.attributes > kMostAttributes) return true;
      at = tag.end;
      if (at == kEnd) return depth + 1 > kDeepestNesting;
      if (text[at - 1] != '/' && ++depth > kDeepestNesting) return true;
    } else {
      at = Behind(text, ">", at);
    }
    if (at == kEnd) break;
  }
  return false;
}

// The element after this one in document order, within the tree below root.
const TiXmlElement* Next(const TiXmlElement* element, const TiXmlElement* root) {
  if (const TiXmlElement* child = element->FirstChildElement()) return child;
  while (element != root) {
    if (const TiXmlElement* sibling = element->NextSiblingElement()) return sibling;
    element = element->Parent()->ToElement();
  }
  return nullptr;
}

}  // namespace

std::unique_ptr<TiXmlDocument> ParseXml(std::string_view text) {
  if (IsTooMuch(text)) return nullptr;
  auto document = std::make_unique<TiXmlDocument>();
  document->Parse(std::string(text).c_str(), nullptr, TIXML_ENCODING_LEGACY);
  if (!document->RootElement()) return nullptr;
  return document;
}

std::string EscapeXml(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    switch (c) {
      case '&':
        escaped += "&amp;";
        break;
      case '<':
        escaped += "&lt;";
        break;
      case '>':
        escaped += "&gt;";
        break;
      case '"':
        escaped += "&quot;";
        break;
      default:
        escaped += c;
    }
  }
  return escaped;
}

std::string Attribute(const TiXmlElement* element, const char* name) {
  const char* value = element->Attribute(name);
  return value ? value : "";
}

const TiXmlElement* CXmlTraversal::FindNextElement() {
  if (!root_) return nullptr;
  const TiXmlElement* element = current_ ? Next(current_, root_) : root_;
  while (element && !name_.empty() && name_ != element->Value()) element = Next(element, root_);
  current_ = element;
  return element;
}

}  // namespace base
