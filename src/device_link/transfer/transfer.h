// A transfer exchanges complete messages with one device, for example over TCP or reliable UDP.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "base/clock.h"

namespace device_link {

// Receives messages from a transfer. All functions are called on the transfer's receive thread, so
// they must not wait for the device, and must not close or destroy the transfer. They may call
// TrySend.
class TransferSink {
 public:
  // The message is part of the receive buffer and is valid only during the call.
  virtual void OnPack(std::span<const uint8_t> message) = 0;
  // Called when a part of a message has arrived, which shows that the device still responds. Some
  // transfers don't call this function, because they detect by themselves whether the device
  // responds.
  virtual void OnPartialMessage() {}
  // Called regularly while no data arrives. If this returns false, the transfer closes the
  // connection. Some transfers don't call this function, because they detect by themselves whether
  // the device responds.
  virtual bool ShouldKeepWaitingForData() { return true; }
  // Called after all other functions if the connection ends without a call of Close.
  virtual void OnDisconnect() = 0;

 protected:
  ~TransferSink() = default;
};

// Fills the buffer with the next received bytes. Returns false if the connection ends before that.
using ReceiveAll = std::function<bool(std::span<uint8_t> buffer)>;

// Average data rates since the connection was made, in bytes per millisecond.
struct FlowData {
  float send = 0;
  float recv = 0;
};

// Counts the bytes that a transfer sends and receives. Thread-safe.
class FlowCounter {
 public:
  void ResetFlowData();
  void CountSentBytes(size_t bytes) { sent_ += bytes; }
  void CountReceivedBytes(size_t bytes) { received_ += bytes; }
  FlowData GetAvgFlowData() const;

 private:
  std::atomic<uint64_t> sent_ = 0;
  std::atomic<uint64_t> received_ = 0;
  std::atomic<base::Clock::time_point> start_ = {};
};

// All functions are thread-safe, and can be called even while Connect is running on another thread.
// Two threads must not call Close at the same time.
class Transfer {
 public:
  // Derived classes must call Close in their destructors.
  virtual ~Transfer() = default;

  // Waits until the device is connected and returns 0, or returns -1 if that fails. The caller may
  // then try again. Some transfers find the device by its address, others by its id.
  virtual int Connect(const std::string& ip, uint16_t port, const std::string& id) = 0;
  // Sends one message. Returns 0, or -1 on failure.
  virtual int SendData(std::span<const uint8_t> message) = 0;
  // Sends a short message if this is possible without waiting, and drops it otherwise.
  virtual void TrySend(std::span<const uint8_t> message) = 0;
  // Closes the connection permanently, or cancels an attempt to connect. After Close has returned,
  // no function of the sink is called.
  virtual void Close() = 0;

  virtual FlowData GetAvgFlowData() const { return {}; }
};

}  // namespace device_link
