#include "p2p_link/cloud_log/connect_record.h"

#include "base/socket.h"
#include "p2p_link/link/options.h"

namespace p2p_link {
namespace {

std::string Port(const sockaddr_in& address) {
  return std::to_string(ntohs(address.sin_port));
}

std::string Ms(base::milliseconds time) {
  return std::to_string(time.count());
}

}  // namespace

CloudLog::Record MakeConnectRecord(const std::string& uid, const ConnectReport& report,
                                   const iot_client_info_t& client) {
  CloudLog::Record record = {
      {"sid", std::to_string(static_cast<int32_t>(report.session))},
      {"cr", KindName(report.type)},
      {"cer", std::to_string(report.result)},
      {"cir", std::to_string(report.direct.result)},
      {"chr", std::to_string(report.hole.result)},
      {"ctr", std::to_string(report.relay.result)},
      {"ct", Ms(report.total)},
      {"ict", Ms(report.direct.time)},
      {"rct", Ms(report.askGateway)},
      {"hct", Ms(report.hole.time)},
      {"tct", Ms(report.relay.time)},
      {"id", uid},
      {"ha", base::AddressText(report.server)},
      {"hp", Port(report.server)},
      {"ta", base::AddressText(report.relayServer)},
      {"tp", Port(report.relayServer)},
      {"pra", base::AddressText(report.otherDevice)},
      {"prp", Port(report.otherDevice)},
  };
  // The transfer rates. They are always 0, because nothing has been transferred yet.
  for (const char* name : {"rsp", "esp", "rsb", "esb", "rrp", "erp", "rrb", "erb"}) {
    record.emplace_back(name, "0");
  }
  record.emplace_back("ist", report.relay.result == 0 ? "1" : "0");
  record.insert(record.end(), {{"user", TextOf(client.user_name)},
                               {"pmod", TextOf(client.phone_model)},
                               {"sysn", TextOf(client.system_name)},
                               {"sysv", TextOf(client.system_version)},
                               {"appn", TextOf(client.app_name)},
                               {"appv", TextOf(client.app_version)},
                               {"nett", TextOf(client.network_type)},
                               {"netp", TextOf(client.network_provider)}});
  return record;
}

}  // namespace p2p_link
