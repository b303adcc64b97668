#include "uidl/device/sleep_messages.h"

namespace uidl {
namespace {

constexpr std::string_view kWakeUpWord = "WakeUpMsg!!!";

}  // namespace

Message MakeSleepingDeviceKeepAlive(const std::string& uid, uint32_t serial) {
  Message message(MSG_SLEEPING_DEVICE, kFromDeviceToServer, 40);
  message.SetText(16, uid);
  message.SetNumber32(36, serial);
  return message;
}

std::string MakeSleepingLoginPacket(Message login) {
  constexpr size_t kSleepFlagAt = 220;
  login.SetByte(kSleepFlagAt, login.Byte(kSleepFlagAt) | 1);
  return login.Scrambled();
}

// The network card compares only the last 16 bytes, which contain the end of the uid and
// kWakeUpWord.
std::string MakeWakeUpPattern(const std::string& uid) {
  constexpr size_t kCompared = 16;
  std::string message = MakeWakeUpMessage(uid).Scrambled();
  return std::string(message.size() - kCompared, '\0') + message.substr(message.size() - kCompared);
}

Message MakeWakeUpMessage(const std::string& uid) {
  Message message(MSG_WAKEUP, kToServer, 48);
  message.SetText(16, uid);
  message.SetText(36, kWakeUpWord);
  return message;
}

}  // namespace uidl
