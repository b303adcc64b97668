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
  acceptor_->SetIntroducer(*registration_);
  if (searches_.emplace(base::settings().linkSearchPort)) {
    acceptor_->Watch(searches_->fd(), [this, &own = *acceptor_] { AnswerSearch(own); });
  }
  return acceptor_->Start();
}

void Device::Stop() {
  std::unique_lock lock(mutex_);
  const std::unique_ptr<Acceptor> acceptor = std::move(acceptor_);
  lock.unlock();
  if (acceptor) registration_->End();
}

void Device::Register() {
  const bool hasGateway = library_->options().gateway || !base::settings().linkGatewayHost.empty();
  const std::lock_guard lock(mutex_);
  if (hasGateway && acceptor_) registration_->Begin(info_);
}

void Device::SetInfo(const iot_init_info_t& info) {
  const std::lock_guard lock(mutex_);
  info_ = info;
}

void Device::AnswerSearch(const Acceptor& acceptor) {
  const auto question = searches_->Receive(base::Clock::now());
  if (!question) return;
  std::unique_lock lock(mutex_);
  const iot_init_info_t info = info_;
  lock.unlock();
  const PeerAddress address{.ip = base::LocalAddress(question->from).sin_addr,
                            .udpPort = acceptor.udpPort(),
                            .tcpPort = acceptor.tcpPort()};
  const std::string answer = AnswerLanSearch(question->data, info, address);
  if (!answer.empty()) searches_->Send(answer, question->from);
}

}  // namespace p2p_link
