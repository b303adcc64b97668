// The options that an application can set for its links.
#pragma once

#include <netinet/in.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>

#include "base/settings.h"
#include "iot.h"
#include "p2p_link/link/results.h"

namespace p2p_link {

struct LinkOptions {
  // The kind of link that may be created. kNone allows all kinds. If unset, the settings decide.
  std::optional<LinkType> linkType;
  bool forceTcp = false;               // connects to the P2P server over TCP only
  std::optional<sockaddr_in> relay;    // asks the P2P server to use this relay
  std::optional<sockaddr_in> gateway;  // replaces the gateway of the settings
  bool usesKeepAlive = true;
  std::chrono::seconds statisticsInterval{1};
  iot_client_info_t clientInfo{};

  LinkType allowedLinkType() const {
    return linkType.value_or(static_cast<LinkType>(base::settings().linkType));
  }
};

// Returns the text in a fixed-size field, up to the first zero byte.
template <size_t size>
std::string ReadTextField(const char (&field)[size]) {
  return {field, std::find(field, field + size, '\0')};
}

}  // namespace p2p_link
