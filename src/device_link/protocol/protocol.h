// One way of reaching a device and speaking with it. Every connection has one Protocol of each kind
// and keeps the one that gets through best.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "device_link/device_types.h"

namespace device_link {

class Protocol;

// Hears what a device sends, on the receive threads of its protocol. These also read what others wait
// for: a sink must not wait for the device itself, nor for an application.
class ProtocolSink {
 public:
  // The connection ended without being asked to. The last call, and the only one of its kind.
  virtual void OnClose(Protocol*) {}

  virtual void OnStream(const DeviceFrame&) {}
  // An empty piece says that the device has closed the channel, where the protocol can tell.
  virtual void OnVconRecv(int /*vcon*/, std::span<const uint8_t>) {}
  // The device is about to send the stream that was opened last.
  virtual void OnStreamReqOpen(int /*channel*/, int /*stream*/, const char* /*description*/) {}
  virtual void OnRecvAlarmMsgImg(const P2PAlarmMsgData&) {}
  virtual void OnFetchRecLists(std::string_view /*list*/, int /*total*/) {}
  virtual void OnReplayData(const DeviceFrame&) {}
  virtual void OnMotionDetectionSignal(bool /*motion*/) {}
  virtual void OnConnectRefuse() {}

 protected:
  ~ProtocolSink() = default;
};

enum class LoginResult {
  kAccepted,
  kRefused,  // wrong user name or password
  kNoAnswer,
  kLost,  // the connection is gone
};

// Any thread may call, also while another thread is inside ConnectToServer. Where nothing else is
// said, an operation answers 0 when it worked and something negative when it didn't, at once when
// there is no connection or null stands for the data.
class Protocol : public RemotePtz {
 public:
  enum _enProtocolType { kBubble, kHole, kTurn, kSoupOverTcp, kSoupOverWebSocket };
  static constexpr int kTypes = 5;

  static std::unique_ptr<Protocol> CreateProtocolIns(_enProtocolType type, ProtocolSink& sink);
  // After a change of network: ends every connection that can't outlive it, whose sink hears of the
  // loss now. 0.
  static int ResetTransfer();

  // Closes first.
  virtual ~Protocol() = default;

  virtual const char* ProtoName() const = 0;

  // Returns once the device is connected (0) or can't be. The address is empty for methods that
  // find the device by its id. Hole punching returns a cloud::HoleFailure when
  // no hole could be punched.
  virtual int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) = 0;
  // The cloud server that arranges hole punches and relays for the device.
  virtual void setYoraServer(const sockaddr_in&) {}
  // Ends the connection, or the attempt at one, for good: later attempts fail. Once it has
  // returned, the sink hears nothing more.
  virtual void Close() = 0;

  virtual LoginResult CheckUser(const std::string& user, const std::string& password) = 0;
  virtual int getChannelCount() = 0;  // or negative
  virtual std::optional<_tagStreamDes> getStreamDes() = 0;
  virtual int OpenChannel(int channel, int stream, bool open) = 0;
  virtual int PtzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, int8_t param1,
                      int8_t param2) = 0;

  // Byte channels to applications on the device. The id is the caller's choice: an application may
  // speak before the call has returned.
  virtual int VconCreate(int vcon, const std::string& app) = 0;
  virtual int VconSend(int vcon, std::span<const uint8_t> data) = 0;
  virtual int VconDestroy(int vcon) = 0;
  // Returns whether each vcon has a connection of its own, so that frames can't delay its data.
  virtual bool VconsHaveOwnConnections() const { return false; }

  // What not every protocol carries: refused where it isn't.
  virtual int startMotionDetection() { return -1; }
  virtual int stopMotionDetection() { return -1; }
  virtual int VoP2PCall(int /*talkChannel*/) { return -1; }
  virtual int VoP2PHangup() { return -1; }
  virtual int VoP2PTalkSend(const DeviceFrame&) { return -1; }
  virtual int PullAlarmMsg(const char* /*type*/, int /*channel*/, long /*ticket*/) { return -1; }
  virtual int SendData(std::span<const uint8_t>) { return -1; }
  // Asks for a list, which comes to OnFetchRecLists.
  virtual int FetchRecLists(const RecordRange&) { return -1; }
  // "play", "pause", "continue", "seek" or "stop"; the frames come to OnReplayData.
  virtual int Replay(const char* /*command*/, const RecordRange&) { return -1; }

  // Tells the device how fast its data comes, unless that would have to wait; called about once a
  // second while there is some, on the thread that receives it.
  virtual void ExchangeBandwidth() {}
};

}  // namespace device_link
