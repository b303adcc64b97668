#include "rux/endpoint/endpoint.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/thread.h"
#include "rux/library.h"
#include "rux/tools.h"

namespace rux {

CRivaRozImp::CRivaRozImp(Version version)
    : rules_(GetVersionRules(version)),
      nextAttemptId_(static_cast<uint32_t>(base::RandomNumber()) % 65'535),
      relayChannels_(
          version, [this](std::string_view datagram, const sockaddr_in& to) { Send(datagram, to); },
          [this](const sockaddr_in& address) {
            const auto socket = FirstSocket();
            return socket && socket->IsOwnAddress(address);
          },
          [this] { runtime()->StartServiceThread(); }),
      p2pClient_(
          version, [this](std::string_view datagram, const sockaddr_in& to) { Send(datagram, to); },
          [this] {
            const auto socket = FirstSocket();
            return socket ? socket->localAddress() : sockaddr_in{};
          },
          [this] { runtime()->StartServiceThread(); }) {
  newStreamConfig_.dataWindowSize = rules_.dataWindowSize;
  IncrementEndpointCount(version);
}

// --- Opening and closing

int CRivaRozImp::Create(char* ip, unsigned short port) {
  if (IsCalledInsideEventCallback()) return 0;
  const std::lock_guard turn(openMutex_);
  return Close() && Open(UdpSocket::Bind(ip, port));
}

int CRivaRozImp::Attach(int descriptor) {
  if (IsCalledInsideEventCallback()) return 0;
  const std::lock_guard turn(openMutex_);
  // If the application attaches the socket that the endpoint already uses, Close must not close
  // this socket.
  if (const auto socket = FirstSocket(); socket && socket->fd() == descriptor)
    socket->KeepOpenWhenDestroyed();
  return Close() && Open(UdpSocket::Adopt(descriptor));
}

int CRivaRozImp::Dettach() {
  if (const auto socket = FirstSocket()) socket->KeepOpenWhenDestroyed();
  Close();
  return 0;
}

void CRivaRozImp::Destroy() {
  SetSink(nullptr);
  // The current runtime must be shut down as well, because streams may have been started while the
  // endpoint was closed.
  if (!Close() || !runtime()->Shutdown()) return base::RunInBackground([this] { Destroy(); });
  DecrementEndpointCount(rules_.version);
  delete this;
}

int CRivaRozImp::AddBinding(char* ip, unsigned short port) {
  const auto current = runtime();
  if (!current->isOpen()) return Create(ip, port);
  const auto socket = UdpSocket::Bind(ip, port);
  return socket && current->AddSocket(socket);
}

bool CRivaRozImp::Open(const std::shared_ptr<UdpSocket>& socket) {
  if (!socket) return false;
  localAddress_ = socket->localAddress();
  if (runtime()->Open(socket)) return true;
  socket->KeepOpenWhenDestroyed();
  return false;
}

// Returns true if the endpoint is completely closed, or false if it is still being closed in the
// background. If the application calls Destroy inside one of the last event callbacks, this object
// may no longer exist when Close returns.
bool CRivaRozImp::Close() {
  std::unique_lock lock(mutex_);
  const bool wasOpen = runtime_->isOpen();
  if (wasOpen) previousRuntime_ = std::exchange(runtime_, std::make_shared<EndpointRuntime>(*this));
  const auto previous = previousRuntime_;
  lock.unlock();
  if (wasOpen) p2pClient_.Stop();  // otherwise, its queued packets could delay closing the endpoint
  return !previous || previous->Shutdown();
}

bool CRivaRozImp::IsCalledInsideEventCallback() {
  const std::lock_guard lock(mutex_);
  return runtime_->IsCalledInsideEventCallback() ||
         (previousRuntime_ && previousRuntime_->IsCalledInsideEventCallback());
}

std::shared_ptr<EndpointRuntime> CRivaRozImp::runtime() {
  const std::lock_guard lock(mutex_);
  return runtime_;
}

// --- Streams

RuxTcpCfg CRivaRozImp::MakeStreamConfig() const {
  RuxTcpCfg config;
  config.dataWindowSize = rules_.dataWindowSize;
  if (newStreamConfig_.applyToNewStreams) config = newStreamConfig_;
  if (isLowCost_) config.msgChannelOn = config.writeEventsOn = 0;
  return config;
}

IRuxTcp* CRivaRozImp::Connect(char* ip, unsigned short port, int wait, long long userData,
                              long long fixedRate, int lossPerMille, char* relayChannel,
                              IMultCardTcp* card, RuxConnectInfo* info) {
  const std::string host = ip ? ip : "";
  const bool isRelayed = relayChannel && *relayChannel;
  if (rules_.version == Version::kOne) {
    Log(rules_.version, "RivaRoz new Connect to....\n");
  } else if (isRelayed) {
    Log(rules_.version, "RivaRoz new Connect to .... %s - %d\n", relayChannel,
        static_cast<int>(std::strlen(relayChannel)));
  } else if (ip) {
    Log(rules_.version, "RivaRoz new Connect to %s - %d....\n", host.c_str(), port);
  } else {
    Log(rules_.version, "RivaRoz new Connect to port %d....\n", port);
  }
  StreamSetup setup{.connectionKey = nextAttemptId_++,
                    .config = MakeStreamConfig(),
                    .connectTimeout = std::chrono::seconds(connectTimeoutSeconds_),
                    .to = base::ResolveIpv4(host, port),
                    .relay = isRelayed ? relayChannels_.FindRelay(relayChannel) : std::nullopt,
                    .isInitiator = true,
                    .userData = userData};
  // If the relay channel isn't open, remove the address, so that connecting fails. Otherwise, the
  // stream would connect directly, and the address could belong to a different peer.
  if (isRelayed && !setup.relay) setup.to.reset();
  // The peer's address can be unknown, because the packets go to the relay. But a stream without an
  // address can't connect, so use the relay's address.
  if (setup.relay && !setup.to) setup.to = setup.relay->address;
  if (fixedRate) setup.config.fixedRate = static_cast<int>(fixedRate);
  setup.config.lossPerMille = lossPerMille;
  if (info) setup.connectInfo = *info;
  if (card) setup.multiCardStream = static_cast<CMultCardTcp*>(card)->shared_from_this();

  std::unique_lock lock(mutex_);  // so that the runtime isn't replaced meanwhile
  const auto runtime = runtime_;
  const auto stream = runtime->ConnectStream(setup);
  lock.unlock();
  if (wait && runtime->isOpen() && !Worker::IsCalledOnEventThread())
    stream->WaitForConnectResult(setup.connectTimeout);
  return stream.get();
}

void CRivaRozImp::InvokeApplicationCallback(int event, int code, CRuxTcp* stream,
                                            unsigned char* data, int length) {
  const auto callback = callback_.load();
  if (!callback) return;
  callback(event, code, reinterpret_cast<long>(static_cast<IRuxTcp*>(stream)), data, length);
}

IMultCardTcp* CRivaRozImp::CreateMultCard() {
  const std::lock_guard lock(mutex_);
  const std::shared_ptr<CMultCardTcp> card = runtime_->multiCardStreams().CreateMultiCardStream();
  card->AddLife();
  return card.get();
}

// --- Settings

int CRivaRozImp::SetServerBlockSize(int size) {
  return blockSize_ = std::max(size, 0);
}

void CRivaRozImp::SetConnectTimeOut(int seconds) {
  if (seconds > 0) connectTimeoutSeconds_ = seconds;
}

void CRivaRozImp::SetUdpSendThreadCount(int count) {
  constexpr int kSendersOfOneReader = 3;
  if (count > 0) readersPerSocket_ = count > kSendersOfOneReader ? 2 : 1;
}

void CRivaRozImp::LowCost() {
  isLowCost_ = true;
  blockSize_ = 0;
  readersPerSocket_ = 1;
}

sockaddr* CRivaRozImp::GetLocalAddr() {
  return runtime()->isOpen() ? reinterpret_cast<sockaddr*>(&localAddress_) : nullptr;
}

int CRivaRozImp::__DSendRuxBuff(sockaddr* to, unsigned char* data, int length) {
  if (to && data) Send(AsStringView(data, length), AsIpv4(to));
  return 0;
}

void CRivaRozImp::Send(std::string_view datagram, const sockaddr_in& to) {
  if (const auto socket = FirstSocket()) socket->Send(datagram, to);
}

}  // namespace rux

IRivaRoz* CreateRivaRoz() {
  return new rux::CRivaRozImp(rux::Version::kOne);
}

IRivaRoz* RUX2::CreateRivaRoz() {
  return new rux::CRivaRozImp(rux::Version::kTwo);
}
