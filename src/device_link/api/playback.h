// Plays recordings that are stored on a device. Most connections open a vcon to the program on the
// device that stores the recordings. Connections over a WebSocket relay use the protocol's own
// playback command instead.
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

// One playback. After StartPlaying has been called, all functions may be called from any thread,
// even inside the playback's callback. The session must exist longer than the playback.
struct _tagPlaybackHandle : std::enable_shared_from_this<_tagPlaybackHandle> {
 public:
  _tagPlaybackHandle(P2PSession& session, device_link::RecordRange range, PlaybackData* callback,
                     void* user)
      : session_(session), callback_(callback), user_(user), range_(std::move(range)) {}

  // Returns the number by which applications identify this playback. The functions of ke_p2p.h
  // return it in the form of a pointer.
  unsigned long handle() const { return handle_; }

  // Starts the playback. Returns false if the device doesn't play the recordings. Even then, Stop
  // must be called.
  bool StartPlaying(bool atFullSpeed) {
    return session_.recordsOverVcon() ? StartPlayingOverVcon(atFullSpeed)
                                      : StartPlayingWithReplayCommand();
  }

  // These functions return 0, or -1 if the playback is in the wrong state or the request can't be
  // sent.
  int PausePlayback();
  int Continue();
  int SeekToRange(int startTime, int endTime, int recordTypes);
  // Stops the playback. After this returns, the callback isn't called any more. The callback itself
  // may call this function.
  void Stop();

 private:
  using PacketReader = device_link::bubble::PacketReader;
  enum class State { kStarting, kPlaying, kPaused, kStopped };

  bool StartPlayingOverVcon(bool atFullSpeed);
  bool StartPlayingWithReplayCommand();
  // Tells the device to change the state: sends vconPacket over the vcon or, if there is no vcon,
  // replayCommand.
  int ChangePlaybackState(State from, State to, const char* replayCommand,
                          device_link::bubble::PacketType vconPacket);

  // Used if the recordings are played over a vcon, a data channel to a program on the device:
  int SendOverVcon(std::string_view bytes);
  int SendStopPacket();
  int RequestFrames();
  // Used if the recordings are played with the protocol's own playback command:
  int SendReplayCommand(const char* command);

  // These functions are called on a receive thread:
  void OnVconRecv(std::span<const uint8_t> data);
  void ReadPlaybackStartAnswer(std::span<const uint8_t> data);
  void OnFrame(const device_link::DeviceFrame& frame, int subKind, unsigned int timeSec);

  const unsigned long handle_ = MakeUniqueHandle();
  P2PSession& session_;
  PlaybackData* const callback_;
  void* const user_;
  // Closed when the playback is stopped. Afterwards, callback_ isn't called any more.
  base::Gate callbackGate_;
  std::atomic<State> state_ = State::kStarting;

  // Locked while a request is sent, so that the device receives all requests in the right order.
  // Not locked while a thread waits for a callback, because the callback may send requests, too.
  std::mutex requestMutex_;
  // Set when the playback starts, afterwards guarded by requestMutex_:
  device_link::RecordRange range_;
  const VCON_HANDLE* vcon_ = nullptr;  // null if the protocol's own playback command is used
  std::string bubbleVersion_;          // "1.0" or "1.1"; determines the format of the requests

  // Receives the version of the bubble protocol from the device's answer, or an empty string if the
  // device refuses to play.
  std::promise<std::string> versionPromise_;
  // Used only by the receive thread:
  bool hasStartAnswer_ = false;
  std::string startAnswer_;  // the part of the answer that has arrived
  PacketReader reader_;
};

namespace device_link {

// Starts a playback. Returns null if the device doesn't play the recordings, or if the connection
// already has a playback.
std::shared_ptr<_tagPlaybackHandle> StartPlayback(P2PSession& session, const RecordRange& range,
                                                  bool atFullSpeed, PlaybackData* callback,
                                                  void* user);
// Stops a playback. After this returns, its callback isn't called any more.
void StopPlayback(P2PSession& session, const std::shared_ptr<_tagPlaybackHandle>& playback);

}  // namespace device_link
