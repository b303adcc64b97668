#include "media_device.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::chrono::seconds kPatience{60};
constexpr std::chrono::milliseconds kResendTime{5};

uint32_t Get32(const Bytes& from, size_t at) {
  return from[at] | from[at + 1] << 8 | from[at + 2] << 16 | uint32_t{from[at + 3]} << 24;
}

void Put32(Bytes& to, size_t at, uint32_t value) {
  for (int i = 0; i < 4; ++i) to[at + i] = value >> (8 * i);
}

std::string TextAt(const Bytes& from, size_t at, size_t size) {
  const char* text = reinterpret_cast<const char*>(&from[at]);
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
    ++device_.left_;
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
    for (auto& datagram : device_.fromClient_.Pass({channel, {message.begin(), message.end()}})) {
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
    ending_ = true;
  }
  changed_.notify_all();
  thread_.join();
}

std::shared_ptr<uidl::Session> MediaDevice::Connect() {
  const std::lock_guard lock(mutex_);
  status_ = uidl::kConnected;
  fromClient_.Forget();
  toClient_.Forget();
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
  Queue(std::move(message));
}

void MediaDevice::Queue(IOCtrl message) {
  Bytes bytes(28);
  bytes[1] = 112;
  bytes[2] = 8;
  Put32(bytes, 4, ++lastSent_[message.channel]);
  Put32(bytes, 16, message.data.size() + 4);
  Put32(bytes, 20, 0x12345678);  // the device's clock, which the client must return
  Put32(bytes, 24, message.type);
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

size_t MediaDevice::Logins() const {
  const std::lock_guard lock(mutex_);
  return loggedIn_.size();
}

bool MediaDevice::WaitForAllSent() {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, kPatience, [this] { return toSend_.empty(); });
}

bool MediaDevice::WaitForLeft(int sessions) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, kPatience, [&] { return left_ >= sessions; });
}

void MediaDevice::Run() {
  std::unique_lock lock(mutex_);
  while (!ending_) {
    if (arrived_.empty()) {
      const Datagram again = toSend_.empty() ? Datagram{} : toSend_.front();
      lock.unlock();
      if (!again.bytes.empty()) ToClient(again);
      lock.lock();
      changed_.wait_for(lock, kResendTime, [this] { return ending_ || !arrived_.empty(); });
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
  const size_t field = setup_.old ? 16 : 257;
  const size_t opcodes = setup_.old ? 60 : 542;
  uint8_t result = setup_.refusal;
  const bool wellFormed = bytes.size() == opcodes + 20 && Get32(bytes, 16) == opcodes + 20 - 24 &&
                          Get32(bytes, 20) != 0 && bytes[24 + 2 * field] == 1 &&
                          Get32(bytes, opcodes) == 4 && Get32(bytes, opcodes + 4) == 0x001F07FB &&
                          Get32(bytes, opcodes + 16) == 0x00030000;
  if (wellFormed && TextAt(bytes, 24, field) == setup_.account &&
      TextAt(bytes, 24 + field, field) == setup_.password &&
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
  ToClient({request.channel, answer});
}

void MediaDevice::HandleIOCtrl(const Datagram& request) {
  const Bytes& bytes = request.bytes;
  if (bytes.size() < 28 || Get32(bytes, 16) != bytes.size() - 24) return;
  {
    const std::lock_guard lock(mutex_);
    uint32_t& last = lastReceived_[request.channel];
    if (Get32(bytes, 4) == last + 1) {
      ++last;
      received_.push_back({request.channel, Get32(bytes, 24), {bytes.begin() + 28, bytes.end()}});
      if (Get32(bytes, 24) == 0x0328) {
        Bytes count(40);
        Put32(count, 0, setup_.channels);
        Queue({request.channel, 0x0777, {1}});  // a message that isn't an answer
        Queue({request.channel, 0x0329, count});
      }
    }
  }
  Bytes answer(bytes.begin(), bytes.begin() + 24);
  answer[1] = 113;
  answer[16] = answer[17] = 0;
  ToClient({request.channel, answer});
}

std::vector<MediaDevice::Datagram> MediaDevice::Link::Pass(Datagram datagram) {
  const auto fate = random_() % 6;
  if (poor_ && fate < 2) return {};
  if (poor_ && fate == 2) {
    late_.push_back(std::move(datagram));
    return {};
  }
  std::vector<Datagram> arriving = std::exchange(late_, {});
  arriving.insert(arriving.begin(), std::move(datagram));
  return arriving;
}

void MediaDevice::ToClient(Datagram datagram) {
  std::vector<Datagram> arriving;
  {
    const std::lock_guard lock(mutex_);
    arriving = toClient_.Pass(std::move(datagram));
  }
  const std::lock_guard lock(sinksMutex_);
  for (const Datagram& message : arriving) {
    const auto sink = sinks_.find(message.channel);
    if (sink != sinks_.end()) sink->second->OnMessage(message.bytes);
  }
}
