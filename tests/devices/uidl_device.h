// A simulated device with a 20-character id, which clients on this machine find and connect to. It
// has one session at a time, with 32 channels for datagrams:
//
//   UidlDevice device([&](uint8_t channel, std::string_view message) {
//     device.Send(channel, "an answer");
//   });
//   device.MakeClientsSearchHere();  // before this process connects for the first time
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

  // Receives the messages of all channels, on the device's thread.
  using OnMessage = std::function<void(uint8_t channel, std::string_view message)>;

  explicit UidlDevice(OnMessage onMessage = {}, uint16_t port = 0);  // 0: any free port
  ~UidlDevice();

  // Changes the settings so that the clients in this process search for devices at this device's
  // port.
  void MakeClientsSearchHere() const;
  uint16_t port() const { return socket_.port(); }

  // May be called from any thread, but only after a session has begun.
  void Send(uint8_t channel, std::string_view message);
  // Ends the session.
  void Close();
  // From now on, the device ignores all messages and sends nothing.
  void StopResponding() { hasStoppedResponding_ = true; }
  // From now on, the device acts like an older one, which identifies sessions by only 16 bits of
  // their ids.
  void ActAsOldVersion() { isOld_ = true; }
  // From now on, messages don't contain the short id of their session.
  void OmitSessionId() { omitsSessionId_ = true; }
  // From now on, the device ignores datagrams from this port.
  void BlockPort(uint16_t port) { blockedPort_ = port; }
  // From now on, the device answers that it can't accept another session.
  void RefuseSessions() { refusesSessions_ = true; }

  // Returns the commands of all received messages in their order. A command that is repeated
  // immediately is returned only once. kMalformed stands for a datagram that isn't a valid message.
  std::vector<int> GetReceivedCommands();
  // Waits until a message with this command has arrived. Returns false if that takes too long.
  bool WaitForCommand(int command);

 private:
  void RunThread();
  void OnDatagram(const std::string& message, const sockaddr_in& from);
  void OnSearchMessage(const std::string& message, const sockaddr_in& from);
  std::string GetShortId() const;  // called while mutex_ is locked
  void SendSessionMessage(int command);
  void SendPunchMessage(int command, const std::string& id, const sockaddr_in& to);
  void StartSession(const std::string& id, const sockaddr_in& client);
  void SendMessage(std::string message, const sockaddr_in& to);

  const OnMessage onMessage_;
  base::UdpSocket socket_;
  std::atomic<bool> hasStoppedResponding_ = false;
  std::atomic<bool> refusesSessions_ = false;
  std::atomic<bool> isOld_ = false;
  std::atomic<bool> omitsSessionId_ = false;
  std::atomic<uint16_t> blockedPort_ = 0;

  std::mutex mutex_;
  std::condition_variable added_;
  // Guarded by mutex_:
  std::string sessionId_;  // 8 bytes, or 2 if the device acts as an older one; empty: no session
  sockaddr_in client_{};
  uint16_t sequence_ = 0;
  std::vector<int> commands_;

  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace test_devices
