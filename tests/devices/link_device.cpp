/*
 * Simulates a device that speaks the link protocol over UDP and TCP on the same port number. One
 * thread polls the sockets; UdpClient and TcpClient turn the received bytes into whole messages,
 * and OnLinkMessage answers the control commands and passes the rest to the callbacks. Other
 * threads reach the clients by putting a task into tasks_ and writing to wake_, so the client
 * lists are used only by the device's thread. After each round that thread publishes the number of
 * open links for WaitForLinks.
 */
#include "test_devices/link_device.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <future>
#include <optional>
#include <system_error>
#include <utility>

#include "test_devices/wire.h"

namespace test_devices {
namespace {

using base::Clock;
using namespace std::chrono_literals;
using namespace std::string_literals;

// The host must be a valid IPv4 address, because the parsed result is used unchecked. With port 0
// the system picks a free port, which GetLocalPort then reads.
bool BindSocket(const base::Socket& socket, const char* host, uint16_t port) {
  const sockaddr_in address = *base::ParseIpv4(host, port);
  return bind(socket.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

uint16_t GetLocalPort(const base::Socket& socket) {
  sockaddr_in local{};
  socklen_t size = sizeof local;
  getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&local), &size);
  return ntohs(local.sin_port);
}

}  // namespace

// A packet of the link protocol:
//
//   0  magic AB BC CD DE
//   4  command
//   8  version
//  12  value
//  16  session
//  20  zero
//  24  code
//  28  length of the payload
//  32  payload
void LinkClient::SendPacket(uint32_t command, uint32_t value, std::string_view payload,
                            int32_t code) {
  SendPacketForSession(session, command, value, payload, code);
}

void LinkClient::SendPacketForSession(uint32_t packetSession, uint32_t command, uint32_t value,
                                      std::string_view payload, int32_t code) {
  // The version is 1 with its highest byte first, unlike the other numbers. The s suffix is needed
  // for literals with zero bytes, which would otherwise end at the first zero.
  SendMessage("\xAB\xBC\xCD\xDE"s + LittleEndian(command) + "\0\0\0\1"s + LittleEndian(value) +
              LittleEndian(packetSession) + "\0\0\0\0"s + LittleEndian(code) +
              LittleEndian(static_cast<uint32_t>(payload.size())) + std::string(payload));
}

// A client that is connected over UDP. Its datagrams contain one or more segments:
//
//   0  key of the connection
//   4  kind: 81 for data, 82 for an acknowledgement
//   5  number of fragments of the message that follow this one
//   6  size of the receive window, 2 bytes
//   8  time
//  12  number of the segment
//  16  next number that the sender expects
//  20  length of the data
//  24  data
class LinkDevice::UdpClient final : public LinkClient {
 public:
  UdpClient(LinkDevice& device, uint32_t key, const sockaddr_in& address)
      : device_(device), key_(key), address_(address) {}

  sockaddr_in address() const override { return address_; }

  void SendMessage(const std::string& message) override {
    constexpr size_t kMaxFragmentSize = 446;
    const std::lock_guard lock(mutex_);
    // The test for at == 0 gives an empty message one fragment too. A message of 1000 bytes
    // becomes fragments of 446, 446 and 108 bytes, which are followed by 2, 1 and 0 others. This
    // count is sent as one byte, so it can describe at most 256 fragments per message.
    for (size_t at = 0; at == 0 || at < message.size(); at += kMaxFragmentSize) {
      const std::string fragment = message.substr(at, kMaxFragmentSize);
      const size_t following = (message.size() - std::min(message.size(), at + kMaxFragmentSize) +
                                kMaxFragmentSize - 1) /
                               kMaxFragmentSize;
      // The empty resendTime makes the fragment due at once. It stays in fragments_ until the
      // client acknowledges it.
      fragments_[nextNumber_++] = {static_cast<char>(following) + fragment, {}};
    }
    SendDueFragments();
  }

