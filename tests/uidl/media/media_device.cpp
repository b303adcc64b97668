#include "media_device.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::chrono::seconds kTimeout{60};
constexpr std::chrono::milliseconds kResendInterval{5};

uint32_t Read32(const Bytes& from, size_t offset) {
  return from[offset] | from[offset + 1] << 8 | from[offset + 2] << 16 |
         uint32_t{from[offset + 3]} << 24;
}

void Write32(Bytes& to, size_t offset, uint32_t value) {
  for (int i = 0; i < 4; ++i) to[offset + i] = value >> (8 * i);
}

std::string ReadText(const Bytes& from, size_t offset, size_t size) {
  const char* text = reinterpret_cast<const char*>(&from[offset]);
  return {text, strnlen(text, size)};
}

}  // namespace

class MediaDevice::ClientSession : public uidl::Session {
 public:
  explicit ClientSession(MediaDevice& device) : device_(device) {}
  ~ClientSession() override {
    const std::lock_guard lock(device_.mutex_);
    device_.status_ = uidl::kInvalidSession;
    device_.onEnd_ = nullptr;
    ++device_.closedSessions_;
    device_.changed_.notify_all();
  }

  uidl::SessionStatus status() const override {
    const std::lock_guard lock(device_.mutex_);
    return device_.status_;
  }
  const char* routeName() const override { return "LAN"; }
  bool HasOldDevice() const override { return device_.setup_.old; }
  uint32_t peerVersion() const override { return 0x03010521; }
  void SetEndCallback(std::function<void(uidl::SessionStatus)> onEnd) override {
    const std::lock_guard lock(device_.mutex_);
    device_.onEnd_ = std::move(onEnd);
  }
  int TurnOnChannel(uint8_t channel, uidl::ChannelSink& sink) override {
    const std::lock_guard lock(device_.sinksMutex_);
    device_.sinks_[channel] = &sink;
    return 0;
  }
  void TurnOffChannel(uint8_t channel) override {
    const std::lock_guard lock(device_.sinksMutex_);
    device_.sinks_.erase(channel);
  }
  int Write(uint8_t channel, std::span<const uint8_t> message) override {
    const std::lock_guard lock(device_.mutex_);
    if (device_.status_ != uidl::kConnected) return device_.status_;
    for (auto& datagram :
         device_.fromClient_.Transfer({channel, {message.begin(), message.end()}})) {
      device_.arrived_.push_back(std::move(datagram));
    }
    device_.changed_.notify_all();
    return static_cast<int>(message.size());
  }

 private:
  MediaDevice& device_;
};

MediaDevice::MediaDevice(DeviceSetup setup)
    : setup_(std::move(setup)), thread_(&MediaDevice::Run, this) {}

MediaDevice::~MediaDevice() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  changed_.notify_all();
  thread_.join();
}

std::shared_ptr<uidl::Session> MediaDevice::Connect() {
  const std::lock_guard lock(mutex_);
  status_ = uidl::kConnected;
  fromClient_.DropDelayed();
  toClient_.DropDelayed();
  arrived_.clear();
  toSend_.clear();
  lastSent_.clear();
  lastReceived_.clear();
  loggedIn_.clear();
  return std::make_shared<ClientSession>(*this);
}

void MediaDevice::End(uidl::SessionStatus status) {
  std::function<void(uidl::SessionStatus)> onEnd;
  {
    const std::lock_guard lock(mutex_);
    status_ = status;
    onEnd.swap(onEnd_);
  }
  if (onEnd) onEnd(status);
  const std::lock_guard lock(sinksMutex_);
  for (const auto& [channel, sink] : std::map(sinks_)) {
    if (sinks_.contains(channel)) sink->OnSessionEnd(status);
  }
}

void MediaDevice::Send(IOCtrl message) {
  const std::lock_guard lock(mutex_);
  QueueMessage(std::move(message));
}

void MediaDevice::QueueMessage(IOCtrl message) {
  Bytes bytes(28);
  bytes[1] = 112;
  bytes[2] = 8;
  Write32(bytes, 4, ++lastSent_[message.channel]);
  Write32(bytes, 16, message.data.size() + 4);
  Write32(bytes, 20, 0x12345678);  // the device's clock, which the client must return
  Write32(bytes, 24, message.type);
  bytes.insert(bytes.end(), message.data.begin(), message.data.end());
  toSend_.push_back({message.channel, std::move(bytes)});
  changed_.notify_all();
}

void MediaDevice::SendRaw(uint8_t channel, Bytes datagram) {
  const std::lock_guard lock(sinksMutex_);
  sinks_.at(channel)->OnMessage(datagram);
}

std::vector<MediaDevice::IOCtrl> MediaDevice::Received() const {
  const std::lock_guard lock(mutex_);
  return received_;
}

size_t MediaDevice::CountLoggedInChannels() const {
  const std::lock_guard lock(mutex_);
  return loggedIn_.size();
}

bool MediaDevice::WaitForAllSent() {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, kTimeout, [this] { return toSend_.empty(); });
}

