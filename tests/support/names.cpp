/*
 * Takes the place of getaddrinfo for callers that bind to this definition: host names are recorded
 * and answered with EAI_NONAME, while numeric addresses and null names go on to the next
 * definition. TakeLookedUpNames hands over the recorded names and leaves the list empty.
 */
#include "test_support/names.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <netdb.h>

#include <chrono>
#include <mutex>
#include <thread>
#include <utility>

namespace {

std::mutex mutex;
// Guarded by mutex. Never destroyed, because threads may still look up names while the process
// exits.
std::vector<std::string>& names = *new std::vector<std::string>;

}  // namespace

std::vector<std::string> TakeLookedUpNames() {
  const std::lock_guard lock(mutex);
  return std::exchange(names, {});
}

extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                           addrinfo** found) {
  in6_addr address;
  const bool isIpAddress =
      name && (inet_pton(AF_INET, name, &address) == 1 || inet_pton(AF_INET6, name, &address) == 1);
  if (name && !isIpAddress) {
    {
      // The lock ends before the sleep below, so a slow lookup doesn't hold up other threads.
      const std::lock_guard lock(mutex);
      names.emplace_back(name);
    }
    if (std::string(name) == kSlowName) std::this_thread::sleep_for(std::chrono::seconds(5));
    return EAI_NONAME;
  }
  // RTLD_NEXT skips this definition, which would otherwise call itself.
  static const auto realGetaddrinfo =
      reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  return realGetaddrinfo(name, service, hints, found);
}
