// What the cloud log wants to see of whoever writes: keys that the maker's gateway hands out for a
// while. They are never logged.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace p2p_link {

struct Credentials {
  std::string accessKeyId;
  std::string accessKeySecret;
  std::string securityToken;
  int64_t expire = 0;  // seconds since 1970
};

// Proves to the maker's servers that a request comes from this client.
std::string Sign(std::string_view requestId, std::string_view nonce);

struct Proof {
  std::string requestId;
  std::string sign;
};
// For one request, with a nonce of the server. Nothing if it gives none.
std::optional<Proof> GetProof(const std::string& server, const std::atomic<bool>& stop);

// Whether a server's answer is JSON that tells of an error.
bool HasError(const std::string& answer);

// Any thread may call.
class CredentialStore {
 public:
  explicit CredentialStore(const std::atomic<bool>& stop) : stop_(stop) {}

  // Fetches new ones in time before the old ones expire. Nothing when there are none.
  std::optional<Credentials> Current();

 private:
  std::optional<Credentials> FetchNew() const;

  const std::atomic<bool>& stop_;
  std::mutex mutex_;
  Credentials current_;  // guarded by mutex_
};

}  // namespace p2p_link
