#include "p2p_link/log.h"

namespace p2p_link {
namespace {

std::string ClientPrefix() {
  return base::LogTime() + " | VLNKC  | ";
}

std::string LinkPrefix() {
  return base::LogTime() + " | " + base::LogThread() + " | VURUD |  ";
}

}  // namespace

constinit base::Log vlnkLog{ClientPrefix};
constinit base::Log linkLog{LinkPrefix};

}  // namespace p2p_link
