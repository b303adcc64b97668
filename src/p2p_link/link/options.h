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
  // The only kind of link that may be created, or kNone to allow all kinds. If this is nullopt, the
  // settings decide.
  std::optional<LinkType> linkType;
  bool forceTcp = false;               // use only TCP to connect to the P2P server
  std::optional<sockaddr_in> relay;    // the relay to use; if unset, the P2P server chooses one
  std::optional<sockaddr_in> gateway;  // used instead of the gateway in the settings
  bool usesKeepAlive = true;
  std::chrono::seconds statisticsInterval{1};
  iot_client_info_t clientInfo{};

  LinkType allowedLinkType() const {
    return linkType.value_or(static_cast<LinkType>(base::settings().linkType));
  }
};

// Returns the string in a fixed-size field, up to the first zero byte.
template <size_t size>
std::string ReadTextField(const char (&field)[size]) {
  return {field, std::find(field, field + size, '\0')};
}

}  // namespace p2p_link
