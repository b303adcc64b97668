// Cameras for the client side of the P2P link SDK, with links that need no network: a test that has
// this file gets them in place of the link library's.
#pragma once

#include <memory>
#include <string>

#include "test_devices/camera.h"

// Found by its id. It may end before the links to it do.
//
// Where there is no camera of an id, an id that is a negative number is the result of the connect,
// and any other leaves it waiting.
class LinkCamera {
 public:
  explicit LinkCamera(std::string id, test_devices::CameraOptions options = {},
                      bool numbersFrames = false);
  ~LinkCamera();

  bool WaitForRequest(std::string_view text, int count = 1) const;
  std::vector<std::string> Requests() const;

  void SetFaults(const test_devices::Faults& faults);
  // Sends one message of the link to every peer.
  void Send(std::string_view message);
  void ReportBandwidth(uint32_t bytesPerSecond);
  void DropLinks();

  class Server;

 private:
  const std::string id_;
  const std::shared_ptr<Server> server_;
};
