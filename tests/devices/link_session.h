// The device's side of the P2P link SDK: login, live streams, recordings and other requests. Each
// call of Receive must pass one complete message, and each call of Link::Send sends one.
#pragma once

#include <map>
#include <optional>

#include "test_devices/camera.h"

namespace test_devices {

// Logs requests in the same forms as BubbleCamera, and also as "ptz channel=C action=N P1 P2",
// "call channel=C", "hang up", "voice codec=C TEXT" and "search channels=A,B... from=FIRST
// count=MAX".
class LinkSession : public Session {
 public:
  // If numbersFrames is true, the device uses the message format for numbered frames. If the
  // camera's faults set a chunk size, a message contains at most this many bytes of a frame.
  LinkSession(CameraState& state, Link& link, bool numbersFrames)
      : Session(link), state_(state), numbersFrames_(numbersFrames) {}

  base::Clock::time_point SendDueData(base::Clock::time_point now) override;

  // These functions return complete messages, so that tests can also send unusual ones. "format"
  // must be 32 bytes long.
  static std::string MakeFrame(uint32_t kind, const MediaFrame& frame, uint32_t channel,
                               std::string_view format);
  static std::string MakeNumberedFrame(uint32_t number, std::string_view frame);
  static std::string MakeReply(uint32_t command, uint32_t id, int32_t status,
                               std::string_view payload = {});

 private:
  struct Request {
    uint32_t command;
    uint32_t id;
    std::string_view payload;
    std::string_view data;  // the data after the payload
  };

  size_t ConsumeMessage(std::string_view received) override;
  // Returns false if the request is malformed.
  bool OnRequest(const Request& request);
  void OnLogin(const Request& request, const std::string& user, const std::string& password);
  void OnSetupRequest(const Request& request, std::string_view data);
  void OnVoice(std::string_view frame);
  void OnStreamRequest(const Request& request);
  bool OnRecordingRequest(const Request& request);
  void OnSearchRequest(const Request& request, const std::vector<int>& channels);

  void SendAnswer(const Request& request, int32_t status, std::string_view payload = {});
  void SendFrame(uint32_t kind, const MediaFrame& frame, uint32_t channel, const Clip& clip);

  CameraState& state_;
  const bool numbersFrames_;
  bool loggedIn_ = false;
  std::map<uint32_t, ClipPlayer> live_;  // by channel number
  // The recording that a search has found, until the client fetches it. Each search finds exactly
  // one recording. Its description is a copy of the search condition.
  std::string foundRecord_;
  std::optional<ClipPlayer> replay_;
  uint32_t replayChannel_ = 0;
  std::map<uint32_t, uint32_t> lastNumber_;  // number of the last video frame of each channel
};

}  // namespace test_devices
