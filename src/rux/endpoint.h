// Streams to and from other endpoints over one UDP socket.
#pragma once

#include <condition_variable>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/udp.h"
#include "rux/stream.h"

namespace rux {

using StreamPtr = std::shared_ptr<Stream>;

// Hears what comes, on the endpoint's thread. It may send, but not close the endpoint.
class EndpointSink {
 public:
  // Another endpoint has connected to this one.
  virtual void OnAccept(const StreamPtr& /*stream*/) {}
  // The message is good during the call only.
  virtual void OnMessage(const StreamPtr& stream, std::span<const uint8_t> message) = 0;
  // A connected stream ended without this endpoint's doing.
  virtual void OnBroken(const StreamPtr& stream) = 0;

 protected:
  ~EndpointSink() = default;
};

struct EndpointOptions {
  Version version = Version::kOne;
  bool accepts = false;
  StreamLimits limits = {};
};

// Any thread may call, but only one at a time Close.
class Endpoint {
 public:
  // Goes on with a socket that may have been used for other datagrams.
  Endpoint(base::UdpSocket socket, const EndpointOptions& options, EndpointSink& sink);
  ~Endpoint() { Close(); }

  uint16_t port() const { return socket_.port(); }

  // Has a relay join this endpoint with another one that names the same channel there.
  void OpenChannel(const sockaddr_in& relay, const std::string& name);

  // Returns once the stream stands, or null. With a channel's name, to is the relay.
  StreamPtr Connect(const sockaddr_in& to, const std::string& channelName = {});

  // Queues a message, once there is room for data. On the endpoint's thread it doesn't wait.
  // False when the stream is over.
  bool Send(const StreamPtr& stream, std::span<const uint8_t> message, Channel channel = kData);

  // Ends all streams, and whatever waits. The sink hears nothing more.
  void Close();

 private:
  struct Registration {
    Link link;
    int left = 300;
  };
  struct Event {
    enum { kAccept, kMessage, kBroken } kind;
    StreamPtr stream;
    std::string message;
  };

  void Wake();
  void Run();
  void Wait(base::milliseconds limit);
  void Deliver(std::vector<Event>& events);

  // With mutex_ held:
  uint16_t NewId();
  void Receive(std::vector<Event>& events);
  StreamPtr FindStream(const Packet& packet, const sockaddr_in& from, Time now);
  bool RunStreams(std::vector<Event>& events);  // whether one is busy
  void Register();
  void NoteChange(const StreamPtr& stream, Stream::State before, std::vector<Event>& events);

  const EndpointOptions options_;
  EndpointSink& sink_;
  base::UdpSocket socket_;
  base::Socket wake_;  // an event descriptor

  std::mutex mutex_;
  std::condition_variable changed_;  // a stream's state or room
  // Guarded by mutex_:
  bool closing_ = false;
  std::map<uint16_t, StreamPtr> streams_;
  uint16_t lastId_;
  std::list<Registration> registrations_;
  Time lastRegistration_;

  std::thread thread_;
};

}  // namespace rux
