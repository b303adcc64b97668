#include "discovery/cloud_message.h"

#include <cstdlib>

namespace discovery {
namespace {

std::string FindElementText(const TiXmlElement* root, const char* name) {
  const TiXmlElement* found = base::CXmlTraversal(root, name).FindNextElement();
  return found && found->GetText() ? found->GetText() : "";
}

}  // namespace

std::string MakeCloudMessage(int command, const std::string& tick, const std::string& body) {
  return "<yora ver=\"1.0\"><head>" + MakeXmlElement("cmd", std::to_string(command)) +
         MakeXmlElement("tick", tick) + "</head>" + body + "</yora>";
}

std::string MakeXmlElement(const char* name, const std::string& text) {
  return std::string("<") + name + ">" + base::EscapeXml(text) + "</" + name + ">";
}

CloudAnswer::CloudAnswer(const std::string& datagram) {
  if (datagram.starts_with("<yora")) document_ = base::ParseXml(datagram);
}

int CloudAnswer::ParseCmd() const {
  if (!document_) return 0;
  const TiXmlElement* head =
      base::CXmlTraversal(document_->RootElement(), "head").FindNextElement();
  return head ? std::atoi(FindElementText(head, "cmd").c_str()) : 0;
}

std::string CloudAnswer::GetElementText(const char* element) const {
  return document_ ? FindElementText(document_->RootElement(), element) : "";
}

}  // namespace discovery
