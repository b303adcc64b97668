// Channels that carry whole messages between this system and one device.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "base/clock.h"

namespace device_link {

// Hears what comes, on the transfer's receive thread, which the transfer also needs for what it sends:
// it may TrySend, but not wait for the device, and neither close nor destroy the transfer.
class TransferSink {
 public:
  // The message lies in the receive buffer: it is good during the call only.
  virtual void OnPack(std::span<const uint8_t> message) = 0;
  // More of a message has come. Only told by transfers that tell OnSilence, too.
  virtual void OnPart() {}
  // Nothing comes. Called again and again meanwhile by transfers that don't notice by themselves when
  // the device hangs; false ends the connection.
  virtual bool OnSilence() { return true; }
  // The connection ended without being asked to. The last call.
  virtual void OnDisconnect() = 0;

 protected:
  ~TransferSink() = default;
};

// Fills the room with what comes next, or fails.
using ReceiveAll = std::function<bool(std::span<uint8_t> room)>;

// Bytes per millisecond since the connection stands.
struct FlowData {
  float send = 0;
  float recv = 0;
};

// Counts what a transfer carries. Any thread may call.
class FlowCounter {
 public:
  void ResetFlowData();
  void AddSent(size_t bytes) { sent_ += bytes; }
  void AddReceived(size_t bytes) { received_ += bytes; }
  FlowData GetAvgFlowData() const;

 private:
  std::atomic<uint64_t> sent_ = 0;
  std::atomic<uint64_t> received_ = 0;
  std::atomic<base::Clock::time_point> start_ = {};
};

// Any thread may call, also while another one is inside Connect, but only one at a time Close.
class Transfer {
 public:
  // Closes first.
  virtual ~Transfer() = default;

  // Returns once the device is connected (0) or can't be (-1); then it may be tried again. Some
  // kinds find the device by its address, others by its id.
  virtual int Connect(const std::string& ip, uint16_t port, const std::string& id) = 0;
  // Sends one message: 0, or -1.
  virtual int SendData(std::span<const uint8_t> message) = 0;
  // Sends a short one, unless that would have to wait.
  virtual void TrySend(std::span<const uint8_t> message) = 0;
  // Ends the connection, or the attempt at one, for good. Once it has returned, the sink hears
  // nothing more.
  virtual void Close() = 0;

  virtual FlowData GetAvgFlowData() const { return {}; }
};

}  // namespace device_link
