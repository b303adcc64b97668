// A connection to a device's bubble port: the opening exchange of text, then packets both ways.
#pragma once

#include <netinet/in.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "base/tcp_link.h"
#include "device_link/bubble/bubble_packet.h"
#include "device_link/bubble/stream_list.h"
#include "media/codec.h"

namespace device_link::bubble {

// Any thread may call, but only one at a time ConnectToServer, and none CloseAll from inside a
// callback. The callbacks come on the session thread, which lives as long as the connection.
class CNetClient {
 public:
  using OnPacket = std::function<void(const Packet&)>;
  // The last callback. "lost": CloseAll didn't cause it.
  using OnEnd = std::function<void(bool lost)>;

  CNetClient(OnPacket onPacket, OnEnd onEnd)
      : onPacket_(std::move(onPacket)), onEnd_(std::move(onEnd)) {}
  ~CNetClient() { CloseAll(); }

  // Returns once the device has answered with its streams, or was found to speak without them.
  // False when it can't be reached; then it may be tried again.
  bool ConnectToServer(const sockaddr_in& address);
  bool connected() const { return connected_; }
  const sockaddr_in& address() const { return address_; }
  // Ends the connection, or the attempt at one, for good.
  void CloseAll();

  // False when the connection is gone or the device takes nothing any more.
  bool Send(std::string_view packet);
  bool OpenStreamEx(int channel, int stream, bool open);

  _tagStreamDes GetStreamDes();
  // Of the stream that was opened last.
  media::Codec codec() const { return codec_; }

 private:
  StreamReply ReqStream(base::TcpLink& link, int channel, int stream);
  void ReadStream(int channel, int stream);
  void SocketThread(const std::string& received);
  std::string ReadPackets(PacketReader& reader);

  const OnPacket onPacket_;
  const OnEnd onEnd_;
  sockaddr_in address_{};
  std::atomic<bool> connected_ = false;
  std::atomic<bool> isLive_ = false;  // a stream is open
  std::atomic<media::Codec> codec_ = media::Codec::kH264;

  std::mutex openMutex_;  // one stream at a time
  // Guarded by openMutex_; false: the device serves one connection at a time.
  bool probesAnswered_ = true;

  std::mutex streamsMutex_;
  // Guarded by streamsMutex_:
  StreamReply streams_;

  base::TcpLink probe_;    // asks for one stream at a time, with openMutex_ held
  base::TcpLink session_;  // the last member: its thread uses the others
};

}  // namespace device_link::bubble
