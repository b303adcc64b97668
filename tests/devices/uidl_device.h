// A device with a 20-character id that clients on this machine find and connect to. It has one
// session at a time, with 32 channels for datagrams:
//
//   UidlDevice device([&](uint8_t channel, std::string_view message) {
//     device.Send(channel, "an answer");
//   });
//   device.Announce();                            // before the first connect of the process
//   auto [result, session] = uidl::Connect(UidlDevice::kUid, stop);
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/udp.h"

namespace test_devices {

class UidlDevice {
 public:
  static constexpr char kUid[] = "SIMDEVICE00000000001";
  static constexpr char kName[] = "Simulated device";
  static constexpr int kMalformed = -1;

  // Gets what comes on a channel, on the device's thread.
  using OnMessage = std::function<void(uint8_t channel, std::string_view message)>;

  explicit UidlDevice(OnMessage onMessage = {}, uint16_t port = 0);  // 0: a free one
  ~UidlDevice();

  // Has the clients of this process search here.
  void Announce() const;
  uint16_t port() const { return socket_.port(); }

  // Any thread may call. The session must have begun.
  void Send(uint8_t channel, std::string_view message);
  // Ends the session.
  void Close();
  // From now on it neither hears nor says anything.
  void FallSilent() { isSilent_ = true; }
  // It is an older one, which knows sessions by 16 bits of their ids.
  void BecomeOld() { isOld_ = true; }
  // Its messages don't say which session they are for.
  void HideId() { hidesId_ = true; }
  // Nothing from this port reaches it.
  void ShutOut(uint16_t port) { shutOut_ = port; }
  // It answers that all its sessions are taken.
  void RefuseSessions() { refuses_ = true; }

  // The commands that have come, in their order; those that repeat themselves once. kMalformed
  // stands for what wasn't a message.
  std::vector<int> Commands();
  // Waits for a message with this command.
  bool WaitForCommand(int command);

 private:
  void Run();
  void OnDatagram(const std::string& message, const sockaddr_in& from);
  void OnSearch(const std::string& message, const sockaddr_in& from);
  std::string ShortId() const;  // with mutex_ held
  void SendNotice(int command);
  void Knock(int command, const std::string& id, const sockaddr_in& to);
  void BeginSession(const std::string& id, const sockaddr_in& client);
  void SendMessage(std::string message, const sockaddr_in& to);

  const OnMessage onMessage_;
  base::UdpSocket socket_;
  std::atomic<bool> isSilent_ = false;
  std::atomic<bool> refuses_ = false;
  std::atomic<bool> isOld_ = false;
  std::atomic<bool> hidesId_ = false;
  std::atomic<uint16_t> shutOut_ = 0;

  std::mutex mutex_;
  std::condition_variable added_;
  // Guarded by mutex_:
  std::string sessionId_;  // 8 bytes, of an older device 2; empty: no session
  sockaddr_in client_{};
  uint16_t sequence_ = 0;
  std::vector<int> commands_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace test_devices