  std::vector<std::string> Receive(std::string_view datagram) {
    const std::lock_guard lock(mutex_);
    std::string answer;
    // Handles segments as long as the head and all of its data are present. An incomplete rest is
    // ignored.
    while (datagram.size() >= 24 && datagram.size() - 24 >= ReadLittle32(datagram, 20)) {
      const size_t size = ReadLittle32(datagram, 20);
      const uint32_t number = ReadLittle32(datagram, 12);
      // The client already has every fragment below the number it expects next, so these need no
      // resending, even if their own acknowledgements were lost.
      fragments_.erase(fragments_.begin(), fragments_.lower_bound(ReadLittle32(datagram, 16)));
      // Acknowledges one fragment, which may have arrived ahead of an earlier one that is still
      // missing.
      if (datagram[4] == 82) fragments_.erase(number);
      if (datagram[4] == 81) {
        // Fragments that were already consumed are not stored again, but they are still
        // acknowledged below. Otherwise a client that missed the first acknowledgement would keep
        // sending them.
        if (number >= nextExpected_)
          receivedFragments_[number] =
              datagram.substr(5, 1).data()[0] + std::string(datagram.substr(24, size));
        // Returns the time from the client's segment unchanged. The acknowledgements for one
        // datagram are collected and sent together.
        answer += MakeSegment(82, 0, std::string(datagram.substr(8, 4)), number, {});
      }
      datagram.remove_prefix(24 + size);
    }
    if (!answer.empty()) device_.SendDatagram(answer, address_);

    std::vector<std::string> messages;
    // Consumes fragments strictly in order. If 5 is expected and 6 arrives, 6 waits in the map;
    // when 5 arrives, both are taken in one call.
    for (auto next = receivedFragments_.find(nextExpected_); next != receivedFragments_.end();
         next = receivedFragments_.find(nextExpected_)) {
      message_ += next->second.substr(1);
      // A count of 0 marks the last fragment. Until then, message_ keeps the beginning of the
      // message across calls.
      if (next->second[0] == 0) messages.push_back(std::exchange(message_, {}));
      receivedFragments_.erase(next);
      ++nextExpected_;
    }
    // Acknowledged fragments have made room, so fragments beyond the limit can go out now.
    SendDueFragments();
    return messages;
  }

  void RetransmitDueFragments() {
    const std::lock_guard lock(mutex_);
    SendDueFragments();
  }

 private:
  struct Fragment {
    std::string data;  // begins with a byte that counts the following fragments
    Clock::time_point resendTime;
  };

  std::string MakeSegment(char kind, char following, const std::string& time, uint32_t number,
                          const std::string& data) const {
    return LittleEndian(key_) + kind + following + "\0\x10"s + time + LittleEndian(number) +
           LittleEndian(nextExpected_) + LittleEndian(static_cast<uint32_t>(data.size())) + data;
  }

  // Sends new fragments and repeats unacknowledged ones after 40 ms. The caller must hold mutex_.
  void SendDueFragments() {
    constexpr size_t kMaxInFlight = 256;
    const auto now = Clock::now();
    size_t inFlight = 0;
    for (auto& [number, fragment] : fragments_) {
      // The map is sorted by number, so only the 256 oldest unacknowledged fragments may be sent.
      // Fragments that are waiting for their resend time count as well.
      if (++inFlight > kMaxInFlight) break;
      if (fragment.resendTime > now) continue;
      fragment.resendTime = now + 40ms;
      device_.SendDatagram(MakeSegment(81, fragment.data[0], LittleEndian(base::clock_ms()), number,
                                       fragment.data.substr(1)),
                           address_);
    }
  }

  LinkDevice& device_;
  const uint32_t key_;
  const sockaddr_in address_;

