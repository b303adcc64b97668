// The homes of behind_routers.sh, for tests that it runs.
#pragma once

#include <string>

namespace test_support {

// While it lives, this thread and those that it starts are in that home, 1 or 2: the sockets that they
// open stay there.
class InHome {
 public:
  explicit InHome(int home);
  ~InHome();

 private:
  const int before_;
};

}  // namespace test_support
