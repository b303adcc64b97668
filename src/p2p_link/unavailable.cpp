// Until the link library is part of this system, no device is reached through it: every connect
// answers that the device must be reached another way, and whoever asks does.
#include "p2p_link/link.h"

namespace p2p_link {
namespace {

class NoLink : public Link {
 public:
  int Connect(const std::string&, const std::string&, uint16_t, base::milliseconds) override {
    constexpr int kReachAnotherWay = -310;
    return kReachAnotherWay;
  }
  std::string kind() const override { return {}; }
  bool Send(std::span<const uint8_t>, bool) override { return false; }
  void Close() override {}
};

}  // namespace

std::unique_ptr<Link> CreateLink(LinkSink&) {
  return std::make_unique<NoLink>();
}

}  // namespace p2p_link
