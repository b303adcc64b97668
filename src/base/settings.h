// The settings of the process: every host, port and key that an installation or a test may want to
// change.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "base/digest.h"

namespace base {

struct Settings {
  // Decrypts the verify tokens that pages send instead of a password. The server that creates the
  // tokens uses the same key.
  AesKey tokenKey{};
  // Encrypts the log-ins of the P2P link SDK. The devices use the same key.
  AesKey linkLoginKey{'#', 'Q', 'z', '7', 'p', 'L', '%', 'r',
                      'T', '2', '@', 'm', 'W', '9', 'x', '?'};

  // The cloud servers of the library device_link, which know the addresses of devices. Servers with
  // an empty host name aren't used.
  std::string gatewayHost;  // knows with which cloud server each device is registered
  uint16_t gatewayPort = 60606;
  uint16_t cloudServerPort = 60101;
  // On this port, a cloud server returns the public address of a device.
  uint16_t bubbleAddressPort = 50102;
  std::string serverListHost;  // web server with the list of all cloud servers
  uint16_t serverListPort = 80;
  std::string relayProxyHost;  // WebSocket relay
  uint16_t relayProxyPort = 81;
  std::string stunServer;  // finds out the router's type, see nat_type.h
  AesKey relayKey{};       // encrypts the device ids that are sent to RUDP relays
  // When a device has sent no data for this long during live video, it gets a keep-alive request.
  int deviceKeepAliveDelayMs = 30'000;

  // Searches for devices on the local network.
  std::string lanBroadcast = "255.255.255.255";
  uint16_t bubbleSearchPort = 9013;
  uint16_t soupDiscoverPort = 9014;
  std::string cameraSearchGroup = "239.255.255.250";
  uint16_t cameraSearchPort = 8002;
  // Authorise a request that sets up a camera's network. They are the fields "uri" and "response"
  // of its digest authentication; the response has 32 hexadecimal digits.
  std::string cameraSetupUri;
  std::string cameraSetupResponse;

  // UIDL devices, which have a 20-character id. The key scrambles all messages to the devices and
  // to their servers.
  std::array<uint8_t, 16> uidlKey{};
  uint16_t uidlSearchPort = 32761;
  std::vector<std::string> uidlMasters;  // names of the master servers
  uint16_t uidlMasterPort = 10240;
  // IP addresses of master servers, used instead of each name above that can't be resolved.
  std::vector<std::string> uidlFallbackMasters;
  // Web servers that are contacted to find out whether this machine has an internet connection.
  std::vector<std::string> uidlNetworkCheckHosts;
  // The first master server is contacted over TCP on the first port, the second on the second port
  // and so on, because networks block different ports.
  std::vector<uint16_t> uidlTcpPorts = {21047, 8080, 80, 443, 8000, 80, 443};

  // The P2P link SDK. The routes that a link to a device may use: 0 all routes, 1 direct over UDP
  // or else TCP, 2 direct over TCP, 4 hole punching, 8 relayed over UDP or else TCP, 16 relayed
  // over TCP.
  int linkType = 0;
  std::string linkGatewayHost;  // knows the devices' servers; if empty, no gateway is used
  uint16_t linkGatewayPort = 80;
  uint16_t linkSearchPort = 9015;  // on this port, devices receive searches on the local network
  // How long a device waits before it tries to register with its server again. If the gateway has
  // refused it, the device waits three times as long.
  int linkRegistrationRetryMs = 10'000;
  // A STUN server for tests. Used instead of the gateway's STUN server if there is a file
  // "VURUD.nat.test.on" in /tmp or in the working directory.
  std::string linkTestStunHost;
  // The 16-byte texts with which a connection is requested, accepted and closed. Clients and
  // devices must use the same texts.
  std::string linkOpenText = "vlnk-open-------";
  std::string linkOpenedText = "vlnk-opened-----";
  std::string linkCloseText = "vlnk-close------";
  // The fields "Host" and "Sec-WebSocket-Key" of the request that opens a link over TCP. They are
  // always the same and authenticate nothing.
  std::string linkRelayHost = "localhost";
  std::string linkWebSocketKey = "Tq3FhN8sWcY1kMdR6bLxJg==";

  // The cloud log of the P2P link SDK. Statistics are uploaded to https://kemu-yora.REGION.DOMAIN,
  // or not at all if the domain is empty. The two servers are given as "https://host".
  std::string cloudLogRegion;
  std::string cloudLogDomain;
  std::string cloudLogGateway;  // issues access keys to clients that know cloudLogSecret
  std::string cloudLogSecret;
  std::string runLogServer;  // receives complete log files; if empty, none are uploaded
  // A file with the certificates to trust. If empty, the machine's own certificates are used.
  std::string trustedCertificates;

  // The "Host" field of the HTTP request that searches a device's recordings.
  std::string recordSearchHost = "127.0.0.1";
};

// Return and replace the settings. Any thread may call them. Call SetSettings before the first
// connection is opened, because running connections keep the settings that they have read.
const Settings& settings();
void SetSettings(Settings settings);

}  // namespace base
