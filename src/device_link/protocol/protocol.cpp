#include "device_link/protocol/protocol.h"

#include "base/log.h"
#include "device_link/protocol/bubble.h"
#include "device_link/protocol/soup_tcp.h"

namespace device_link {
namespace {

// Stands for a method that this system doesn't have: its connects fail at once.
class Unavailable final : public Protocol {
 public:
  explicit Unavailable(const char* name) : name_(name) {}

  const char* ProtoName() const override { return name_; }
  int ConnectToServer(const std::string&, uint16_t, const std::string&) override {
    base::deviceLog(base::kLogResult, "%s connect: not available", name_);
    return -1;
  }
  void Close() override {}
  LoginResult CheckUser(const std::string&, const std::string&) override {
    return LoginResult::kNoAnswer;
  }
  int getChannelCount() override { return -1; }
  std::optional<_tagStreamDes> getStreamDes() override { return std::nullopt; }
  int OpenChannel(int, int, bool) override { return -1; }
  int PtzCtrl(int, REMOTE_PTZ_CMD, bool, int8_t, int8_t) override { return -1; }
  int VconCreate(const std::string&) override { return -1; }
  int VconSend(int, std::span<const uint8_t>) override { return -1; }
  int VconDestroy(int) override { return -1; }

 private:
  const char* const name_;
};

}  // namespace

std::unique_ptr<Protocol> Protocol::CreateProtocolIns(_enProtocolType type, ProtocolSink& sink) {
  switch (type) {
    case kBubble:
      return std::make_unique<ProtocolBubble>(sink);
    case kHole:
      return std::make_unique<Unavailable>("hole");
    case kTurn:
      return std::make_unique<Unavailable>("turn");
    case kSoupOverTcp:
      return std::make_unique<ProtocolSoupOverTcp>(sink);
    case kSoupOverWebSocket:
      return std::make_unique<Unavailable>("websocket");
  }
  return nullptr;
}

int Protocol::ResetTransfer() {
  return 0;
}

}  // namespace device_link
