// Sends HTTP requests to the servers of the P2P link SDK.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"

namespace p2p_link {

struct HttpRequest {
  std::string url;
  std::vector<std::string> headers;
  std::string body;  // if not empty, the request is a POST
  struct FormField {
    std::string name;
    std::string value;
    std::string fileName;  // set only if the field is a file
  };
  std::vector<FormField> form;  // if not empty, the request is a POST
  base::milliseconds timeout = std::chrono::seconds(10);
  // True for the address gateway, which uses unencrypted HTTP. Its response is read even if the
  // HTTP status is an error. All other servers must use HTTPS with a valid certificate.
  bool isForAddressGateway = false;
};

// Sends the request and returns the body of the response. Returns nullopt if the request fails,
// times out or is cancelled by setting "stop" to true. If isHostUnknown isn't null, it receives
// whether the server's host name couldn't be resolved.
std::optional<std::string> SendHttpRequest(const HttpRequest& request,
                                           const std::atomic<bool>& stop,
                                           bool* isHostUnknown = nullptr);

}  // namespace p2p_link
