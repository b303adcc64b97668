// The messages of a media channel. Each message is one datagram.
//
// Each frame is sent with its info. This is a record that describes the frame, normally an
// AV_FrameInfo (av.h).
//
// Video and sound each have an epoch. This number increases whenever the stream is reset. Receivers
// drop frames of an earlier epoch.
//
// The fields of a message, by byte offset. All numbers are little-endian.
//
//    0  u8   group: 1 for video and sound, 0 for everything else
//    1  u8   type
//    2  u16  protocol version of the sender
//    4  u32  number of the frame or message; in the answer to a log-in, the device's service type
//    8  u32  size of the frame: for video without its info, for sound with its info
//   12  u16  video: position of the block in the frame, counted in blocks of 1024 bytes
//   14  u16  size of the frame's info
//   16  u16  length of the payload; for sound without the info
//   18  u16  video: the low 16 bits of the sender's clock in ms
//   20  u32  tag: for video and sound the epoch, for a log-in its serial number, for messages
//            between applications the sender's clock in ms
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
  // Control group. The client sends these messages unless noted otherwise.
  AV_PKT_LOGIN = 0,
  AV_PKT_LOGIN_RESP = 1,  // the answer to a log-in, for clients with protocol version 0 or 1
  // Requests lost frames of unreliable sound (AV_PKT_AUDIO). Payload: the u32 numbers of the
  // frames.
  AV_PKT_AUDIO_RESEND_REQ = 5,
  // Requests lost blocks of a video frame. Payload: u32 frame number, u32 client's clock in ms, u16
  // number of blocks, then the u16 position of each block. With 0 blocks, the complete frame is
  // requested.
  AV_PKT_VIDEO_RESEND_REQ = 7,
  // Acknowledges a complete video frame. Payload: u32 frame number, u32 client's clock in ms.
  AV_PKT_VIDEO_DONE = 8,
  // A message between the libraries on both sides. It has the same format as AV_PKT_IOCTRL, but its
  // number has only 8 bits.
  AV_PKT_INNER_IOCTRL = 16,
  // Sent by the device. Confirms AV_PKT_INNER_IOCTRL by returning its header without the payload.
  AV_PKT_INNER_IOCTRL_ACK = 17,
  // Sent by the device. The client drops its unread video, sound or both, and a new epoch begins.
  // Payload: u32 MediaKind, u32 video epoch, u32 sound epoch.
  AV_PKT_RESET = 18,
  // The client's answer to AV_PKT_RESET. Payload: the three numbers of AV_PKT_RESET, then the u32
  // number of the next video frame and the u32 number of the next sound frame.
  AV_PKT_RESET_ACK = 19,
  AV_PKT_LOGIN_RESP2 = 20,  // the answer to a log-in, for clients with protocol version 2 or later
  // Requests lost frames of reliable sound (AV_PKT_AUDIO2). Payload: the u32 numbers of the frames.
  AV_PKT_AUDIO_RESEND_REQ2 = 22,
  // Acknowledges a frame of reliable sound. Payload: u32 frame number, u32 client's clock in ms.
  AV_PKT_AUDIO_DONE = 23,
  // A message from one application to the other. Both sides can send it. Payload: u32 type, then up
  // to kMaxIOCtrlData bytes.
  AV_PKT_IOCTRL = 112,
  AV_PKT_IOCTRL_ACK = 113,  // confirms AV_PKT_IOCTRL by returning its header without the payload

  // Media group. Only the device sends these messages.
  AV_PKT_VIDEO = 3,
  AV_PKT_AUDIO = 4,
  AV_PKT_AUDIO_RESENT = 5,
  AV_PKT_VIDEO_RESENT = 6,
  AV_PKT_VIDEO_DONE_ACK = 9,  // confirms AV_PKT_VIDEO_DONE and repeats its payload
  AV_PKT_VIDEO_LOST = 10,     // payload: u32 number of a frame that can't be resent any more
  AV_PKT_AUDIO2 = 21,         // reliable sound: stored until the client has acknowledged it
  AV_PKT_AUDIO2_RESENT = 22,
  AV_PKT_AUDIO_DONE_ACK = 24,  // confirms AV_PKT_AUDIO_DONE and repeats its payload
  AV_PKT_AUDIO_LOST = 25,      // payload: u32 number of a frame that can't be resent any more
};

enum MediaKind : uint32_t { kVideo = 0, kAudio = 1, kVideoAndAudio = 2 };

// The types of messages that the libraries on both sides exchange over a media channel.
// Applications use the types from kFirstApplicationType on.
enum InternalIOCtrl : uint32_t {
  kServerStatistics = 1,
  kClientStatistics = 2,
  // Makes the device drop the video that the client hasn't acknowledged. Data: u32 new video epoch,
  // u32 number of the next frame.
  kCleanVideo = 187,
  kSendDelay = 255,  // data: u16 pause between datagrams in ms
  kFirstApplicationType = 256,
};

