#include "discovery/cloud_message.h"

#include <cstdlib>

namespace discovery {
namespace {

std::string TextBelow(const TiXmlElement* root, const char* name) {
  const TiXmlElement* found = base::CXmlTraversal(root, name).FindNextElement();
  return found && found->GetText() ? found->GetText() : "";
}

}  // namespace

std::string CloudMessage(int command, const std::string& tick, const std::string& body) {
  return "<yora ver=\"1.0\"><head>" + Element("cmd", std::to_string(command)) +
         Element("tick", tick) + "</head>" + body + "</yora>";
}

std::string Element(const char* name, const std::string& text) {
  return std::string("<") + name + ">" + base::EscapeXml(text) + "</" + name + ">";
}

CloudAnswer::CloudAnswer(const std::string& datagram) {
  if (datagram.starts_with("<yora")) document_ = base::ParseXml(datagram);
}

int CloudAnswer::ParseCmd() const {
  if (!document_) return 0;
  const TiXmlElement* head =
      base::CXmlTraversal(document_->RootElement(), "head").FindNextElement();
  return head ? std::atoi(TextBelow(head, "cmd").c_str()) : 0;
}

std::string CloudAnswer::Text(const char* element) const {
  return document_ ? TextBelow(document_->RootElement(), element) : "";
}

}  // namespace discovery
