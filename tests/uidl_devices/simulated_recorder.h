// A simulated recorder. It uses the classes with which the library uidl implements devices. Each of
// its cameras sends a test clip as live video. The recorder has one recording, which it sends over
// kPlaybackChannel, a channel that no camera uses.
#pragma once

#include <condition_variable>
#include <map>
#include <thread>

#include "test_devices/clip.h"
#include "uidl/device/session_acceptor.h"
#include "uidl/media/av_server.h"

class SimulatedRecorder {
 public:
  static constexpr char kUid[] = "RECORDERDEVICE000001";
  static constexpr int kChannels = 2;
  static constexpr int kPlaybackChannel = 9;  // the session's channel for recordings
  // The start of the only recording: 2023-11-14 22:13:20.
  static constexpr int kRecordingStart = 1'700'000'000;

  SimulatedRecorder();
  ~SimulatedRecorder();

  // Returns the port at which the recorder receives searches.
  uint16_t searchPort() const { return endpoint_->lanSearchPort(); }
  // Makes the clients of this process search at this recorder's port.
  void MakeClientsSearchHere() const;
  // Returns the types of all messages from clients, in order.
  std::vector<uint32_t> RequestTypes() const;
  // Returns whether a client has logged in to watch the recording.
  bool hasPlaybackViewer() const { return hasPlaybackViewer_; }
  // Waits until clients have ended all playbacks. Returns false after a minute.
  bool WaitUntilNothingPlays();

 private:
  using ServerPointer = std::shared_ptr<uidl::AvServer>;

  void AcceptClients();
  void ServeChannel(const std::shared_ptr<uidl::Link>& session, int channel);
  void AnswerRequest(const std::shared_ptr<uidl::Link>& session, const ServerPointer& server,
                     const uidl::IOCtrl& request);
  void StartPlayback(const std::shared_ptr<uidl::Link>& session);
  void EndPlayback(const uidl::Link& session);
  void PlayClip(const ServerPointer& server, bool isRecording, const std::atomic<bool>& isPlaying);

  const test_devices::ClipPointer clip_ = test_devices::MakeClip();
  const std::shared_ptr<uidl::Endpoint> endpoint_;
  uidl::RegisteredHandler<uidl::SessionAcceptor> acceptor_;
  std::atomic<bool> stop_ = false;
  std::atomic<bool> hasPlaybackViewer_ = false;

  mutable std::mutex mutex_;
  std::condition_variable playbackEnded_;
  // Guarded by mutex_:
  std::vector<uint32_t> requests_;
  std::vector<std::thread> threads_;
  std::vector<ServerPointer> servers_;
  std::map<const uidl::Link*, ServerPointer> playbackServers_;  // one for each session

  std::thread thread_;
};
