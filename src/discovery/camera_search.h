// Searches the local network for IP cameras that receive requests through a multicast group. This
// file also implements SetupDeviceNetwork (ke_p2p.h), which connects such a camera to a Wi-Fi
// network.
#pragma once

#include <optional>
#include <string>

#include "base/udp.h"

namespace discovery {

// A camera's answer to a search. Fields that the camera hasn't sent are empty.
struct HdsSearchItem {
  std::string name;
  std::string model;
  std::string cloud_id;
  std::string ip;
  std::string mask;
  std::string gateway;
  std::string http_port;
  std::string channel_count;
  std::string mac;
  std::string device_id;  // identifies the camera in a request that sets up its network
  std::string nonce;
};

// One search: sends a request to all cameras on the local network, and receives their answers.
class CameraSearch {
 public:
  CameraSearch();

  bool SendSearchRequest();
  int fd() const { return answers_.fd(); }
  // Reads the next datagram without waiting. Returns nullopt if no datagram has arrived, or if it
  // isn't an answer to this search. Answers to the searches of other programs arrive here, too.
  std::optional<HdsSearchItem> ReceiveCameraAnswer();

 private:
  const std::string clientId_;
  base::UdpSocket answers_;
};

}  // namespace discovery
