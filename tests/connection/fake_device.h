// Simulates devices without a network: connectors that log their requests and answer as the test
// says.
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

// Represents all devices to which the connections of a test connect.
class FakeDevices {
 public:
  // Returns the result of a request, which is given as a text such as "nat connect3 1.2.3.4:80" or
  // "open 0/1". Called on the connection's thread. Without a script, every result is 0.
  using Script = std::function<int(const std::string& request)>;

  explicit FakeDevices(Script script = {}) : script_(std::move(script)) {}
  ~FakeDevices();  // waits until the connections have closed their devices in the background

  // Returns the environment for a ConnectManager2, with short pauses between the requests.
  connection::Environment MakeEnvironment();

  std::vector<std::string> Requests() const;
  bool WaitForRequest(std::string_view text, size_t count = 1) const;

  // Returns the object that passes the data of the newest device on to its connection.
  std::shared_ptr<connection::DeviceEvents> GetDeviceEvents() const;

  int AnswerRequest(const std::string& request);

 private:
  class Connector;

  const Script script_;
  // Every environment holds a copy of environmentReference_. The promise is fulfilled when the last
  // copy has been destroyed.
  std::promise<void> environmentsDestroyed_;
  std::shared_ptr<void> environmentReference_{
      nullptr, [this](void*) { environmentsDestroyed_.set_value(); }};
  mutable std::mutex mutex_;
  mutable std::condition_variable requestAdded_;
  // Guarded by mutex_:
  std::vector<std::string> requests_;
  std::shared_ptr<connection::DeviceEvents> deviceEvents_;
};