  std::mutex mutex_;
  // Guarded by mutex_:
  std::map<uint32_t, Fragment> fragments_;
  uint32_t nextNumber_ = 0;
  std::map<uint32_t, std::string> receivedFragments_;
  uint32_t nextExpected_ = 0;
  std::string message_;
};

// A client that is connected over TCP. After an HTTP upgrade, both sides send WebSocket frames. A
// frame contains 82 at offset 0 and its size at offset 1. Sizes above 125 are 7E and 2 bytes, or 7F
// and 8 bytes (big-endian). The first frame is the request to open the link. After that, each
// message consists of two frames: CE FA EF FE with the length of the message, and the message
// itself.
class LinkDevice::TcpClient final : public LinkClient {
 public:
  TcpClient(const LinkDevice& device, base::Socket socket)
      : settings_(device.settings_), socket_(std::move(socket)) {}

  int fd() const { return socket_.fd(); }

  sockaddr_in address() const override {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getpeername(fd(), reinterpret_cast<sockaddr*>(&address), &size);
    return address;
  }
  void SendMessage(const std::string& message) override {
    // One lock covers both frames, so that a message from another thread can't get between the
    // announced length and its message.
    const std::lock_guard lock(mutex_);
    SendFrame("\xCE\xFA\xEF\xFE"s + LittleEndian(static_cast<uint32_t>(message.size())));
    SendFrame(message);
  }

  // Returns the messages that have arrived, or nullopt if the connection has ended.
  std::optional<std::vector<std::string>> Read() {
    char buffer[64 * 1024];
    const ssize_t size = recv(fd(), buffer, sizeof buffer, MSG_DONTWAIT);
    // Errors are treated like the end of the connection. RunThread calls this only after poll has
    // reported something for the socket.
    if (size <= 0) return std::nullopt;
    received_.append(buffer, size);
    if (!isUpgraded_) {
      const size_t end = received_.find("\r\n\r\n");
      // The request is still incomplete. An empty list keeps the connection, whereas nullopt would
      // end it.
      if (end == received_.npos) return std::vector<std::string>{};
      if (!received_.starts_with("GET /index.html HTTP/1.1\r\n") ||
          received_.find("\r\nclientid: ") == received_.npos) {
        return std::nullopt;
      }
      const std::string answer =
          "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
          "Sec-WebSocket-Accept: x\r\n\r\n";
      base::SendAll(fd(), answer.data(), answer.size(), 5s);
      // Bytes after the request may already belong to the first frame, so they are kept.
      received_.erase(0, end + 4);
      isUpgraded_ = true;
    }
    std::vector<std::string> messages;
    // One read can contain several frames or only a part of one. The first frame must be the open
    // request; then length and message alternate, and announcedSize_ tells which of the two comes
    // next. A frame that doesn't fit ends the connection.
    while (const std::optional<std::string> frame = TakeNextFrame()) {
      if (!isConnected_) {
        if (frame->size() != 20 || !frame->starts_with(settings_.linkOpenText)) return std::nullopt;
        const std::lock_guard lock(mutex_);
        SendFrame(settings_.linkOpenedText);
        isConnected_ = true;
      } else if (!announcedSize_) {
        if (frame->size() != 8 || !frame->starts_with("\xCE\xFA\xEF\xFE")) return std::nullopt;
        announcedSize_ = ReadLittle32(*frame, 4);
      } else {
        if (frame->size() != *announcedSize_) return std::nullopt;
        announcedSize_.reset();
        messages.push_back(*frame);
      }
    }
    return messages;
  }

 private:
  // The caller must hold mutex_, so that the bytes of two frames don't mix.
  void SendFrame(const std::string& payload) {
    const size_t size = payload.size();
    std::string frame = "\x82";
    if (size <= 125) {
      frame += static_cast<char>(size);
    } else if (size <= 0xFFFF) {
      // Keeps the lower two of the four bytes: a size of 1000 is 00 00 03 E8 and is sent as 7E 03
      // E8.
      frame += '\x7E' + BigEndian32(static_cast<uint32_t>(size)).substr(2);
    } else {
      frame += '\x7F' + BigEndian32(0) + BigEndian32(static_cast<uint32_t>(size));
    }
    frame += payload;
    // If only a part of the frame was sent, the connection can't be used any more.
    if (!base::SendAll(fd(), frame.data(), frame.size(), 20s)) shutdown(fd(), SHUT_RDWR);
  }

