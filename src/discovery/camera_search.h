// IP cameras that listen to a multicast group. SetupDeviceNetwork (ke_p2p.h) brings one into a Wi-Fi
// network.
#pragma once

#include <optional>
#include <string>

#include "base/udp.h"

namespace discovery {

// What a camera says of itself; texts that it doesn't tell are empty.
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
  std::string device_id;  // names the camera in a set-up request
  std::string nonce;
};

// One question to all cameras, and their answers.
class CameraSearch {
 public:
  CameraSearch();

  // False when cameras can't be asked.
  bool Ask();
  int fd() const { return answers_.fd(); }
  // The camera whose answer is there by now; none for other datagrams, such as the answers to other
  // searchers.
  std::optional<HdsSearchItem> Receive();

 private:
  const std::string clientId_;
  base::UdpSocket answers_;
};

}  // namespace discovery
