// A protocol whose operations all fail. Test protocols derive from it and override what they need.
#pragma once

#include "device_link/protocol/protocol.h"

namespace device_link {

class IdleProtocol : public Protocol {
 public:
  explicit IdleProtocol(const char* name) : name_(name) {}

  const char* ProtoName() const override { return name_; }
  int ConnectToServer(const std::string&, uint16_t, const std::string&) override { return -1; }
  void Close() override {}
  LoginResult CheckUser(const std::string&, const std::string&) override {
    return LoginResult::kNoAnswer;
  }
  int getChannelCount() override { return -1; }
  std::optional<_tagStreamDes> getStreamDes() override { return std::nullopt; }
  int OpenChannel(int, int, bool) override { return -1; }
  int PtzCtrl(int, REMOTE_PTZ_CMD, bool, int8_t, int8_t) override { return -1; }
  int VconCreate(int, const std::string&) override { return -1; }
  int VconSend(int, std::span<const uint8_t>) override { return -1; }
  int VconDestroy(int) override { return -1; }

 private:
  const char* const name_;
};

}  // namespace device_link