  // Leaves received_ unchanged until the whole frame has arrived, so a later call can start again
  // at its first byte.
  std::optional<std::string> TakeNextFrame() {
    if (received_.size() < 2) return std::nullopt;
    const int sizeCode = received_[1];
    const size_t headSize = sizeCode == 126 ? 4 : sizeCode == 127 ? 10 : 2;
    if (received_.size() < headSize) return std::nullopt;
    uint64_t size = headSize == 2 ? sizeCode : 0;
    // Builds the size from its highest byte down: 03 E8 gives 3 * 256 + 232 = 1000. The cast
    // prevents bytes from 80 up from becoming negative. With a short head the loop doesn't run.
    for (size_t i = 2; i < headSize; ++i) size = size << 8 | static_cast<uint8_t>(received_[i]);
    if (received_.size() - headSize < size) return std::nullopt;
    std::string payload = received_.substr(headSize, size);
    received_.erase(0, headSize + size);
    return payload;
  }

  const base::Settings& settings_;
  const base::Socket socket_;
  std::mutex mutex_;  // locked while a frame is sent
  std::string received_;
  bool isUpgraded_ = false;
  bool isConnected_ = false;
  std::optional<size_t> announcedSize_;
};

LinkDevice::LinkDevice(OnMessage onMessage, OnCommand onCommand, Filter filter, const char* host,
                       uint16_t port)
    : onMessage_(std::move(onMessage)),
      onCommand_(std::move(onCommand)),
      filter_(std::move(filter)),
      wake_(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
  // Another program may already use the TCP port with the same number as the new UDP port.
  for (int attempt = 0; port_ == 0 && attempt < 100; ++attempt) {
    // Each attempt needs new sockets, because a socket that is already bound can't be bound to
    // another port.
    udp_ = base::Socket(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    listener_ = base::Socket(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(listener_.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    // If port is 0, the system chooses the UDP port and the TCP listener must get the same number.
    // port_ stays 0 until both have succeeded.
    if (BindSocket(udp_, host, port) && BindSocket(listener_, host, GetLocalPort(udp_)))
      port_ = GetLocalPort(udp_);
  }
  if (port_ == 0 || listen(listener_.fd(), SOMAXCONN) != 0) {
    throw std::system_error(errno, std::generic_category(), "no port for the device");
  }
  thread_ = std::thread([this] { RunThread(); });
}

LinkDevice::~LinkDevice() {
  {
    const std::lock_guard lock(mutex_);
    // The device's thread sets stop_ itself, after the tasks that were queued earlier, so nobody
    // who waits in ForEachLink for one of them is left waiting.
    tasks_.push_back([this] { stop_ = true; });
  }
  eventfd_write(wake_.fd(), 1);
  thread_.join();
}

bool LinkDevice::WaitForLinks(size_t count, base::milliseconds timeout) {
  std::unique_lock lock(mutex_);
  // Waits for exactly this number of links, so it can also wait for links to close. Returns false
  // after the timeout.
  return linksChanged_.wait_for(lock, timeout, [&] { return openLinks_ == count; });
}

// Runs the task on the device's thread for each open link and returns when all are done, which is
// why the lambda may capture local variables by reference. Calling it from the device's thread
// would block forever, since that thread would wait for itself.
void LinkDevice::ForEachLink(const std::function<void(LinkClient&)>& task) {
  std::promise<void> done;
  {
    const std::lock_guard lock(mutex_);
    tasks_.push_back([&] {
      for (auto& [key, client] : udpClients_) {
        if (client->isOpen) task(*client);
      }
      for (auto& client : tcpClients_) {
        if (client->isOpen) task(*client);
      }
      done.set_value();
    });
  }
  eventfd_write(wake_.fd(), 1);
  done.get_future().wait();
}

// Only queues the work and doesn't wait for it. UDP clients are told to close and stay in the map,
// while TCP clients are removed.
void LinkDevice::DropConnections() {
  const std::lock_guard lock(mutex_);
  tasks_.push_back([this] {
    for (auto& [key, client] : udpClients_) client->SendMessage(settings_.linkCloseText);
    tcpClients_.clear();
  });
  eventfd_write(wake_.fd(), 1);
}

void LinkDevice::RunThread() {
  while (!stop_) {
    std::vector<pollfd> entries{
        {wake_.fd(), POLLIN, 0}, {udp_.fd(), POLLIN, 0}, {listener_.fd(), POLLIN, 0}};
    for (const auto& client : tcpClients_) entries.push_back({client->fd(), POLLIN, 0});
    // The timeout of 20 ms gives UDP fragments a chance to be resent in time. Without UDP clients,
    // only a socket or wake_ can end the wait.
    poll(entries.data(), entries.size(), udpClients_.empty() ? -1 : 20);

    // Going backwards keeps the remaining indexes valid when a client is erased. New clients are
    // accepted only after this loop, so entries[3 + i] still belongs to tcpClients_[i].
    for (size_t i = tcpClients_.size(); i-- > 0;) {
      if (entries[3 + i].revents == 0) continue;
      const auto messages = tcpClients_[i]->Read();
      for (const std::string& message : messages.value_or(std::vector<std::string>{})) {
        OnLinkMessage(*tcpClients_[i], message);
      }
      if (!messages) tcpClients_.erase(tcpClients_.begin() + i);
    }
    if (entries[1].revents != 0) ReadDatagrams();
    if (entries[2].revents != 0) AcceptTcpClient();
    for (auto& [key, client] : udpClients_) client->RetransmitDueFragments();

    eventfd_t ignored;
    // Must happen before the tasks are taken. A task that is added after the swap then makes wake_
    // readable again; in the opposite order its signal could be cleared and the task left waiting.
    eventfd_read(wake_.fd(), &ignored);
    std::vector<std::function<void()>> tasks;
    {
      const std::lock_guard lock(mutex_);
      // The tasks run without the lock, so other threads can add more in the meantime.
      tasks.swap(tasks_);
    }
    for (const auto& task : tasks) task();

    const auto isOpen = [](const auto& client) { return client->isOpen; };
    // Counted after messages and tasks, since both can open, close or remove links.
    const size_t openLinks =
        std::ranges::count_if(tcpClients_, isOpen) +
        std::ranges::count_if(
            udpClients_, isOpen, [](auto& entry) -> auto& { return entry.second; });
    const std::lock_guard lock(mutex_);
    openLinks_ = openLinks;
    linksChanged_.notify_all();
  }
}

void LinkDevice::AcceptTcpClient() {
  const int socket = accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC);
  if (socket >= 0) tcpClients_.push_back(std::make_shared<TcpClient>(*this, base::Socket(socket)));
}

void LinkDevice::ReadDatagrams() {
  char buffer[2048];
  sockaddr_in from{};
  socklen_t size = sizeof from;
  // The socket doesn't block, so this reads until recvfrom fails because no datagram is left.
  for (;;) {
    const ssize_t length =
        recvfrom(udp_.fd(), buffer, sizeof buffer, 0, reinterpret_cast<sockaddr*>(&from), &size);
    if (length < 0) return;
    const std::string_view datagram(buffer, length);
    // 24 bytes is the size of a segment's head, which the reads below rely on.
    if (length < 24 || ShouldLoseDatagram()) continue;
    if (length == 36 && datagram.starts_with("\xFF\xFF\xFF\xFF\x0B"s)) {
      // This is a punch message. The answer confirms that it has arrived.
      if (ReadLittle32(datagram, 32) == punchNumber_) {
        // Repeats the datagram with bytes 24 to 27 set to zero.
        SendDatagram(std::string(datagram.substr(0, 24)) + LittleEndian(0) +
                         std::string(datagram.substr(28)),
                     from);
      }
      continue;
    }
    const uint32_t key = ReadLittle32(datagram, 0);
    const std::string& openText = settings_.linkOpenText;
    // The request is one segment: a head of 24 bytes and a message of 20, whose first 16 bytes
    // must equal the configured text.
    const bool opens = length == 44 && datagram.substr(24, 16) == openText;
    auto& client = udpClients_[key];
    // A client that sends this request again has given up its earlier connection.
    if (opens) client = std::make_shared<UdpClient>(*this, key, from);
    if (!client) {
      // The lookup above has added an empty entry for this unknown key. It must go, because other
      // loops use every client in the map without checking it.
      udpClients_.erase(key);
      continue;
    }
    for (const std::string& message : client->Receive(datagram)) {
      // The open request also arrives here as a normal message, since Receive has to count and
      // acknowledge its fragment. It is answered before the packet checks, which it would not
      // pass.
      if (message.size() == 20 && message.starts_with(openText)) {
        client->SendMessage(settings_.linkOpenedText);
      } else {
        OnLinkMessage(*client, message);
      }
    }
  }
}

void LinkDevice::OnLinkMessage(LinkClient& client, std::string_view message) {
  // The filter sees each message first, even a malformed one, and returns true to keep it from
  // being handled here.
  if (filter_ && filter_(client, message)) return;
  const bool isWellFormed =
      message.size() >= 32 && message.size() <= 10'240 && message.starts_with("\xAB\xBC\xCD\xDE") &&
      message.substr(8, 4) == "\0\0\0\1"s && ReadLittle32(message, 28) == message.size() - 32;
  // Answers with the command that closes a link. The session number is still the one from the last
  // valid packet.
  if (!isWellFormed) return client.SendPacket(22, 0, {});
  const uint32_t command = ReadLittle32(message, 4);
  const uint32_t value = ReadLittle32(message, 12);
  const std::string_view payload = message.substr(32);
  // Answers below carry the session number of the packet that was just received.
  client.session = ReadLittle32(message, 16);
  switch (command) {
    case 17:  // ping
      // A ping with value 7 is answered with 8, both in the head and at the start of the payload.
      return client.SendPacket(18, value + 1, LittleEndian(value + 1) + std::string(64, '\0'));
    case 20:  // open a link
      // The payload holds the session number again and then the link type. If the numbers differ,
      // the request gets no answer.
      if (payload.size() != 8 || ReadLittle32(payload, 0) != client.session) return;
      if (ignoresOpenRequests_) return;
      client.linkType = ReadLittle32(payload, 4);
      client.isOpen = true;
      return client.SendPacket(21, value, LittleEndian(client.session) + "\0\0\0\0"s);
    case 22:  // close a link
      client.isOpen = false;
      return;
    case 19:  // data
    case 43:  // data with priority
      // Data that arrives before the link is open or after it was closed is dropped.
      if (client.isOpen && onMessage_) onMessage_(client, payload);
      return;
  }
  // Reached only by commands that have no case above, because each case returns.
  if (onCommand_) onCommand_(client, command, payload);
}

void LinkDevice::SendDatagram(const std::string& datagram, const sockaddr_in& to) {
  // A lost fragment is sent again by SendDueFragments, so simulated loss delays a message but
  // doesn't remove it.
  if (ShouldLoseDatagram()) return;
  sendto(udp_.fd(), datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&to),
         sizeof to);
}

bool LinkDevice::ShouldLoseDatagram() {
  // The copy makes the check for 0 and the division use the same value. Both directions share the
  // counter: with an interval of 3, the 3rd, 6th and 9th datagrams are lost, whether sent or
  // received.
  const int interval = lossInterval_;
  return interval > 0 && ++datagramCount_ % interval == 0;
}

}  // namespace test_devices
