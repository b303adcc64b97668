#include "p2p_link/api/iot_link.h"

#include <algorithm>

using namespace p2p_link;

namespace {

iot_addr_t MakeIotAddress(const sockaddr_in& address, bool isTcp) {
  iot_addr_t made{.family = 2};
  const uint32_t ip = ntohl(address.sin_addr.s_addr);
  std::copy_n(reinterpret_cast<const uint8_t*>(&ip), sizeof ip, made.address);
  (isTcp ? made.tcp_port : made.udp_port) = ntohs(address.sin_port);
  return made;
}

iot_conn_info_t MakeConnectInfo(const ConnectReport& report) {
  const auto ms = [](base::milliseconds time) { return static_cast<uint32_t>(time.count()); };
  return {.peer = MakeIotAddress(report.device, report.isTcp),
          .sid = report.session,
          .link_type = static_cast<uint32_t>(report.type),
          .total = ms(report.total),
          .total_ip = ms(report.direct.duration),
          .total_hole = ms(report.holePunching.duration),
          .total_turn = ms(report.relay.duration),
          .search_ip = ms(report.lanSearch),
          .connect_ip = ms(report.connectDevice),
          .resolve = ms(report.queryGateway),
          .connect_p2p = ms(report.connectServer),
          .request_turn = ms(report.requestRelay),
          .connect_turn = ms(report.connectRelay),
          .login_turn = ms(report.logIntoRelay),
          .open_link = ms(report.openLink)};
}

}  // namespace

std::shared_ptr<iot_link_t> p2p_link::FindLink(const iot_link_t* handle) {
  for (const auto& iot : instances().GetAll()) {
    if (auto found = iot ? iot->links.Find(handle) : nullptr) return found;
  }
  return nullptr;
}

int iot_link_t::Connect(const std::string& uid, const std::string& host, uint16_t port,
                        base::milliseconds relayLoginTimeout) {
  if (!TryChangePhase(Phase::kReady, Phase::kConnecting)) return kFailed;
  const int result = link_->Connect(uid, host, port, relayLoginTimeout);
  TryChangePhase(Phase::kConnecting, Phase::kReporting);
  if (result == kOk) CallOnConnect();
  TryChangePhase(Phase::kReporting, Phase::kReady);
  link_->ResumeReceiving();
  return result;
}

void iot_link_t::CallOnConnect() {
  const ConnectReport report = link_->report();
  const iot_conn_info_t info = MakeConnectInfo({.type = report.type,
                                                .session = report.session,
                                                .device = report.device,
                                                .isTcp = report.isTcp});
  const int kind = LinkTypeCode(report.type);
  CallApplication(iot->ops.on_connect, &info, kind, ResultText(kind));
}

SendResult iot_link_t::Send(std::span<uint8_t> message, bool hasPriority) {
  TryChangePhase(Phase::kReporting, Phase::kReady);
  return link_->TrySend(message, hasPriority);
}

iot_conn_info_t iot_link_t::connectionInfo() const {
  return MakeConnectInfo(link_->report());
}

void iot_link_t::OnData(std::span<const uint8_t> message) {
  const DataCallback hook = iot->dataHook;
  CallApplication(hook ? hook : iot->ops.on_data, message.data(), message.size());
}

void iot_link_t::OnClose(int code) {
  CallApplication(iot->ops.on_close, code, ResultText(code));
  // On a device, this frees the link. On a client, the application has to close the link.
  if (iot->device) iot->links.Remove(this);
}

void iot_link_t::OnError(int code) {
  CallApplication(iot->ops.on_error, code, ResultText(code));
}

void iot_link_t::OnBandwidthStatistics(const iot_bandwidth_stat_t& traffic) {
  CallApplication(iot->ops.on_bandwidth_stat, &traffic, 0, ResultText(kOk));
}
