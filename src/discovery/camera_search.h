// Searches the local network for IP cameras that receive requests through a multicast group. The
// function SetupDeviceNetwork (ke_p2p.h), which connects such a camera to a Wi-Fi network, is
// implemented here too.
#pragma once

#include <optional>
#include <string>

#include "base/udp.h"

namespace discovery {

// The data in a camera's answer to a search. Fields that the camera didn't send are empty.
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

// Sends one search request to all cameras and receives their answers.
class CameraSearch {
 public:
  CameraSearch();

  // Sends the search request. Returns false on failure.
  bool SendRequest();
  int fd() const { return answers_.fd(); }
  // Reads the next datagram without waiting. Returns nullopt if there is none, or if it isn't an
  // answer to this search: cameras send their answers to all searching programs.
  std::optional<HdsSearchItem> ReceiveAnswer();

 private:
  const std::string clientId_;
  base::UdpSocket answers_;
};

}  // namespace discovery
