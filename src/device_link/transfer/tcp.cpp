#include "device_link/transfer/tcp.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/log.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr seconds kConnectLimit{3};
constexpr seconds kSendLimit{3};
constexpr std::string_view kMagic = "LTCP";
constexpr size_t kHeadSize = 8;
constexpr size_t kLongestMessage = 0x100000;

bool ReadAll(int fd, std::span<uint8_t> room) {
  while (!room.empty()) {
    const ssize_t count = recv(fd, room.data(), room.size(), MSG_WAITALL);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    room = room.subspan(count);
  }
  return true;
}

}  // namespace

int TransferTcp::Connect(const std::string& ip, uint16_t port, const std::string&) {
  const auto address = base::ResolveIpv4(ip, port);
  base::Socket socket;
  if (address) socket = base::ConnectTcp(*address, kConnectLimit, &closing_);
  if (!socket) return -1;
  const std::lock_guard lock(linkMutex_);
  if (closing_ || thread_.joinable()) return -1;
  socket_ = std::move(socket);
  flow_.ResetFlowData();
  connected_ = true;
  thread_ = std::thread(&TransferTcp::RecvThread, this);
  return 0;
}

int TransferTcp::SendData(std::span<const uint8_t> message) {
  if (!connected_) return -1;
  std::string bytes(kMagic);
  base::AppendBig32(bytes, message.size());
  bytes.append(message.begin(), message.end());
  flow_.AddSent(message.size());

  const std::lock_guard lock(sendMutex_);
  if (base::SendAll(socket_.fd(), bytes.data(), bytes.size(), kSendLimit)) return 0;
  socket_.Shutdown();  // the device may have got a part
  return -1;
}

void TransferTcp::Close() {
  {
    const std::lock_guard lock(linkMutex_);
    closing_ = true;
    socket_.Shutdown();
  }
  if (thread_.joinable()) thread_.join();
}

void TransferTcp::RecvThread() {
  base::NameThread("soup");
  const char* end = ReadMessages();
  base::deviceLog(base::kLogDetail, "CTcpTransferRecvThread: exit! %s", end);
  socket_.Shutdown();
  connected_ = false;
  if (!closing_) sink_.OnDisconnect();
}

// Until the connection ends; answers why it did.
const char* TransferTcp::ReadMessages() {
  std::vector<uint8_t> buffer(kHeadSize);
  for (;;) {
    if (!ReadAll(socket_.fd(), std::span(buffer).first(kHeadSize))) return "connection ended";
    if (!std::equal(kMagic.begin(), kMagic.end(), buffer.begin())) return "not a message";
    const size_t length = base::ReadBig32(&buffer[kMagic.size()]);
    if (length > kLongestMessage) return "message too long";
    if (buffer.size() < length) buffer.resize(length);
    const auto message = std::span(buffer).first(length);
    if (!ReadAll(socket_.fd(), message)) return "connection ended";
    flow_.AddReceived(length);
    sink_.OnPack(message);
  }
}

}  // namespace device_link
