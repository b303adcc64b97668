// A TCP connection to a device that uses the bubble protocol. First the client requests the
// device's list of streams in text form. Then both sides exchange packets.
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

// All functions are thread-safe, but only one thread at a time may call ConnectToServer. The
// callbacks run on the session thread and must not call CloseAll.
class CNetClient {
 public:
  using OnPacket = std::function<void(const Packet& packet)>;
  // Reports the end of a connection. No other callback follows. "lost" is false if the connection
  // has ended because CloseAll was called.
  using OnConnectionEnd = std::function<void(bool lost)>;

  CNetClient(OnPacket onPacket, OnConnectionEnd onConnectionEnd)
      : onPacket_(std::move(onPacket)), onConnectionEnd_(std::move(onConnectionEnd)) {}
  ~CNetClient() { CloseAll(); }

  // Connects, and waits for the device's list of streams. Devices that don't send a list are
  // supported, too. Returns false if the device can't be reached. The caller may then try again.
  bool ConnectToServer(const sockaddr_in& address);
  bool connected() const { return connected_; }
  const sockaddr_in& address() const { return address_; }
  // Closes the connection permanently, or cancels an attempt to connect.
  void CloseAll();

  // Returns false if the connection has ended or if the device has stopped accepting data.
  bool Send(std::string_view packet);
  bool OpenStreamEx(int channel, int stream, bool open);

  _tagStreamDes GetStreamDes();
  // Returns the video codec of the stream that was opened last.
  media::Codec codec() const { return codec_; }

 private:
  StreamReply ReqStream(base::TcpLink& link, int channel, int stream);
  void UpdateStreamList(int channel, int stream);
  void SocketThread(const std::string& initialData);
  DisconnectReason ReadPackets(PacketReader& reader);

  const OnPacket onPacket_;
  const OnConnectionEnd onConnectionEnd_;
  sockaddr_in address_{};
  std::atomic<bool> connected_ = false;
  std::atomic<bool> hasOpenStream_ = false;  // if false, the device isn't expected to send data
  std::atomic<media::Codec> codec_ = media::Codec::kH264;

  std::mutex openMutex_;  // locked while a stream is opened or closed
  // False if the device hasn't answered on the second connection, probeLink_. Guarded by
  // openMutex_.
  bool answersProbes_ = true;

  std::mutex streamsMutex_;
  // Guarded by streamsMutex_:
  StreamReply streams_;

  // A second connection, which is used to request stream lists. Used only while openMutex_ is
  // locked.
  base::TcpLink probeLink_;
  // The main connection. This must be the last member, because its thread uses the other members.
  base::TcpLink sessionLink_;
};

}  // namespace device_link::bubble
