// The playback of a device's recordings: over a channel to the application that keeps them, in the
// packets of the bubble protocol, or by the connection's own protocol.
#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/gate.h"
#include "device_link/api/p2p_session.h"
#include "device_link/bubble/bubble_packet.h"
#include "ke_p2p.h"

// One playback. Any thread may call once it has started, the callback's as well. The session outlives
// it.
struct _tagPlaybackHandle : std::enable_shared_from_this<_tagPlaybackHandle> {
 public:
  _tagPlaybackHandle(P2PSession& session, device_link::RecordRange range, PlaybackData* callback,
                     void* user)
      : session_(session), callback_(callback), user_(user), range_(std::move(range)) {}

  // What callers of the ke_p2p functions know it by, as a number or in the form of a pointer.
  unsigned long handle() const { return handle_; }

  // False when the device doesn't play; Stop it then.
  bool Start(bool download) {
    return session_.recordsOverVcon() ? StartOverVcon(download) : StartByProtocol();
  }

  // 0, or -1 when it isn't in the state for it or the device can't be told.
  int Pause();
  int Continue();
  int Seek(int start, int end, int type);
  // Once it has returned, the callback isn't called any more. That may stop the playback itself.
  void Stop();

 private:
  using PacketReader = device_link::bubble::PacketReader;
  enum class State { kStarting, kPlaying, kPaused, kStopped };

  bool StartOverVcon(bool download);
  bool StartByProtocol();
  int Change(State from, State to, const char* command, device_link::bubble::PacketType packet);

  // Over the channel:
  int Send(std::string_view bytes);
  int SendStop();
  int RequestFrames();
  // By the protocol:
  int Tell(const char* command);

  // On a receive thread:
  void OnVconRecv(std::span<const uint8_t> data);
  void OnAnswer(std::span<const uint8_t> data);
  void OnFrame(const device_link::DeviceFrame& frame, int subKind, unsigned int timeSec);

  const unsigned long handle_ = NewHandle();
  P2PSession& session_;
  PlaybackData* const callback_;
  void* const user_;
  base::Gate gate_;  // in front of the callback
  std::atomic<State> state_ = State::kStarting;

  // Held until the device has been told, which has to hear of one operation after another. That never
  // waits for a callback.
  std::mutex turn_;
  // Set by Start, then guarded by turn_:
  device_link::RecordRange range_;
  const VCON_HANDLE* vcon_ = nullptr;  // null when the protocol plays
  std::string version_;                // of the device's bubble protocol

  std::promise<std::string> answer_;  // the version; empty when the device refuses
  // Used by the receive thread alone:
  bool hasAnswer_ = false;
  std::string received_;  // of the answer
  PacketReader reader_;
};

namespace device_link {

// Starts the connection's playback. Null when it has one already or the device doesn't play.
std::shared_ptr<_tagPlaybackHandle> StartPlayback(P2PSession& session, const RecordRange& range,
                                                  bool download, PlaybackData* callback,
                                                  void* user);
// Once it has returned, the callback isn't called any more.
void StopPlayback(P2PSession& session, const std::shared_ptr<_tagPlaybackHandle>& playback);

}  // namespace device_link
