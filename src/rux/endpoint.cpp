#include "rux/endpoint.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/bytes.h"

namespace rux {
namespace {

using base::Clock;
using base::milliseconds;

constexpr milliseconds kBusyPause{5};
constexpr milliseconds kIdlePause{50};
constexpr size_t kMostStreams = 1000;  // before others' hellos are left unanswered

// Makes room for bursts, and asks routers for speed.
void SetOptions(int fd) {
  constexpr struct {
    int level, name, value;
  } kOptions[] = {
      {SOL_SOCKET, SO_SNDBUF, 4 << 20},
      {SOL_SOCKET, SO_RCVBUF, 4 << 20},
      {IPPROTO_IP, IP_TTL, 255},
      {IPPROTO_IP, IP_TOS, 0xFC},
      {IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_WANT},
  };
  for (const auto& [level, name, value] : kOptions) {
    setsockopt(fd, level, name, &value, sizeof value);
  }
}

// By which relays know a channel. Version 1 shifts its sign in.
uint32_t ChannelKey(const std::string& name, Version version) {
  auto key = static_cast<uint32_t>(name.size());
  for (const char c : name) {
    const uint32_t high =
        version == Version::kOne ? static_cast<int32_t>(key) >> 27 : static_cast<int32_t>(key >> 27);
    key = (key << 5) ^ high ^ static_cast<uint8_t>(c);
  }
  return key;
}

}  // namespace

Endpoint::Endpoint(base::UdpSocket socket, const EndpointOptions& options, EndpointSink& sink)
    : options_(options),
      sink_(sink),
      socket_(std::move(socket)),
      wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      lastId_(static_cast<uint16_t>(base::RandomNumber())) {
  SetOptions(socket_.fd());
  thread_ = std::thread(&Endpoint::Run, this);
}

void Endpoint::OpenChannel(const sockaddr_in& relay, const std::string& name) {
  const std::lock_guard lock(mutex_);
  Link link(socket_, options_.version, relay);
  link.relayKey = ChannelKey(name, options_.version);
  registrations_.push_back({link});
  Wake();
}

StreamPtr Endpoint::Connect(const sockaddr_in& to, const std::string& channelName) {
  Link link(socket_, options_.version, to);
  if (!channelName.empty()) link.relayKey = ChannelKey(channelName, options_.version);
  std::unique_lock lock(mutex_);
  const uint16_t id = NewId();
  const auto key = static_cast<uint32_t>(base::RandomNumber());
  const auto stream = std::make_shared<Stream>(id, key, options_.limits, link, Clock::now());
  streams_[id] = stream;
  Wake();
  changed_.wait(lock, [&] { return closing_ || stream->state() >= Stream::State::kConnected; });
  return stream->state() == Stream::State::kConnected ? stream : nullptr;
}

uint16_t Endpoint::NewId() {
  do {
    ++lastId_;
  } while (lastId_ == 0 || streams_.contains(lastId_));
  return lastId_;
}

bool Endpoint::Send(const StreamPtr& stream, std::span<const uint8_t> message, Channel channel) {
  std::unique_lock lock(mutex_);
  if (channel == kData && std::this_thread::get_id() != thread_.get_id()) {
    changed_.wait(lock,
                  [&] { return stream->state() == Stream::State::kOver || stream->HasRoom(); });
  }
  if (stream->state() != Stream::State::kConnected || message.size() > kLongestMessage) return false;
  stream->Queue(message, channel);
  Wake();
  return true;
}

void Endpoint::Wake() {
  eventfd_write(wake_.fd(), 1);
}

void Endpoint::Close() {
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
    for (const auto& [id, stream] : streams_) stream->Close();
  }
  changed_.notify_all();
  Wake();
  if (thread_.joinable()) thread_.join();
}

void Endpoint::Run() {
  base::NameThread("rux");
  std::vector<Event> events;
  for (bool isBusy = false;;) {
    Wait(isBusy ? kBusyPause : kIdlePause);
    {
      const std::lock_guard lock(mutex_);
      if (closing_) return;
      Receive(events);
      isBusy = RunStreams(events);
      Register();
    }
    Deliver(events);
  }
}

