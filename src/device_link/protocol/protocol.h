// A Protocol connects to a device over one route, for example directly or through a relay, and then
// exchanges messages with the device. Each connection tries a Protocol of every kind and keeps the
// best one.
//
// The protocols that use SOUP derive from SoupSession. They leave the transmission of their
// messages to a Transfer, for example over TCP or RUX. So a new route for SOUP needs a Protocol,
// and also a Transfer if no existing one can transmit the messages.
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

// Receives everything that a device sends. The functions are called on the protocol's receive
// threads, which also have to read the device's answers to requests. So they must not send a
// request and wait for its answer. Callbacks of an application that may block must run on a
// CallbackThread.
class ProtocolSink {
 public:
  // Called once, after all other functions, if the connection ends without a call of Close. After a
  // change of the network, it is called on a background thread.
  virtual void OnClose(Protocol* protocol) {}

  // Receives each frame of the live video and sound.
  virtual void OnStream(const DeviceFrame& frame) {}
  // Receives data from a program on the device. Empty data means that the device has closed the
  // vcon, but not every protocol can detect this.
  virtual void OnVconRecv(int vcon, std::span<const uint8_t> data) {}
  // Called when the device has accepted the latest request of OpenChannel, before the first frame
  // of the stream arrives.
  virtual void OnStreamReqOpen(int channel, int stream, const char* description) {}
  virtual void OnRecvAlarmMsgImg(const P2PAlarmMsgData& message) {}
  // Receives a list of recordings that FetchRecLists has requested.
  virtual void OnFetchRecLists(std::string_view list, int total) {}
  virtual void OnReplayData(const DeviceFrame& frame) {}
  virtual void OnMotionDetectionSignal(bool motion) {}
  virtual void OnConnectRefuse() {}

 protected:
  ~ProtocolSink() = default;
};

enum class LoginResult {
  kAccepted,
  kRefused,  // wrong user name or password
  kNoAnswer,
  kLost,  // the connection has ended
};

// All functions are thread-safe, and can be called even while ConnectToServer is running on another
// thread. Functions that return an int return 0 on success and a negative number on failure, unless
// a comment says otherwise.
class Protocol : public RemotePtz {
 public:
  // A new kind of protocol also needs changes in these places:
  //   client/kemu_client.cpp  a connector that tries it (see StartAllConnectors), and its place in
  //                           kMethodsByPreference
  //   api/client.cpp          its place in kMethods, which applications receive as a number
  //   api/p2p_session.cpp     recordsOverVcon_, if it has its own commands for recordings
  //   include/                its name and number in ke_p2p.h and device_client.h
  enum _enProtocolType { kBubble, kHole, kTurn, kSoupOverTcp, kSoupOverWebSocket };
  static constexpr int kTypeCount = 5;

  static std::unique_ptr<Protocol> CreateProtocolIns(_enProtocolType type, ProtocolSink& sink);
  // Must be called after the network has changed. Closes the connections that have a
  // NetworkChangeListener, and notifies their sinks. Returns 0.
  static int ResetTransfer();

  // Derived classes must call Close in their destructors.
  virtual ~Protocol() = default;

  virtual const char* ProtoName() const = 0;

  // Waits until the device is connected and returns 0, or returns a nonzero value if that fails.
  // "ip" and "port" are the address of the device or, for kSoupOverWebSocket, of the relay.
  // Protocols that find the device through the server of setYoraServer don't need them.
  // ProtocolHole returns a cloud::HoleFailure if hole punching fails.
  virtual int ConnectToServer(const std::string& ip, uint16_t port, const std::string& id) = 0;
  // Sets the address of the cloud server that arranges hole punching and relays for the device.
  virtual void setYoraServer(const sockaddr_in& server) {}
  // Closes the connection permanently, or cancels an attempt to connect. Later attempts fail. After
  // Close has returned, no function of the sink is called.
  virtual void Close() = 0;

  virtual LoginResult CheckUser(const std::string& user, const std::string& password) = 0;
  // Returns a negative number if the device doesn't answer.
  virtual int getChannelCount() = 0;
  virtual std::optional<_tagStreamDes> getStreamDes() = 0;
  virtual int OpenChannel(int channel, int stream, bool open) = 0;
  virtual int PtzCtrl(int channel, REMOTE_PTZ_CMD command, bool start, int8_t speedOrPreset,
                      int8_t presetOption) = 0;

  // A vcon is a data channel to a program on the device. The caller chooses the number "vcon" that
  // identifies it, because data may arrive before VconCreate returns.
  virtual int VconCreate(int vcon, const std::string& program) = 0;
  virtual int VconSend(int vcon, std::span<const uint8_t> data) = 0;
  virtual int VconDestroy(int vcon) = 0;
  // Returns whether each vcon has a connection of its own, so that frames can't delay its data.
  virtual bool UsesSeparateConnectionForEachVcon() const { return false; }

  // Not every protocol supports the following operations. By default, they return -1.
  virtual int startMotionDetection() { return -1; }
  virtual int stopMotionDetection() { return -1; }
  // These functions start and end a voice call, and send sound during the call.
  virtual int VoP2PCall(int talkChannel) { return -1; }
  virtual int VoP2PHangup() { return -1; }
  virtual int VoP2PTalkSend(const DeviceFrame& sound) { return -1; }
  virtual int PullAlarmMsg(const char* type, int channel, long ticket) { return -1; }
  virtual int SendData(std::span<const uint8_t> data) { return -1; }
  // Requests a list of recordings, which the sink receives in OnFetchRecLists.
  virtual int FetchRecLists(const RecordRange& range) { return -1; }
  // Controls the playback of recordings. The command is "play", "pause", "continue", "seek" or
  // "stop". The sink receives the recorded frames in OnReplayData.
  virtual int ControlPlayback(const char* command, const RecordRange& range) { return -1; }

  // Sends the measured data rates of the connection to the device, if this is possible without
  // waiting. Called about once a second on the receive thread while data arrives.
  virtual void ExchangeBandwidth() {}
};

}  // namespace device_link
