#include "base/xml.h"

#include <algorithm>
#include <cctype>

namespace base {
namespace {

// Limits for the XML parser. In real messages, elements are nested up to 4 deep and have about 20
// attributes. The parser's time grows with the square of the number of attributes.
constexpr int kMaxDepth = 32;
constexpr int kMaxAttributes = 1000;

constexpr size_t kNotFound = std::string_view::npos;

// Searches the text for "mark", starting at the position "from". Returns the position after the
// mark, or kNotFound.
size_t FindEndOf(std::string_view text, std::string_view mark, size_t from) {
  const size_t at = text.find(mark, from);
  return at == kNotFound ? kNotFound : at + mark.size();
}

struct Tag {
  size_t end;      // position of the ">"
  int attributes;  // number of attributes
};

// Finds the end of an element's start tag and counts its attributes. Skips the attributes' values,
// because they can contain characters such as ">" and "=".
Tag ReadStartTag(std::string_view text, size_t at) {
  int attributes = 0;
  while ((at = text.find_first_of("\"'=>", at)) != kNotFound && text[at] != '>') {
    if (text[at] == '=') {
      ++attributes;
      ++at;
    } else {
      at = FindEndOf(text, text.substr(at, 1), at + 1);
    }
  }
  return {at, attributes};
}

// Returns whether the text exceeds kMaxDepth or kMaxAttributes. Doesn't check whether the text is
// valid XML.
bool IsTooComplex(std::string_view text) {
  int depth = 0;
  for (size_t at = text.find('<'); at != kNotFound; at = text.find('<', at)) {
    const std::string_view rest = text.substr(at);
    const auto first = static_cast<unsigned char>(rest.size() > 1 ? rest[1] : 0);
    if (rest.starts_with("<!--")) {
      at = FindEndOf(text, "-->", at + 4);
    } else if (rest.starts_with("<![CDATA[")) {
      at = FindEndOf(text, "]]>", at);
    } else if (first == '?') {
      // A declaration inside the document is invalid XML. Refuse the text, because the parser might
      // find the end of the declaration at another place than this function.
      return true;
    } else if (first == '/') {
      if (depth > 0) --depth;
      at = FindEndOf(text, ">", at);
    } else if (std::isalpha(first) || first == '_' || first >= 127) {
      const Tag tag = ReadStartTag(text, at);
      if (tag.attributes > kMaxAttributes) return true;
      at = tag.end;
      if (at == kNotFound) return depth + 1 > kMaxDepth;
      if (text[at - 1] != '/' && ++depth > kMaxDepth) return true;
    } else {
      at = FindEndOf(text, ">", at);
    }
    if (at == kNotFound) break;
  }
  return false;
}

// Removes the declarations at the beginning of a message, such as <?xml version="1.0"?>, because
// IsTooComplex refuses all texts with a declaration.
std::string_view WithoutDeclarations(std::string_view text) {
  size_t begin = text.find('<');
  while (begin != kNotFound && text.substr(begin).starts_with("<?")) {
    text.remove_prefix(std::min(FindEndOf(text, ">", begin), text.size()));
    begin = text.find('<');
  }
  return text;
}

// Returns the element that follows "element" in the document, or null if "element" is the last one
// inside "root".
const TiXmlElement* FindNext(const TiXmlElement* element, const TiXmlElement* root) {
  if (const TiXmlElement* child = element->FirstChildElement()) return child;
  while (element != root) {
    if (const TiXmlElement* sibling = element->NextSiblingElement()) return sibling;
    element = element->Parent()->ToElement();
  }
  return nullptr;
}

}  // namespace

std::unique_ptr<TiXmlDocument> ParseXml(std::string_view text) {
  text = WithoutDeclarations(text);
  if (IsTooComplex(text)) return nullptr;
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

std::string GetAttribute(const TiXmlElement* element, const char* name) {
  const char* value = element->Attribute(name);
  return value ? value : "";
}

const TiXmlElement* CXmlTraversal::FindNextElement() {
  if (!root_) return nullptr;
  const TiXmlElement* element = current_ ? FindNext(current_, root_) : root_;
  while (element && !name_.empty() && name_ != element->Value()) element = FindNext(element, root_);
  current_ = element;
  return element;
}

}  // namespace base
