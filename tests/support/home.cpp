/*
 * Moves the calling thread to another network namespace with setns, and back again on destruction,
 * so an object must be destroyed on the thread that created it.
 */
#include "test_support/home.h"

#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace test_support {

ScopedHomeNetwork::ScopedHomeNetwork(int home)
    : previousNetwork_(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)) {
  const int network =
      open(("/run/netns/home" + std::to_string(home)).c_str(), O_RDONLY | O_CLOEXEC);
  // A failed open returns -1, which setns rejects too.
  const bool hasEntered = setns(network, CLONE_NEWNET) == 0;
  close(network);
  if (!hasEntered) throw std::system_error(errno, std::generic_category(), "no such home");
}

ScopedHomeNetwork::~ScopedHomeNetwork() {
  setns(previousNetwork_, CLONE_NEWNET);
  close(previousNetwork_);
}

}  // namespace test_support
