#include "p2p_link/cloud_log/connect_record.h"

#include <arpa/inet.h>

namespace p2p_link {
namespace {

std::string Host(const sockaddr_in& address) {
  char text[INET_ADDRSTRLEN];
  return inet_ntop(AF_INET, &address.sin_addr, text, sizeof text);
}

std::string Port(const sockaddr_in& address) {
  return std::to_string(ntohs(address.sin_port));
}

std::string Ms(base::milliseconds time) {
  return std::to_string(time.count());
}

}  // namespace

CloudLog::Record MakeConnectRecord(const std::string& uid, int result, const std::string& kind,
                                   base::milliseconds time, const ConnectReport& report) {
  CloudLog::Record record = {
      {"sid", std::to_string(static_cast<int32_t>(report.session))},
      {"cr", kind.empty() ? "Failed" : kind},
      {"cer", std::to_string(result)},
      {"cir", std::to_string(report.direct.result)},
      {"chr", std::to_string(report.hole.result)},
      {"ctr", std::to_string(report.relay.result)},
      {"ct", Ms(time)},
      {"ict", Ms(report.direct.time)},
      {"rct", Ms(report.gatewayTime)},
      {"hct", Ms(report.hole.time)},
      {"tct", Ms(report.relay.time)},
      {"id", uid},
      {"ha", Host(report.server)},
      {"hp", Port(report.server)},
      {"ta", Host(report.relayServer)},
      {"tp", Port(report.relayServer)},
      {"pra", Host(report.device)},
      {"prp", Port(report.device)},
  };
  // Transfer rates, which aren't measured yet when the record is made.
  for (const char* name : {"rsp", "esp", "rsb", "esb", "rrp", "erp", "rrb", "erb"}) {
    record.emplace_back(name, "0");
  }
  record.emplace_back("ist", report.relay.result == 0 ? "1" : "0");
  // Who uses the client, on what machine and network: this client doesn't say.
  for (const char* name : {"user", "pmod", "sysn", "sysv", "appn", "appv", "nett", "netp"}) {
    record.emplace_back(name, "");
  }
  return record;
}

}  // namespace p2p_link
