// The messages of the cloud: small XML texts, each in a datagram of its own, with which servers,
// devices and clients find each other.
//
//   <yora ver="1.0"><head><cmd>NUMBER</cmd><tick>TEXT</tick></head>...</yora>
#pragma once

#include <memory>
#include <string>

#include "base/xml.h"

namespace discovery {

// The tick comes back in the answer. The body is made of elements.
std::string CloudMessage(int command, const std::string& tick, const std::string& body);

// <name>text</name>
std::string Element(const char* name, const std::string& text);

class CloudAnswer {
 public:
  explicit CloudAnswer(const std::string& datagram);

  int ParseCmd() const;                         // 0 for what isn't a message of the cloud
  std::string Text(const char* element) const;  // "" when it is missing

 private:
  std::unique_ptr<TiXmlDocument> document_;
};

}  // namespace discovery
