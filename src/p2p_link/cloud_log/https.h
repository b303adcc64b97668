// Requests to the maker's servers, which have to prove by their certificates who they are.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

namespace p2p_link {

struct HttpsRequest {
  std::string url;
  std::vector<std::string> headers;
  std::string body;  // posted, unless it is empty
};

// The answer's body. Nothing when there is no answer in time or it tells of a failure.
std::optional<std::string> Fetch(const HttpsRequest& request, const std::atomic<bool>& stop);

}  // namespace p2p_link
