// Requests to the maker's servers.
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
  std::string body;  // posted, unless it is empty
  struct Part {
    std::string name;
    std::string value;
    std::string fileName;  // of a file
  };
  std::vector<Part> form;  // posted, unless it is empty
  base::milliseconds limit = std::chrono::seconds(10);
  // The address gateway speaks plain HTTP, and its answer counts whatever the status is. All others
  // have to prove by their certificates who they are.
  bool toGateway = false;
};

// The answer's body. Nothing when there is no answer in time or it tells of a failure, and soon
// after stop has become true. Tells whether it was for want of the server's address, if asked to.
std::optional<std::string> Fetch(const HttpRequest& request, const std::atomic<bool>& stop,
                                 bool* hasNoAddress = nullptr);

}  // namespace p2p_link
