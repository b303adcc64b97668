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

  // The library device_link uses the following cloud servers to find devices. A server isn't used
  // if its host name is empty.

  // The server that knows with which cloud server each device is registered.
  std::string gatewayHost;
  uint16_t gatewayPort = 60606;
  uint16_t cloudServerPort = 60101;
  // On this port, cloud servers answer queries for the public address of a device.
  uint16_t bubbleAddressPort = 50102;
  std::string serverListHost;  // web server with the list of all cloud servers
  uint16_t serverListPort = 80;
  std::string relayProxyHost;  // host name of the WebSocket relay
  uint16_t relayProxyPort = 81;
  std::string stunServer;  // used to find out the type of this machine's router, see nat_type.h
  AesKey relayKey{};       // encrypts the device ids that are sent to RUDP relays
  // If a device sends no data for this long during live video, the client sends a request to find
  // out whether the device still responds.
  int deviceKeepAliveDelayMs = 30'000;

  // Addresses and ports for searches on the local network.
  std::string lanBroadcast = "255.255.255.255";
  uint16_t bubbleSearchPort = 9013;
  uint16_t soupDiscoverPort = 9014;
  std::string cameraSearchGroup = "239.255.255.250";
  uint16_t cameraSearchPort = 8002;
  // The request that connects a camera to a Wi-Fi network must contain these two strings. They are
  // the fields "uri" and "response" of its digest authentication.
  std::string cameraSetupUri;
  std::string cameraSetupResponse;

  // The following settings are for UIDL devices, which have a 20-character id.

  // Scrambles all messages between clients, devices and servers.
  std::array<uint8_t, 16> uidlKey{};
  uint16_t uidlSearchPort = 32761;
  std::vector<std::string> uidlMasters;  // host names of the master servers
  uint16_t uidlMasterPort = 10240;
  // IP addresses of master servers. They are used if a host name in uidlMasters can't be resolved.
  std::vector<std::string> uidlFallbackMasters;
  // Web servers. The client connects to them to find out whether this machine has an internet
  // connection.
  std::vector<std::string> uidlNetworkCheckHosts;
  // The TCP ports of the master servers: the first port is for the first server, the second port
  // for the second server, and so on. They differ, because many networks block some ports.
  std::vector<uint16_t> uidlTcpPorts = {21047, 8080, 80, 443, 8000, 80, 443};

  // The following settings are for the P2P link SDK.

  // How clients may connect to devices:
  //
  //    0  in any way
  //    1  directly over UDP, or over TCP if UDP fails
  //    2  directly over TCP
  //    4  by hole punching
  //    8  over a relay, using UDP, or TCP if UDP fails
  //   16  over a relay, using TCP
  int linkType = 0;
  // This server returns the address of the server with which a device is registered. It isn't used
  // if its host name is empty.
  std::string linkGatewayHost;
  uint16_t linkGatewayPort = 80;
  // On this port, devices on the local network receive search requests.
  uint16_t linkSearchPort = 9015;
  // How long a device waits before it tries again to register with its server. The device waits
  // three times as long if the gateway has refused it.
  int linkRegistrationRetryMs = 10'000;
  // A STUN server for tests. If there is a file "VURUD.nat.test.on" in /tmp or in the working
  // directory, this server replaces the one that the gateway chooses.
  std::string linkTestStunHost;
  // The messages that request, accept and close a connection. Clients and devices must use the same
  // strings of 16 bytes.
  std::string linkOpenText = "vlnk-open-------";
  std::string linkOpenedText = "vlnk-opened-----";
  std::string linkCloseText = "vlnk-close------";
  // A link over TCP begins with a WebSocket handshake. These are the headers "Host" and
  // "Sec-WebSocket-Key" of its request. They aren't secret.
  std::string linkRelayHost = "localhost";
  std::string linkWebSocketKey = "Tq3FhN8sWcY1kMdR6bLxJg==";

  // The cloud log of the P2P link SDK. Connection statistics are uploaded to the server
  // kemu-yora.REGION.DOMAIN. If the domain is empty, they aren't uploaded.
  std::string cloudLogRegion;
  std::string cloudLogDomain;
  // A server, such as "https://host", that gives clients an access key for uploading statistics.
  // Clients prove with cloudLogSecret that they may have the key.
  std::string cloudLogGateway;
  std::string cloudLogSecret;
  // A server, such as "https://host", that receives complete log files. If this is empty, log files
  // aren't uploaded.
  std::string runLogServer;
  // The path of a file with the trusted certificates for HTTPS. If it is empty, the certificates of
  // the operating system are used.
  std::string trustedCertificates;

  // The header "Host" of the HTTP request that searches for recordings on a device.
  std::string recordSearchHost = "127.0.0.1";
};

// Return and replace the settings. Both functions are thread-safe. Call SetSettings before the
// first connection is opened, because open connections may continue to use the old settings.
const Settings& settings();
void SetSettings(Settings settings);

}  // namespace base
