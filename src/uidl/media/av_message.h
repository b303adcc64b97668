// The messages of a media channel, each a datagram of its own. All numbers are little-endian:
//
//    0  u8   group: 1 for pictures and sound, 0 for everything else
//    1  u8   type
//    2  u16  version of the sender's protocol
//    4  u32  number of the frame or message
//    8  u32  size of the frame: pictures without their information, sound with it
//   12  u16  position of a picture's block
//   14  u16  size of the frame's information
//   16  u16  length of the payload; of sound without the information
//   18  u16  pictures: the sender's clock
//   20  u32  tag: the epoch of pictures and sound; of messages the sender's clock; of a log-in its
//            serial number
//   24       payload
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace uidl {

enum AvGroup : uint8_t { kControl = 0, kMedia = 1 };

enum AvType : uint8_t {
  // Of the control group, from the client unless said:
  AV_PKT_LOGIN = 0,
  AV_PKT_LOGIN_RESP = 1,  // the device's, to old clients
  AV_PKT_AUDIO_RESEND_REQ = 5,
  AV_PKT_VIDEO_RESEND_REQ = 7,    // u32 frame, u32 clock, u16 count, u16 positions; none: the frame
  AV_PKT_VIDEO_DONE = 8,          // u32 frame, u32 clock
  AV_PKT_INNER_IOCTRL = 16,       // like AV_PKT_IOCTRL; the number has 8 bits
  AV_PKT_INNER_IOCTRL_ACK = 17,   // the device's
  AV_PKT_RESET = 18,              // the device's: u32 AvKind, u32 epochs of video and audio
  AV_PKT_RESET_ACK = 19,          // the same, then u32 the next frames of each
  AV_PKT_LOGIN_RESP2 = 20,        // the device's
  AV_PKT_AUDIO_RESEND_REQ2 = 22,  // for reliable sound
  AV_PKT_AUDIO_DONE = 23,         // u32 frame, u32 clock
  AV_PKT_IOCTRL = 112,            // either side's: u32 type, then up to kLongestIOCtrl bytes
  AV_PKT_IOCTRL_ACK = 113,        // either side's

  // Of the media group, from the device:
  AV_PKT_VIDEO = 3,
  AV_PKT_AUDIO = 4,
  AV_PKT_AUDIO_RESENT = 5,
  AV_PKT_VIDEO_RESENT = 6,
  AV_PKT_VIDEO_DONE_ACK = 9,  // what AV_PKT_VIDEO_DONE had
  AV_PKT_VIDEO_LOST = 10,     // u32 frame: it isn't kept any more
  AV_PKT_AUDIO2 = 21,         // reliable sound
  AV_PKT_AUDIO2_RESENT = 22,
  AV_PKT_AUDIO_DONE_ACK = 24,
  AV_PKT_AUDIO_LOST = 25,
};

enum AvKind : uint32_t { kVideo = 0, kAudio = 1, kVideoAndAudio = 2 };

// Messages of lower types are the kit's own.
enum InnerIOCtrl : uint32_t {
  kServerStatistics = 1,
  kClientStatistics = 2,
  kCleanVideo = 187,  // u32 new epoch, u32 the frame to go on with
  kSendDelay = 255,   // u16 ms
  kFirstOfApplications = 256,
};

constexpr uint16_t kAvVersion = 8;
constexpr size_t kAvHeadSize = 24;
constexpr size_t kLongestIOCtrl = 1020;
constexpr size_t kBlockSize = 1024;                     // of pictures; the last one may be shorter
constexpr size_t kLargestVideo = kBlockSize * 0x10000;  // with its information
constexpr size_t kLargestSound = 1280;                  // with its information
constexpr uint32_t kSoundTag = 0x4155444F;  // begins the information of sound among the pictures

struct AvHead {
  uint8_t group = kControl;
  uint8_t type = 0;
  uint16_t version = kAvVersion;
  uint32_t number = 0;
  uint32_t frameSize = 0;
  uint16_t position = 0;
  uint16_t infoSize = 0;
  uint16_t length = 0;
  uint16_t timeLow = 0;
  uint32_t tag = 0;
};

struct AvMessage : AvHead {
  std::span<const uint8_t> payload;  // to the end of the datagram

  // A number of the payload; 0 behind its end.
  uint32_t Word(size_t at) const;
};

// What is to be sent, in this order.
using Outbox = std::vector<std::string>;

// Nothing for what isn't whole.
std::optional<AvMessage> ReadAvMessage(std::span<const uint8_t> datagram);

std::string WriteAvMessage(const AvHead& head, std::string_view payload);
// Sets the length.
std::string WriteAvMessage(AvHead head, std::initializer_list<uint32_t> payload);
// A clock or time that a message got when it was written.
void SetTag(std::string& message, uint32_t tag);
void SetTimeLow(std::string& message, uint16_t time);
void SetType(std::string& message, AvType type);

// Milliseconds as messages have them: those of the wall clock, without its jumps.
uint32_t AvClock();

struct AvLogin {
  uint32_t serial = 0;  // tells a new log-in from one that is repeated
  std::string account;
  std::string password;
  bool wantsResending = false;
  // Set by the reader:
  uint16_t version = 0;
  bool knowsResets = false;  // understands AV_PKT_RESET
};
// Fields for account and password have 257 bytes, at old devices 16.
constexpr size_t kLoginField = 257;
constexpr size_t kOldLoginField = 16;
std::string WriteLogin(const AvLogin& login, size_t fieldSize);
std::optional<AvLogin> ReadLogin(const AvMessage& message);

enum AvLoginResult : uint8_t { kAccepted = 0, kBadAccount = 3 };  // others refuse, too
struct AvLoginAnswer {
  uint32_t serial = 0;  // the log-in's; 0 from devices that don't tell
  uint32_t serviceType = 0;
  uint8_t result = kAccepted;
  bool resends = false;  // what gets lost
};
std::string WriteLoginAnswer(const AvLoginAnswer& answer, uint16_t clientVersion);
std::optional<AvLoginAnswer> ReadLoginAnswer(const AvMessage& message);

std::string WriteIOCtrl(AvType type, uint32_t number, uint32_t ioType,
                        std::span<const uint8_t> data);
// The request as it came is what tells its sender the round trip.
std::string WriteIOCtrlAnswer(std::span<const uint8_t> request, AvType type);

}  // namespace uidl