// The version of this protocol. Each message contains the sender's version, so a client learns the
// device's version only from the answer to its log-in. These versions have added something that the
// peer must know about:
//   2  AV_PKT_LOGIN_RESP2 and the list of supported message types
//   3  log-ins with long accounts and passwords (kLoginFieldSize)
//   4  serial numbers of log-ins, and the epoch in kCleanVideo
//   5  reliable sound and statistics
//   6  the number of the next frame in kCleanVideo
//   7  the times in video messages and in AV_PKT_VIDEO_DONE, which measure the round trip
//   8  sound inside the video stream
constexpr uint16_t kAvVersion = 8;
constexpr size_t kAvHeaderSize = 24;
constexpr size_t kMaxIOCtrlData = 1020;
// Video frames are sent in blocks of this size. The last block of a frame may be shorter.
constexpr size_t kVideoBlockSize = 1024;
// The maximum size of a frame in bytes, including its info.
constexpr size_t kMaxVideoFrameSize = kVideoBlockSize * 0x10000;
constexpr size_t kMaxSoundFrameSize = 1280;
// Sound frames can also be sent inside the video stream. There, the info that describes a sound
// frame begins with this number.
constexpr uint32_t kSoundInVideoTag = 0x4155444F;

// The header of a message. The table at the top of this file describes its fields.
struct AvHeader {
  uint8_t group = kControl;
  uint8_t type = 0;
  uint16_t version = kAvVersion;
  uint32_t number = 0;
  uint32_t frameSize = 0;
  uint16_t blockPosition = 0;
  uint16_t infoSize = 0;
  uint16_t length = 0;
  uint16_t timeLow = 0;
  uint32_t tag = 0;
};

struct AvMessage : AvHeader {
  std::span<const uint8_t> payload;  // all bytes after the header

  // Returns the 32-bit number at this offset in the payload, or 0 if the payload is too short.
  uint32_t ReadPayloadWord(size_t offset) const;
};

// Messages to be sent, in the order of sending.
using Outbox = std::vector<std::string>;

// Reads a datagram. Returns nullopt if it is shorter than its header says.
std::optional<AvMessage> ReadAvMessage(std::span<const uint8_t> datagram);

std::string MakeAvMessage(const AvHeader& header, std::string_view payload);
// Writes a message with a payload of 32-bit numbers. Sets the header's length field to the
// payload's size.
std::string MakeAvMessage(AvHeader header, std::initializer_list<uint32_t> payload);
// These functions each change one header field of a complete message, so that it can be sent again.
void SetTagField(std::string& message, uint32_t tag);
void SetTimeField(std::string& message, uint16_t clockMs);
void SetTypeField(std::string& message, AvType type);

// Returns the time that is written into messages, in ms. This clock starts at the wall clock's
// time, but doesn't jump when the wall clock is changed.
uint32_t GetCurrentTimestampMs();

struct AvLoginRequest {
  uint32_t serial = 0;  // stays the same when the request is repeated
  std::string account;
  std::string password;
  bool wantsLostVideoResent = false;  // asks the device to resend lost video
  // Only ReadLoginRequest sets these members:
  uint16_t version = 0;
  bool supportsReset = false;  // whether the client understands AV_PKT_RESET
};
// The size in bytes of the account field and of the password field in a log-in request. Old devices
// need the shorter fields.
constexpr size_t kLoginFieldSize = 257;
constexpr size_t kOldLoginFieldSize = 16;
std::string MakeLoginRequest(const AvLoginRequest& login, size_t fieldSize);
std::optional<AvLoginRequest> ReadLoginRequest(const AvMessage& message);

// The result in a device's answer to a log-in. Every value except kAccepted is a refusal.
enum AvLoginResult : uint8_t { kAccepted = 0, kBadAccount = 3 };
struct AvLoginAnswer {
  uint32_t serial = 0;  // the request's serial number; 0 if the device doesn't return it
  uint32_t serviceType = 0;
  uint8_t result = kAccepted;
  bool resends = false;  // whether the device resends lost video
};
std::string MakeLoginAnswer(const AvLoginAnswer& answer, uint16_t clientVersion);
std::optional<AvLoginAnswer> ReadLoginAnswer(const AvMessage& message);

std::string MakeIOCtrlMessage(AvType avType, uint32_t messageNumber, uint32_t ioCtrlType,
                              std::span<const uint8_t> data);
// Writes the answer to an AV_PKT_IOCTRL or AV_PKT_INNER_IOCTRL message. The answer repeats the time
// of sending, so that the sender can measure the round trip.
std::string WriteIOCtrlAnswer(std::span<const uint8_t> request, AvType type);

}  // namespace uidl
