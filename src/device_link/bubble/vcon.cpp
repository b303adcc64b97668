#include "device_link/bubble/vcon.h"

#include <array>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"

namespace device_link {
namespace {

using std::chrono::seconds;

constexpr size_t kMaxVcons = 100;
constexpr seconds kConnectLimit{5};
constexpr seconds kSendLimit{5};

}  // namespace

int VconOverBubble::VconCreate(int vcon, const std::string& app, const sockaddr_in& address) {
  const auto link = std::make_shared<base::TcpLink>();
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return -1;
    if (links_.size() >= kMaxVcons) {
      base::deviceLog(base::kLogResult, "vcon session create failed, max:%zu", kMaxVcons);
      return -1;
    }
    links_[vcon] = link;
  }
  if (link->Connect(address, kConnectLimit) &&
      link->Start("bubble vcon", [this, vcon, &link = *link] { Receive(vcon, link); })) {
    base::deviceLog(base::kLogDetail, "create a bubble vcon succed with id[%d], app:%s", vcon,
                    app.c_str());
    return 0;
  }
  base::deviceLog(base::kLogResult, "bubble vcon Connect svr failed, app:%s", app.c_str());
  VconDestroy(vcon);
  return -1;
}

void VconOverBubble::Receive(int vcon, base::TcpLink& link) {
  std::array<uint8_t, 64 * 1024> buffer;
  while (const size_t count = link.Receive(buffer)) {
    onVconRecv_(vcon, std::span(buffer).first(count));
  }
  link.End();  // what is sent from now on would be lost
  if (!link.closing()) onVconRecv_(vcon, {});
}

int VconOverBubble::VconSend(int vcon, std::span<const uint8_t> data) {
  std::shared_ptr<base::TcpLink> link;
  {
    const std::lock_guard lock(mutex_);
    const auto found = links_.find(vcon);
    if (found == links_.end()) return -1;
    link = found->second;
  }
  if (link->Send(base::AsText(data), kSendLimit)) return 0;
  base::deviceLog(base::kLogResult, "bubble vcon send failed, id[%d]", vcon);
  return -1;
}

int VconOverBubble::VconDestroy(int vcon) {
  std::unique_lock lock(mutex_);
  const auto found = links_.extract(vcon);
  lock.unlock();
  if (found) found.mapped()->Close();
  return 0;
}

void VconOverBubble::Close() {
  std::map<int, std::shared_ptr<base::TcpLink>> links;
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    links.swap(links_);
  }
  for (const auto& [vcon, link] : links) link->Close();
}

}  // namespace device_link
