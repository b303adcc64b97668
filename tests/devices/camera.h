// Simulated cameras on loopback, for tests: BubbleCamera speaks the bubble protocol, SoupCamera
// speaks SOUP over TCP, and RelayCamera speaks it through a relay. All show real H.264 with sound,
// keep recordings and note what they are asked. Their functions may be called from any thread.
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
  int type = 1;       // one bit
  int64_t start = 0;  // seconds since 1970
  int64_t end = 0;
};

// One channel's streams, the main one first.
using Streams = std::vector<ClipPointer>;

// 320x240 and 160x120 with the moving test picture and a tone; encoded once a process.
Streams TestStreams();

struct CameraOptions {
  uint16_t port = 0;  // 0: a free one
  std::string user = "admin";
  std::string password = "pw";
  size_t mostLinks = 0;  // further ones are closed at once, "refused a link"; 0: takes all
  std::vector<Streams> channels = {TestStreams()};
  std::vector<Recording> recordings;
  // Multiples of real time; 0 sends as fast as the peer takes it.
  int liveSpeed = 1;
  int replaySpeed = 4;
  // What answers each request on a data channel; nothing does when empty.
  std::string dataAnswer;
  bool echoesData = false;  // the request itself is its answer
  // What a live stream goes on with at each key frame while the camera carries out a PTZ command:
  // a clip of the same form as its own. Empty: its own.
  std::function<ClipPointer(const ClipPointer& own, int command)> steered;
  // BubbleCamera: the version in the stream list, and a text to send in place of the whole list.
  std::string bubbleVersion = "1.1";
  std::string streamReply;
  // RelayCamera: what the relay answers to whoever comes, unless it accepts them, and the form of
  // live frames.
  std::string relayAnswer;
  bool liveAsMessages = true;
  std::string relayedId;  // the only one that the relay knows; empty: all
};

// What a camera does wrong on purpose.
struct Faults {
  bool silent = false;        // takes links and requests, and sends nothing
  bool silentLogin = false;   // leaves only log-ins unanswered
  bool noSignal = false;      // has no pictures and no sound to send
  bool refuseLogin = false;   // refuses the right password too
  int lengthError = 0;        // added to the length that the head of each frame announces
  bool lateRelay = false;     // RelayCamera: the relay answers only when this is over
  bool closesData = false;    // BubbleCamera: a data channel ends with its answer
  bool otherStreams = false;  // every channel's streams stand in the other order
  Pieces pieces;
};

// What a camera was asked, one text a request.
class RequestLog {
 public:
  void Add(std::string request);
  std::vector<std::string> All() const;
  // True once so many requests contain the text.
  bool WaitFor(std::string_view text, int count, base::milliseconds limit) const;

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable added_;
  // Guarded by mutex_:
  std::vector<std::string> requests_;
};

// What the sessions of one camera share. Only the log is used by other threads as well.
struct CameraState {
  const CameraOptions options;
  Faults faults;
  RequestLog requests;
  std::map<int, int> ptzCommands;  // by channel: those that are being carried out

  bool Accepts(std::string_view user, std::string_view password) const;
  Streams StreamsOf(int channel) const;  // none when there is no such channel
  // Null when the camera has no such stream.
  ClipPointer FindClip(int channel, int stream) const;
  ClipPlayer PlayLive(int channel, const ClipPointer& clip) const;
  // Those of these types that lie at least partly between the times.
  std::vector<Recording> FindRecordings(const std::vector<int>& channels, uint32_t types,
                                        int64_t start, int64_t end) const;
  // Makes a player for what the first of the channels has; none when there is no such channel.
  void PlayRecordings(std::optional<ClipPlayer>& player, const std::vector<int>& channels,
                      uint32_t types, int64_t start, int64_t end) const;
};

class SimulatedCamera {
 public:
  uint16_t port() const { return server_.port(); }
  const CameraOptions& options() const { return state_.options; }

  std::vector<std::string> Requests() const { return state_.requests.All(); }
  // Waits until so many requests contain the text; false when that takes longer than the limit.
  bool WaitForRequest(std::string_view text, int count = 1,
                      base::milliseconds limit = std::chrono::seconds(20)) const {
    return state_.requests.WaitFor(text, count, limit);
  }
  size_t CountLinks() { return server_.CountLinks(); }
  // Waits until exactly so many peers are connected.
  bool WaitForLinks(size_t count, base::milliseconds limit = std::chrono::seconds(20)) {
    return server_.WaitForLinks(count, limit);
  }

  void SetFaults(const Faults& faults);
  // Cuts every link at once; the camera can be reached again.
  void DropLinks() { server_.DropLinks(); }
  // Sends a frame of any type and content to every peer that watches live.
  void SendLiveFrame(int type, std::string_view data);
  // Sends the bytes as they are on every link.
  void SendBytes(std::string_view bytes);

 protected:
  using MakeSession = std::function<std::unique_ptr<Session>(CameraState&, Link&)>;
  SimulatedCamera(CameraOptions options, MakeSession makeSession);

 private:
  CameraState state_;
  TcpServer server_;
};

// Its requests read "login user=U", "count channels", "open channel=C stream=S", "close ...",
// "ptz channel=C command=N start=0|1 speed=P", "replay channels=A,B... type=T start=S end=E",
// "pause replay", "continue replay", "stop replay", "heartbeat", "data ..." and, for HTTP, the
// request itself.
class BubbleCamera : public SimulatedCamera {
 public:
  explicit BubbleCamera(CameraOptions options = {});
};

// Its requests are the XML texts that it got, and those of BubbleCamera for what came over a
// virtual connection.
class SoupCamera : public SimulatedCamera {
 public:
  explicit SoupCamera(CameraOptions options = {});
};

// A camera behind a WebSocket relay, which offers it under every id. Its requests are those of
// SoupCamera, the HTTP requests to the relay, and "ping". Recordings need no virtual connection.
class RelayCamera : public SimulatedCamera {
 public:
  explicit RelayCamera(CameraOptions options = {});
};

// A control message of SoupCamera as it stands on the wire, for SendBytes.
std::string SoupMessage(std::string_view xml, std::string_view payload = {});

}  // namespace test_devices
