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
  std::string body;  // sent with POST, unless it is empty
  struct FormField {
    std::string name;
    std::string value;
    std::string fileName;  // set only if the field is a file
  };
  std::vector<FormField> form;  // sent with POST, unless it is empty
  base::milliseconds timeout = std::chrono::seconds(10);
  // The address gateway uses plain HTTP, and its response is read even if the HTTP status is an
  // error. All other servers must use HTTPS with a valid certificate.
  bool isForAddressGateway = false;
};

// Sends the request, waits for the response and returns its body. Returns nullopt if the request
// fails or times out, or soon after "stop" has become true. If "isHostUnknown" isn't null, it is
// set to whether the request failed because the server's host name has no address.
std::optional<std::string> SendHttpRequest(const HttpRequest& request,
                                           const std::atomic<bool>& stop,
                                           bool* isHostUnknown = nullptr);

}  // namespace p2p_link
