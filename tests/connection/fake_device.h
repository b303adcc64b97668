// Devices without a network: connectors that answer by script and note what they are asked.
#pragma once

#include <condition_variable>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "connection/environment.h"

// Stands for every device that the connections of a test reach.
class FakeDevices {
 public:
  // Answers a request by its text, for example "nat connect3 1.2.3.4:80" or "open 0/1"; on the
  // connection's thread. 0 without a script.
  using Script = std::function<int(const std::string& request)>;

  explicit FakeDevices(Script script = {}) : script_(std::move(script)) {}
  ~FakeDevices();  // waits until the connections have closed their devices in the background

  // For a ConnectManager2, with short waits.
  connection::Environment MakeEnvironment();

  std::vector<std::string> Requests() const;
  bool WaitForRequest(std::string_view text, size_t count = 1) const;

  // The way into the connection made last.
  std::shared_ptr<connection::DeviceEvents> Line() const;

  int Answer(const std::string& request);

 private:
  class Connector;

  const Script script_;
  std::promise<void> unused_;
  std::shared_ptr<void> users_{nullptr, [this](void*) { unused_.set_value(); }};
  mutable std::mutex mutex_;
  mutable std::condition_variable asked_;
  // Guarded by mutex_:
  std::vector<std::string> requests_;
  std::shared_ptr<connection::DeviceEvents> line_;
};
