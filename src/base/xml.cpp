#include "base/xml.h"

namespace base {
namespace {

// The messages of the devices and servers nest 4 deep at most.
constexpr int kDeepestNesting = 32;

// Counts tags without judging them: what isn't well formed is left to the parser.
bool NestsTooDeep(std::string_view text) {
  int depth = 0;
  for (size_t at = text.find('<'); at != text.npos; at = text.find('<', at + 1)) {
    const size_t end = text.find('>', at);
    if (end == text.npos) return depth + 1 > kDeepestNesting;
    const char first = text[at + 1];
    if (first == '/') {
      --depth;
    } else if (first != '?' && first != '!' && text[end - 1] != '/') {
      if (++depth > kDeepestNesting) return true;
    }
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
  if (NestsTooDeep(text)) return nullptr;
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
