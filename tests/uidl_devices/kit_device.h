// A recorder made of the kit's own device side: its channels show a test clip, and it has a recording
// that it plays on a further channel of the session.
#pragma once

#include <condition_variable>
#include <map>
#include <thread>

#include "test_devices/clip.h"
#include "uidl/device/intake.h"
#include "uidl/media/av_server.h"

class KitDevice {
 public:
  static constexpr char kUid[] = "RECORDERDEVICE000001";
  static constexpr int kChannels = 2;
  static constexpr int kPlaybackChannel = 9;  // of the session
  // Of the only recording: 2023-11-14 22:13:20.
  static constexpr int kRecordingStart = 1'700'000'000;

  KitDevice();
  ~KitDevice();

  // Where it hears clients who search.
  uint16_t searchPort() const { return kit_->searchPort(); }
  // Has the clients of this process search here.
  void Announce() const;
  // The types of the messages that clients sent, in their order.
  std::vector<uint32_t> Requests() const;
  // Whether a client has logged in to see the recording.
  bool hasViewer() const { return hasViewer_; }
  // Until clients have ended every playback that they had asked for.
  bool WaitUntilNothingPlays();

 private:
  using Server = std::shared_ptr<uidl::AvServer>;

  void Run();
  void Serve(const std::shared_ptr<uidl::Link>& session, int channel);
  void Answer(const std::shared_ptr<uidl::Link>& session, const Server& server,
              const uidl::IOCtrl& request);
  void StartPlayback(const std::shared_ptr<uidl::Link>& session);
  void EndPlayback(const uidl::Link& session);
  void Play(const Server& server, bool isRecording, const std::atomic<bool>& shows);

  const test_devices::ClipPointer clip_ = test_devices::MakeClip();
  const std::shared_ptr<uidl::Kit> kit_;
  uidl::Joined<uidl::Intake> intake_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> hasViewer_ = false;

  mutable std::mutex mutex_;
  std::condition_variable playbackEnded_;
  // Guarded by mutex_:
  std::vector<uint32_t> requests_;
  std::vector<std::thread> threads_;
  std::vector<Server> servers_;
  std::map<const uidl::Link*, Server> players_;  // by their sessions

  std::thread thread_;
};
