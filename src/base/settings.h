// Every host, port and key that an installation or a test may want to change.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "base/digest.h"

namespace base {

struct Settings {
  // Deciphers the verify tokens of pages; whoever makes the tokens has the same key.
  AesKey tokenKey{};
  // Enciphers the log-ins of the P2P link SDK; its devices have the same key.
  AesKey linkLoginKey{'#', 'Q', 'z', '7', 'p', 'L', '%', 'r',
                      'T', '2', '@', 'm', 'W', '9', 'x', '?'};
  // The cloud that knows where devices are. An empty host: there is none to ask.
  std::string gatewayHost;
  uint16_t gatewayPort = 60606;
  uint16_t cloudServerPort = 60101;
  uint16_t publicAddressPort = 50102;  // of a cloud server: tells a device's address outside
  std::string serverListHost;          // has "iplist_c.txt", the cloud servers' addresses
  uint16_t serverListPort = 80;
  std::string relayProxyHost;  // WebSocket relays
  uint16_t relayProxyPort = 81;
  std::string stunServer;  // finds out what the router is like, see nat_type.h; empty: no test
  AesKey relayKey{};       // enciphers the ids of devices for the relays of reliable UDP
  // How long a device may send nothing while live video is open, before it is asked for a sign of life.
  int deviceSilenceMs = 30'000;

  // How devices on the local network are asked.
  std::string lanBroadcast = "255.255.255.255";
  uint16_t bubbleSearchPort = 9013;
  uint16_t soupDiscoverPort = 9014;
  std::string cameraSearchGroup = "239.255.255.250";
  uint16_t cameraSearchPort = 8002;
  // Authorise the set-up of a camera's network: the digest's uri and its 32 hexadecimal digits.
  std::string cameraSetupUri;
  std::string cameraSetupResponse;

  // Devices with a 20-character id. The key scrambles what goes to them and to their servers.
  std::array<uint8_t, 16> uidlKey{};
  uint16_t uidlSearchPort = 32761;
  std::vector<std::string> uidlMasters;  // hosts that know which servers know a device
  uint16_t uidlMasterPort = 10240;
  std::vector<std::string> uidlDefaultMasters;  // addresses, for when those names don't resolve
  std::vector<std::string> uidlNetworkHosts;    // web servers that tell whether there is a network
  std::vector<uint16_t> uidlTcpPorts = {21047, 8080, 80, 443, 8000, 80, 443};  // one a master

  // Links of the P2P link SDK. The ways that they may take: 0 all, 1 straight to the device, by
  // datagrams first, 2 straight over TCP, 4 through a punched hole, 8 through a relay, by datagrams
  // first, 16 through a relay over TCP.
  int linkType = 0;
  std::string linkGatewayHost;  // knows where devices are; empty: there is none to ask
  uint16_t linkGatewayPort = 80;
  uint16_t linkSearchPort = 9015;  // of devices on the local network
  // How long devices wait before they try again to reach their server; three times as long when the
  // gateway refuses them.
  int linkRegistrationPauseMs = 10'000;
  std::string linkTestStunHost;  // asked instead of the gateway's when a file switches that on
  // With these 16 bytes connections are asked for, accepted and ended; devices have the same.
  std::string linkOpenText = "vlnk-open-------";
  std::string linkOpenedText = "vlnk-opened-----";
  std::string linkCloseText = "vlnk-close------";
  // What the upgrades of links over TCP name; neither proves anything.
  std::string linkRelayHost = "localhost";
  std::string linkWebSocketKey = "Tq3FhN8sWcY1kMdR6bLxJg==";

  // The P2P link SDK's cloud log. Its service is https://kemu-yora.REGION.DOMAIN; without a domain
  // nothing is reported. The servers are given as "https://host".
  std::string cloudLogRegion;
  std::string cloudLogDomain;
  std::string cloudLogGateway;  // hands out the keys for it to those who know the secret
  std::string cloudLogSecret;
  std::string runLogServer;         // takes whole log files
  std::string trustedCertificates;  // a file; empty: the machine's own

  // The Host line of the record search that is sent through a device's own link.
  std::string recordSearchHost = "127.0.0.1";
};

// Any thread may call. Settings are meant to be set before the first connect: what has begun keeps
// those that it has read.
const Settings& settings();
void SetSettings(Settings settings);

}  // namespace base
