// Gets the credentials for the cloud log. A gateway issues them for a limited time. Never log them,
// because they are secret.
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
  int64_t expiryTime = 0;  // seconds since 1970
};

// Returns the signature for a request to one of the servers of the SDK's maker. The signature
// proves that the request comes from this client. The request id and the nonce must come from the
// same server.
std::string SignRequest(std::string_view requestId, std::string_view nonce);

struct RequestSignature {
  std::string requestId;
  std::string signature;
};
// Gets a request id and a nonce from the server, and returns the signature for the next request to
// this server. Returns nullopt if the server sends no nonce.
std::optional<RequestSignature> GetSignatureForNextRequest(const std::string& server,
                                                           const std::atomic<bool>& stop);

// Returns whether a server's response is a JSON object that reports an error.
bool IsErrorResponse(const std::string& response);

// Gets the credentials for the cloud log from the gateway, and stores them until they expire. All
// functions may be called from any thread.
class CredentialStore {
 public:
  explicit CredentialStore(const std::atomic<bool>& stop) : stop_(stop) {}

  // Returns valid credentials. Fetches new credentials if the stored ones expire soon. Returns
  // nullopt if there are no valid credentials.
  std::optional<Credentials> GetCredentials();

 private:
  std::optional<Credentials> FetchCredentials() const;

  const std::atomic<bool>& stop_;
  std::mutex mutex_;
  Credentials credentials_;  // guarded by mutex_
};

}  // namespace p2p_link
