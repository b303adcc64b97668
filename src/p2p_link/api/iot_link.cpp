#include "p2p_link/api/iot_link.h"

#include <algorithm>

using namespace p2p_link;

namespace {

iot_addr_t MakeAddress(const sockaddr_in& address, bool isTcp) {
  iot_addr_t made{.family = 2};
  const uint32_t ip = ntohl(address.sin_addr.s_addr);
  std::copy_n(reinterpret_cast<const uint8_t*>(&ip), sizeof ip, made.address);
  (isTcp ? made.tcp_port : made.udp_port) = ntohs(address.sin_port);
  return made;
}

iot_conn_info_t MakeInfo(const ConnectReport& report) {
  const auto ms = [](base::milliseconds time) { return static_cast<uint32_t>(time.count()); };
  return {.peer = MakeAddress(report.device, report.isTcp),
          .sid = report.session,
          .link_type = static_cast<uint32_t>(report.type),
          .total = ms(report.total),
          .total_ip = ms(report.direct.time),
          .total_hole = ms(report.hole.time),
          .total_turn = ms(report.relay.time),
          .search_ip = ms(report.search),
          .connect_ip = ms(report.connectDevice),
          .resolve = ms(report.askGateway),
          .connect_p2p = ms(report.connectServer),
          .request_turn = ms(report.requestRelay),
          .connect_turn = ms(report.connectRelay),
          .login_turn = ms(report.logIntoRelay),
          .open_link = ms(report.open)};
}

}  // namespace

std::shared_ptr<iot_link_t> p2p_link::FindLink(const iot_link_t* link) {
  for (const auto& iot : instances().All()) {
    if (auto found = iot ? iot->links.Find(link) : nullptr) return found;
  }
  return nullptr;
}

int iot_link_t::Connect(const std::string& uid, const std::string& host, uint16_t port,
                        base::milliseconds relayLoginLimit) {
  if (!Go(Phase::kReady, Phase::kConnecting)) return kFailed;
  const int result = link_->Connect(uid, host, port, relayLoginLimit);
  Go(Phase::kConnecting, Phase::kTelling);
  if (result == kOk) ReportConnect();
  Go(Phase::kTelling, Phase::kReady);
  link_->Resume();
  return result;
}

void iot_link_t::ReportConnect() {
  const ConnectReport report = link_->report();
  const iot_conn_info_t info = MakeInfo({.type = report.type,
                                         .session = report.session,
                                         .device = report.device,
                                         .isTcp = report.isTcp});
  const int kind = KindCode(report.type);
  Tell(iot->ops.on_connect, &info, kind, ResultText(kind));
}

SendResult iot_link_t::Send(std::span<uint8_t> message, bool hasPriority) {
  Go(Phase::kTelling, Phase::kReady);
  return link_->SendInPlace(message, hasPriority);
}

iot_conn_info_t iot_link_t::info() const {
  return MakeInfo(link_->report());
}

void iot_link_t::OnData(std::span<const uint8_t> message) {
  const DataHook hook = iot->dataHook;
  Tell(hook ? hook : iot->ops.on_data, message.data(), message.size());
}

void iot_link_t::OnClose(int code) {
  Tell(iot->ops.on_close, code, ResultText(code));
  // A device's link is freed here. A client has to close its link itself.
  if (iot->device) iot->links.Remove(this);
}

void iot_link_t::OnError(int code) {
  Tell(iot->ops.on_error, code, ResultText(code));
}

void iot_link_t::OnBandwidth(const iot_bandwidth_stat_t& traffic) {
  Tell(iot->ops.on_bandwidth_stat, &traffic, 0, ResultText(kOk));
}
