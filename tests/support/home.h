// Access to the two home networks of behind_routers.sh, for tests that this script runs.
#pragma once

#include <string>

namespace test_support {

// Moves the current thread into home network 1 or 2 until this object is destroyed. Threads that it
// starts in the meantime are in the same network. Sockets stay in the network in which they were
// opened.
class ScopedHomeNetwork {
 public:
  explicit ScopedHomeNetwork(int home);
  ~ScopedHomeNetwork();

 private:
  const int previousNetwork_;
};

}  // namespace test_support
