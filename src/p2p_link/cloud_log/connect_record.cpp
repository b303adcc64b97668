#include "p2p_link/cloud_log/connect_record.h"

#include "base/socket.h"
#include "p2p_link/link/options.h"

namespace p2p_link {
namespace {

std::string PortText(const sockaddr_in& address) {
  return std::to_string(ntohs(address.sin_port));
}

std::string MsText(base::milliseconds time) {
  return std::to_string(time.count());
}

}  // namespace

CloudLog::Record MakeConnectRecord(const std::string& uid, const ConnectReport& report,
                                   const iot_client_info_t& client) {
  CloudLog::Record record = {
      {"sid", std::to_string(static_cast<int32_t>(report.session))},
      {"cr", LinkTypeName(report.type)},
      {"cer", std::to_string(report.result)},
      {"cir", std::to_string(report.direct.result)},
      {"chr", std::to_string(report.holePunching.result)},
      {"ctr", std::to_string(report.relay.result)},
      {"ct", MsText(report.total)},
      {"ict", MsText(report.direct.duration)},
      {"rct", MsText(report.queryGateway)},
      {"hct", MsText(report.holePunching.duration)},
      {"tct", MsText(report.relay.duration)},
      {"id", uid},
      {"ha", base::FormatIpAddress(report.p2pServer)},
      {"hp", PortText(report.p2pServer)},
      {"ta", base::FormatIpAddress(report.relayServer)},
      {"tp", PortText(report.relayServer)},
      {"pra", base::FormatIpAddress(report.secondDeviceAddress)},
      {"prp", PortText(report.secondDeviceAddress)},
  };
  // The transfer rates. They are always 0, because nothing has been transferred yet.
  for (const char* name : {"rsp", "esp", "rsb", "esb", "rrp", "erp", "rrb", "erb"}) {
    record.emplace_back(name, "0");
  }
  record.emplace_back("ist", report.relay.result == 0 ? "1" : "0");
  record.insert(record.end(), {{"user", ReadTextField(client.user_name)},
                               {"pmod", ReadTextField(client.phone_model)},
                               {"sysn", ReadTextField(client.system_name)},
                               {"sysv", ReadTextField(client.system_version)},
                               {"appn", ReadTextField(client.app_name)},
                               {"appv", ReadTextField(client.app_version)},
                               {"nett", ReadTextField(client.network_type)},
                               {"netp", ReadTextField(client.network_provider)}});
  return record;
}

}  // namespace p2p_link
