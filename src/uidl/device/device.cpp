#include "uidl/device/device.h"

#include <utility>

namespace uidl {

Device::Device(const std::shared_ptr<Kit>& kit, const Intake::Options& options)
    : kit_(kit),
      intake_(std::make_shared<Intake>(kit, options)),
      callers_(std::make_shared<Callers>(kit, intake_, [this](const sockaddr_in& server) {
        if (const auto login = this->login()) login->ShowExtraPort(server);
      })) {
  kit_->Join(intake_);
  kit_->Join(callers_);
}

Device::~Device() {
  kit_->Leave(*callers_);
  if (const auto login = this->login()) kit_->Leave(*login);
  kit_->Leave(*intake_);
  intake_->End();
}

bool Device::LogIn(const Login::Options& options, Login::Reports reports) {
  const auto login = std::make_shared<Login>(kit_, options, std::move(reports));
  std::shared_ptr<Login> earlier;
  {
    const std::lock_guard lock(mutex_);
    if (login_ && !login_->hasEnded()) return false;
    earlier = std::exchange(login_, login);
  }
  intake_->SetLogin(login);
  if (earlier) kit_->Leave(*earlier);
  kit_->Join(login);
  return true;
}

bool Device::LogsIn() const {
  const auto login = this->login();
  return login && !login->hasEnded();
}

std::shared_ptr<Login> Device::login() const {
  const std::lock_guard lock(mutex_);
  return login_;
}

}  // namespace uidl
