// Simulated cameras for tests, which clients on this machine can connect to. BubbleCamera uses the
// bubble protocol, SoupCamera uses SOUP over TCP, and RelayCamera uses SOUP through a relay. All
// cameras send real H.264 video with sound, have recordings, and log the requests that they
// receive. Their functions may be called from any thread.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "test_devices/clip.h"
#include "test_devices/tcp_server.h"

namespace test_devices {

struct Recording {
  int channel = 0;
  int type = 1;       // exactly one bit is set
  int64_t start = 0;  // in seconds since 1970
  int64_t end = 0;    // in seconds since 1970
};

// The streams of one channel. The main stream is the first one.
using Streams = std::vector<ClipPointer>;

// Returns a stream of 320x240 pixels and one of 160x120, which show a moving test picture and play
// a tone. They are encoded only once in each process.
Streams GetTestStreams();

struct CameraOptions {
  uint16_t port = 0;  // 0: any free port
  std::string user = "admin";
  std::string password = "pw";
  // The maximum number of connections. Further connections are closed immediately, and logged as
  // "refused a link". 0 means that there is no maximum.
  size_t maxLinks = 0;
  std::vector<Streams> channels = {GetTestStreams()};
  std::vector<Recording> recordings;
  // Speeds as multiples of real time. 0 sends as fast as the client receives.
  int liveSpeed = 1;
  int replaySpeed = 4;
  // The answer to each request on a data channel. If it is empty, the camera doesn't answer.
  std::string dataAnswer;
  bool echoesData = false;  // answers each request on a data channel with the request itself
  // Chooses the clip that a live stream shows while the camera carries out a PTZ command. The
  // stream changes to this clip at a key frame, so its format must be the same as that of the
  // stream's own clip. If this function is empty, the stream always shows its own clip.
  std::function<ClipPointer(const ClipPointer& own, int command)> chooseClip;
  // For BubbleCamera: the version in the stream list, and a text that replaces the whole list.
  std::string bubbleVersion = "1.1";
  std::string streamReply;
  // For RelayCamera: the relay's answer to each handshake (if it is empty, the relay accepts the
  // client), and whether live frames are sent as control messages instead of media messages.
  std::string relayAnswer;
  bool liveAsMessages = true;
  std::string relayedId;  // the only device id that the relay knows; empty: every id
};

// Faults that a test can switch on.
struct Faults {
  bool sendsNothing = false;  // sends nothing, but accepts connections and requests
  bool ignoresLogin = false;  // doesn't answer logins
  bool hasNoSignal = false;   // has no video and no sound to send
  bool refusesLogin = false;  // refuses logins even with the right password
  int lengthError = 0;        // is added to the length in the header of each frame
  // RelayCamera only: the relay answers only after this fault is switched off.
  bool delaysRelayAnswer = false;
  bool closesDataChannel = false;  // BubbleCamera: closes a data channel after answering
  bool reversesStreams = false;    // reverses the order of the streams of every channel
  Chunks chunks;
};

// The requests that a camera has received. Each request is one text.
class RequestLog {
 public:
  void Add(std::string request);
  std::vector<std::string> GetAll() const;
  // Waits until at least "count" requests contain the text. Returns false if that takes too long.
  bool WaitForRequest(std::string_view text, int count, base::milliseconds timeout) const;

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable added_;
  // Guarded by mutex_:
  std::vector<std::string> requests_;
};

// The state that all sessions of a camera share. Other threads use only the request log.
struct CameraState {
  const CameraOptions options;
  Faults faults;
  RequestLog requests;
  std::map<int, int> ptzCommands;  // the command that each channel is carrying out

  bool IsLoginValid(std::string_view user, std::string_view password) const;
  Streams GetStreams(int channel) const;  // empty if there is no such channel
  // Returns null if the camera has no such stream.
  ClipPointer FindClip(int channel, int stream) const;
  ClipPlayer PlayLive(int channel, const ClipPointer& clip) const;
  // Returns the recordings of the given types that overlap with the time from "start" to "end".
  std::vector<Recording> FindRecordings(const std::vector<int>& channels, uint32_t types,
                                        int64_t start, int64_t end) const;
  // Sets "player" to a player for the recordings of the first given channel, or to nullopt if there
  // is no such channel.
  void PlayRecordings(std::optional<ClipPlayer>& player, const std::vector<int>& channels,
                      uint32_t types, int64_t start, int64_t end) const;
};

class SimulatedCamera {
 public:
  uint16_t port() const { return server_.port(); }
  const CameraOptions& options() const { return state_.options; }

  std::vector<std::string> GetRequests() const { return state_.requests.GetAll(); }
  // Waits until at least "count" requests contain the text. Returns false if that takes too long.
  bool WaitForRequest(std::string_view text, int count = 1,
                      base::milliseconds timeout = std::chrono::seconds(20)) const {
    return state_.requests.WaitForRequest(text, count, timeout);
  }
  size_t CountLinks() { return server_.CountLinks(); }
  // Waits until exactly "count" clients are connected. Returns false if that takes too long.
  bool WaitForLinks(size_t count, base::milliseconds timeout = std::chrono::seconds(20)) {
    return server_.WaitForLinks(count, timeout);
  }

  void SetFaults(const Faults& faults);
  // Closes all connections immediately. Clients can connect again.
  void DropLinks() { server_.DropLinks(); }
  // Sends a frame with any type and content to every client that has opened a live stream.
  void SendLiveFrame(int type, std::string_view data);
  // Sends the bytes to every client as they are.
  void SendBytes(std::string_view bytes);

 protected:
  using MakeSession = std::function<std::unique_ptr<Session>(CameraState&, Link&)>;
  SimulatedCamera(CameraOptions options, MakeSession makeSession);

 private:
  CameraState state_;
  TcpServer server_;
};

// A camera that uses the bubble protocol. It logs HTTP requests as they are, and other requests in
// these forms:
//
//   login user=U
//   count channels
//   open channel=C stream=S
//   close channel=C stream=S
//   ptz channel=C command=N start=0|1 speed=P
//   replay channels=A,B... type=T start=S end=E
//   pause replay, continue replay, stop replay
//   heartbeat
//   data ...
class BubbleCamera : public SimulatedCamera {
 public:
  explicit BubbleCamera(CameraOptions options = {});
};

// A camera that uses SOUP over TCP. It logs the XML texts that it receives. Requests on a virtual
// connection are logged in the same form as those of BubbleCamera.
class SoupCamera : public SimulatedCamera {
 public:
  explicit SoupCamera(CameraOptions options = {});
};

// A camera behind a WebSocket relay, which connects clients with any device id to this camera. Logs
// the same requests as SoupCamera, the HTTP requests to the relay, and "ping". Clients can play
// recordings without a virtual connection.
class RelayCamera : public SimulatedCamera {
 public:
  explicit RelayCamera(CameraOptions options = {});
};

// Returns a control message as SoupCamera sends it over TCP. For use with SendBytes.
std::string MakeSoupMessage(std::string_view xml, std::string_view payload = {});

}  // namespace test_devices
