#include "uidl/device/device.h"

#include <utility>

namespace uidl {

Device::Device(const std::shared_ptr<Endpoint>& endpoint, const SessionAcceptor::Options& options)
    : endpoint_(endpoint),
      acceptor_(std::make_shared<SessionAcceptor>(endpoint, options)),
      announcedClients_(std::make_shared<AnnouncedClients>(
          endpoint, acceptor_, [this](const sockaddr_in& server) {
            if (const auto login = this->login()) login->SendLoginToAdditionalPort(server);
          })) {
  endpoint_->AddHandler(acceptor_);
  endpoint_->AddHandler(announcedClients_);
}

Device::~Device() {
  endpoint_->RemoveHandler(*announcedClients_);
  if (const auto login = this->login()) endpoint_->RemoveHandler(*login);
  endpoint_->RemoveHandler(*acceptor_);
  acceptor_->Stop();
}

bool Device::StartLogin(const Login::Options& options, Login::Callbacks callbacks) {
  const auto login = std::make_shared<Login>(endpoint_, options, std::move(callbacks));
  std::shared_ptr<Login> earlier;
  {
    const std::lock_guard lock(mutex_);
    if (login_ && !login_->hasEnded()) return false;
    earlier = std::exchange(login_, login);
  }
  acceptor_->SetLogin(login);
  if (earlier) endpoint_->RemoveHandler(*earlier);
  endpoint_->AddHandler(login);
  return true;
}

bool Device::HasActiveLogin() const {
  const auto login = this->login();
  return login && !login->hasEnded();
}

std::shared_ptr<Login> Device::login() const {
  const std::lock_guard lock(mutex_);
  return login_;
}

}  // namespace uidl