bool MediaDevice::WaitForClosedSessions(int sessions) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, kTimeout, [&] { return closedSessions_ >= sessions; });
}

void MediaDevice::Run() {
  std::unique_lock lock(mutex_);
  while (!stop_) {
    if (arrived_.empty()) {
      const Datagram unacknowledged = toSend_.empty() ? Datagram{} : toSend_.front();
      lock.unlock();
      if (!unacknowledged.bytes.empty()) SendToClient(unacknowledged);
      lock.lock();
      changed_.wait_for(lock, kResendInterval, [this] { return stop_ || !arrived_.empty(); });
      continue;
    }
    const Datagram datagram = std::move(arrived_.front());
    arrived_.pop_front();
    lock.unlock();
    Handle(datagram);
    lock.lock();
  }
}

void MediaDevice::Handle(const Datagram& datagram) {
  const Bytes& bytes = datagram.bytes;
  if (bytes.size() < 24 || bytes[0] != 0 || bytes[2] != 8) return;
  if (bytes[1] == 0) HandleLogin(datagram);
  if (bytes[1] == 112) HandleIOCtrl(datagram);
  if (bytes[1] == 113) {
    const std::lock_guard lock(mutex_);
    if (toSend_.empty() || toSend_.front().channel != datagram.channel) return;
    // The client must return the header with another type and a length of 0.
    Bytes expected(toSend_.front().bytes.begin(), toSend_.front().bytes.begin() + 24);
    expected[1] = 113;
    expected[16] = expected[17] = 0;
    if (bytes == expected) toSend_.pop_front();
    changed_.notify_all();
  }
}

void MediaDevice::HandleLogin(const Datagram& request) {
  const Bytes& bytes = request.bytes;
  if (setup_.silent) return;
  const size_t fieldSize = setup_.old ? 16 : 257;
  const size_t messageTypesOffset = setup_.old ? 60 : 542;
  uint8_t result = setup_.refusal;
  const bool isWellFormed = bytes.size() == messageTypesOffset + 20 &&
                            Read32(bytes, 16) == messageTypesOffset + 20 - 24 &&
                            Read32(bytes, 20) != 0 && bytes[24 + 2 * fieldSize] == 1 &&
                            Read32(bytes, messageTypesOffset) == 4 &&
                            Read32(bytes, messageTypesOffset + 4) == 0x001F07FB &&
                            Read32(bytes, messageTypesOffset + 16) == 0x00030000;
  if (isWellFormed && ReadText(bytes, 24, fieldSize) == setup_.account &&
      ReadText(bytes, 24 + fieldSize, fieldSize) == setup_.password &&
      request.channel != setup_.lockedChannel) {
    result = 0;
    const std::lock_guard lock(mutex_);
    loggedIn_[request.channel] = true;
  }
  Bytes answer(setup_.old ? 36 : 56);
  answer[1] = setup_.old ? 1 : 20;
  answer[2] = 8;
  answer[16] = answer.size() - 24;
  answer[24] = result;
  answer[32] = 1;
  SendToClient({request.channel, answer});
}

void MediaDevice::HandleIOCtrl(const Datagram& request) {
  const Bytes& bytes = request.bytes;
  if (bytes.size() < 28 || Read32(bytes, 16) != bytes.size() - 24) return;
  {
    const std::lock_guard lock(mutex_);
    uint32_t& lastNumber = lastReceived_[request.channel];
    if (Read32(bytes, 4) == lastNumber + 1) {
      ++lastNumber;
      received_.push_back({request.channel, Read32(bytes, 24), {bytes.begin() + 28, bytes.end()}});
      if (Read32(bytes, 24) == 0x0328) {
        Bytes count(40);
        Write32(count, 0, setup_.channels);
        QueueMessage({request.channel, 0x0777, {1}});  // a message that isn't an answer
        QueueMessage({request.channel, 0x0329, count});
      }
    }
  }
  Bytes answer(bytes.begin(), bytes.begin() + 24);
  answer[1] = 113;
  answer[16] = answer[17] = 0;
  SendToClient({request.channel, answer});
}

std::vector<MediaDevice::Datagram> MediaDevice::Link::Transfer(Datagram datagram) {
  const auto randomNumber = random_() % 6;
  if (poor_ && randomNumber < 2) return {};
  if (poor_ && randomNumber == 2) {
    delayed_.push_back(std::move(datagram));
    return {};
  }
  std::vector<Datagram> arriving = std::exchange(delayed_, {});
  arriving.insert(arriving.begin(), std::move(datagram));
  return arriving;
}

void MediaDevice::SendToClient(Datagram datagram) {
  std::vector<Datagram> arriving;
  {
    const std::lock_guard lock(mutex_);
    arriving = toClient_.Transfer(std::move(datagram));
  }
  const std::lock_guard lock(sinksMutex_);
  for (const Datagram& message : arriving) {
    const auto sink = sinks_.find(message.channel);
    if (sink != sinks_.end()) sink->second->OnMessage(message.bytes);
  }
}
