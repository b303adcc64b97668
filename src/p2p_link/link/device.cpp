#include "p2p_link/link/device.h"

#include "base/settings.h"
#include "p2p_link/link/lan_search.h"

namespace p2p_link {

Device::Device(Acceptor::Owner& owner, std::shared_ptr<LinkLibrary> library,
               const iot_init_info_t& info)
    : owner_(owner), library_(std::move(library)), info_(info) {}

bool Device::Listen(uint16_t port) {
  acceptor_ = std::make_unique<Acceptor>(owner_, port);
  registration_ = std::make_unique<Registration>(
      *acceptor_, library_,
      [this](int code, const std::string& text) { owner_.OnError(code, text); });
  acceptor_->SetServerPacketHandler(*registration_);
  if (searchSocket_.emplace(base::settings().linkSearchPort)) {
    acceptor_->WatchSocket(searchSocket_->fd(), [this, &own = *acceptor_] { AnswerSearch(own); });
  }
  return acceptor_->StartThread();
}

void Device::StopThreads() {
  std::unique_lock lock(mutex_);
  const std::unique_ptr<Acceptor> acceptor = std::move(acceptor_);
  lock.unlock();
  if (acceptor) registration_->StopRegistration();
}

void Device::RegisterWithGateway() {
  const bool hasGateway = library_->options().gateway || !base::settings().linkGatewayHost.empty();
  const std::lock_guard lock(mutex_);
  if (hasGateway && acceptor_) registration_->StartRegistration(info_);
}

void Device::SetDeviceInfo(const iot_init_info_t& info) {
  const std::lock_guard lock(mutex_);
  info_ = info;
}

void Device::AnswerSearch(const Acceptor& acceptor) {
  const auto query = searchSocket_->Receive(base::Clock::now());
  if (!query) return;
  std::unique_lock lock(mutex_);
  const iot_init_info_t info = info_;
  lock.unlock();
  const PeerAddress address{.ip = base::FindLocalAddressFor(query->from).sin_addr,
                            .udpPort = acceptor.udpPort(),
                            .tcpPort = acceptor.tcpPort()};
  const std::string answer = MakeLanSearchAnswer(query->data, info, address);
  if (!answer.empty()) searchSocket_->Send(answer, query->from);
}

}  // namespace p2p_link
