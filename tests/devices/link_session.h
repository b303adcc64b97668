// The device's side of what goes over a link of the P2P link SDK: log-in, live streams, recordings
// and requests. A message of the link is one Send or Receive.
#pragma once

#include <map>
#include <optional>

#include "test_devices/camera.h"

namespace test_devices {

// Its requests read as those of BubbleCamera, "ptz channel=C action=N P1 P2", "call channel=C",
// "hang up", "voice codec=C TEXT", and "search channels=A,B... from=FIRST count=MOST".
class LinkSession : public Session {
 public:
  // Devices that number their frames send them in another form. The size of the faults' pieces is
  // the most that a message has of a frame.
  LinkSession(CameraState& state, Link& link, bool numbersFrames)
      : Session(link), state_(state), numbersFrames_(numbersFrames) {}

  base::Clock::time_point OnTime(base::Clock::time_point now) override;

  // The complete messages, for tests that send them as they like. The form is 32 bytes long.
  static std::string Frame(uint32_t kind, const MediaFrame& frame, uint32_t channel,
                           std::string_view form);
  static std::string Numbered(uint32_t number, std::string_view frame);
  static std::string Reply(uint32_t command, uint32_t id, int32_t status,
                           std::string_view payload = {});

 private:
  struct Request {
    uint32_t command;
    uint32_t id;
    std::string_view payload;
    std::string_view data;  // what follows the payload
  };

  size_t OnMessage(std::string_view received) override;
  // False when the request isn't shaped as it should be.
  bool OnRequest(const Request& request);
  void OnLogin(const Request& request, const std::string& user, const std::string& password);
  void OnSetup(const Request& request, std::string_view data);
  void OnVoice(std::string_view frame);
  void OnStreamRequest(const Request& request);
  bool OnRecordingRequest(const Request& request);
  void OnSearch(const Request& request, const std::vector<int>& channels);

  void Answer(const Request& request, int32_t status, std::string_view payload = {});
  void SendFrame(uint32_t kind, const MediaFrame& frame, uint32_t channel, const Clip& clip);

  CameraState& state_;
  const bool numbersFrames_;
  bool loggedIn_ = false;
  std::map<uint32_t, ClipPlayer> live_;  // by channel
  std::string found_;                    // the record of the search by conditions
  std::optional<ClipPlayer> replay_;
  uint32_t replayChannel_ = 0;
  std::map<uint32_t, uint32_t> lastNumber_;  // of each channel's video
};

}  // namespace test_devices
