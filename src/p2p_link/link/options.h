// What an application can choose for its links. Where it has chosen nothing, the settings hold.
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
  std::optional<LinkType> linkType;    // the way that links may take; kNone: any
  bool forceTcp = false;               // whatever the gateway says
  std::optional<sockaddr_in> relay;    // the one to be asked for
  std::optional<sockaddr_in> gateway;  // over plain HTTP
  bool keepsAlive = true;
  std::chrono::seconds statisticsInterval{1};
  iot_client_info_t client{};

  LinkType allowedType() const {
    return linkType.value_or(static_cast<LinkType>(base::settings().linkType));
  }
};

// The text in a field of a record.
template <size_t size>
std::string TextOf(const char (&field)[size]) {
  return {field, std::find(field, field + size, '\0')};
}

}  // namespace p2p_link