void Endpoint::Wait(milliseconds limit) {
  pollfd sources[] = {{socket_.fd(), POLLIN, 0}, {wake_.fd(), POLLIN, 0}};
  poll(sources, std::size(sources), static_cast<int>(limit.count()));
  eventfd_t count;
  if (sources[1].revents) eventfd_read(wake_.fd(), &count);
}

void Endpoint::Receive(std::vector<Event>& events) {
  constexpr int kMost = 256;  // before messages are delivered and streams get their turn
  char bytes[65536];
  for (int i = 0; i < kMost; ++i) {
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t length = recvfrom(socket_.fd(), bytes, sizeof bytes, MSG_DONTWAIT | MSG_TRUNC,
                                    reinterpret_cast<sockaddr*>(&from), &size);
    if (length < 0) return;
    if (length > static_cast<ssize_t>(sizeof bytes)) continue;
    const auto packet = ReadPacket({bytes, static_cast<size_t>(length)}, options_.version);
    if (!packet) continue;
    const auto now = Clock::now();
    const StreamPtr stream = FindStream(*packet, from, now);
    if (!stream) continue;
    const Stream::State before = stream->state();
    stream->OnPacket(*packet, from, now);
    while (auto message = stream->TakeMessage()) {
      events.push_back({Event::kMessage, stream, std::move(*message)});
    }
    NoteChange(stream, before, events);
  }
}

StreamPtr Endpoint::FindStream(const Packet& packet, const sockaddr_in& from, Time now) {
  if (packet.type != Packet::kConnect || packet.stream != 0 || packet.index != 1) {
    const auto found = streams_.find(packet.stream);
    return found == streams_.end() ? nullptr : found->second;
  }
  const auto hello = ReadHello(packet);
  if (!options_.accepts || !hello) return nullptr;
  for (const auto& [id, stream] : streams_) {
    if (stream->IsFor(*hello, from)) return stream;
  }
  if (streams_.size() >= kMostStreams) return nullptr;
  const uint16_t id = NewId();
  const Link link(socket_, options_.version, from);
  return streams_[id] = std::make_shared<Stream>(id, *hello, options_.limits, link, now);
}

bool Endpoint::RunStreams(std::vector<Event>& events) {
  const auto now = Clock::now();
  bool isBusy = false;
  for (const auto& [id, stream] : streams_) {
    const Stream::State before = stream->state();
    stream->OnTime(now);
    NoteChange(stream, before, events);
    isBusy = isBusy || stream->IsBusy();
  }
  std::erase_if(streams_,
                [](const auto& entry) { return entry.second->state() == Stream::State::kOver; });
  changed_.notify_all();
  return isBusy;
}

void Endpoint::NoteChange(const StreamPtr& stream, Stream::State before,
                          std::vector<Event>& events) {
  const Stream::State after = stream->state();
  if (after == before) return;
  if (after == Stream::State::kConnected && !stream->isDialling()) {
    events.push_back({Event::kAccept, stream, {}});
  }
  if (before == Stream::State::kConnected) events.push_back({Event::kBroken, stream, {}});
}

// Relays forget who doesn't register again and again.
void Endpoint::Register() {
  const auto now = Clock::now();
  if (now - lastRegistration_ < kIdlePause) return;
  lastRegistration_ = now;
  for (Registration& registration : registrations_) {
    registration.link.Send({.type = Packet::kRegister});
    --registration.left;
  }
  std::erase_if(registrations_, [](const Registration& one) { return one.left == 0; });
}

void Endpoint::Deliver(std::vector<Event>& events) {
  for (const Event& event : events) {
    if (event.kind == Event::kAccept) sink_.OnAccept(event.stream);
    if (event.kind == Event::kMessage) sink_.OnMessage(event.stream, base::AsBytes(event.message));
    if (event.kind == Event::kBroken) sink_.OnBroken(event.stream);
  }
  events.clear();
}

}  // namespace rux
