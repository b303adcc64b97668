// Writes and reads the messages that clients exchange with cloud servers to find devices. Each
// datagram contains one message, which is an XML text:
//
//   <yora ver="1.0"><head><cmd>NUMBER</cmd><tick>TEXT</tick></head>...</yora>
#pragma once

#include <memory>
#include <string>

#include "base/xml.h"

namespace discovery {

// Returns a message for a cloud server. The server's answer repeats "tick", which can be any
// string. "body" consists of elements that were made with MakeXmlElement.
std::string MakeCloudMessage(int command, const std::string& tick, const std::string& body);

// Returns "<name>text</name>" with the special characters in the text escaped.
std::string MakeXmlElement(const char* name, const std::string& text);

// Reads the fields of a message that was received from a cloud server.
class CloudAnswer {
 public:
  explicit CloudAnswer(const std::string& datagram);

  // Returns the number of the command, or 0 if the datagram isn't a cloud message.
  int ParseCmd() const;
  // Returns the text of the first element with this name, or "" if there is none.
  std::string GetElementText(const char* element) const;

 private:
  std::unique_ptr<TiXmlDocument> document_;
};

}  // namespace discovery
