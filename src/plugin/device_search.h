// Search of the local network for devices with a 20-character id.
#pragma once

#include <functional>
#include <string>
#include <thread>

class DeviceSearch {
 public:
  // Post gets one event text for each device, on the search's own thread.
  explicit DeviceSearch(std::function<void(const std::string&)> post) : post_(std::move(post)) {}
  ~DeviceSearch() { Stop(); }

  // Three seconds from now the devices found are reported. A search under way starts anew.
  void Start();
  void Stop();

 private:
  void Run(std::stop_token stop);

  const std::function<void(const std::string&)> post_;
  std::jthread thread_;
};
