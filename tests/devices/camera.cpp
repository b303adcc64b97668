/*
 * Provides what the simulated cameras share, whichever protocol they speak. The TCP server calls a
 * factory to get a session for a connection, and the sessions of a camera work on one CameraState,
 * which checks logins, finds clips and recordings, and makes the players. Stream lookups go
 * through GetStreams, so a fault that reorders streams affects live video and replay alike. Test
 * threads read the request log under its mutex, while changes to the faults run on the server's
 * thread.
 */
#include "test_devices/camera.h"

#include <algorithm>
#include <iterator>

#include "test_devices/bubble_session.h"
#include "test_devices/relay_session.h"
#include "test_devices/soup_session.h"

namespace test_devices {

Streams GetTestStreams() {
  static const Streams streams = [] {
    test_support::VideoOptions sub;
    sub.width = 160;
    sub.height = 120;
    return Streams{MakeClip(), MakeClip(test_support::PaintTestPicture, sub)};
  }();
  return streams;
}

void RequestLog::Add(std::string request) {
  {
    const std::lock_guard lock(mutex_);
    requests_.push_back(std::move(request));
  }
  // The lock is released first, so a woken waiter doesn't block on the mutex at once.
  added_.notify_all();
}

std::vector<std::string> RequestLog::GetAll() const {
  const std::lock_guard lock(mutex_);
  return requests_;
}

bool RequestLog::WaitForRequest(std::string_view text, int count,
                                base::milliseconds timeout) const {
  std::unique_lock lock(mutex_);
  // Counts over the whole log, so requests that arrived before the call count too. The text may
  // match anywhere: "channel=1" also finds "channel=10".
  return added_.wait_for(lock, timeout, [&] {
    return std::ranges::count_if(requests_, [&](const std::string& request) {
             return request.find(text) != std::string::npos;
           }) >= count;
  });
}

bool CameraState::IsLoginValid(std::string_view user, std::string_view password) const {
  return !faults.refusesLogin && user == options.user && password == options.password;
}

Streams CameraState::GetStreams(int channel) const {
  if (channel < 0 || channel >= static_cast<int>(options.channels.size())) return {};
  // Works on a copy, so the configured order returns once the fault is switched off.
  Streams streams = options.channels[channel];
  if (faults.reversesStreams) std::ranges::reverse(streams);
  return streams;
}

ClipPointer CameraState::FindClip(int channel, int stream) const {
  const Streams streams = GetStreams(channel);
  if (stream < 0 || stream >= static_cast<int>(streams.size())) return nullptr;
  return streams[stream];
}

ClipPlayer CameraState::PlayLive(int channel, const ClipPointer& clip) const {
  // Looks up the command at each call, so a PTZ command that starts or stops during playback still
  // takes effect. The function keeps "this", so the state must outlive the player.
  return ClipPlayer::PlayLive(clip, options.liveSpeed, [this, channel, clip] {
    const auto command = ptzCommands.find(channel);
    return options.chooseClip && command != ptzCommands.end()
               ? options.chooseClip(clip, command->second)
               : clip;
  });
}

std::vector<Recording> CameraState::FindRecordings(const std::vector<int>& channels, uint32_t types,
                                                   int64_t start, int64_t end) const {
  std::vector<Recording> found;
  std::ranges::copy_if(
      options.recordings, std::back_inserter(found), [&](const Recording& recording) {
        // Ranges that only touch don't overlap: a recording from 100 to 200 is not found by a
        // search from 200 to 300.
        return std::ranges::find(channels, recording.channel) != channels.end() &&
               (recording.type & types) != 0 && recording.start < end && recording.end > start;
      });
  return found;
}

void CameraState::PlayRecordings(std::optional<ClipPlayer>& player,
                                 const std::vector<int>& channels, uint32_t types, int64_t start,
                                 int64_t end) const {
  // Any earlier replay ends here, even if the new request names an unknown channel.
  player.reset();
  const ClipPointer clip = channels.empty() ? nullptr : FindClip(channels[0], 0);
  if (!clip) return;
  std::vector<ClipPlayer::Span> spans;
  for (const Recording& recording : FindRecordings({channels[0]}, types, start, end)) {
    // Cuts each recording to the requested time and converts seconds to milliseconds. For a
    // recording from 100 to 200 and a request from 150 to 300, the span starts at 150000 and lasts
    // 50000.
    const int64_t from = std::max(start, recording.start);
    spans.push_back({from * 1000, (std::min(end, recording.end) - from) * 1000});
  }
  player.emplace(clip, std::move(spans), options.replaySpeed);
}

// The server reads its port from state_, because "options" has already been moved from. This needs
// state_ to be declared before server_.
SimulatedCamera::SimulatedCamera(CameraOptions options, MakeSession makeSession)
    : state_{std::move(options)},
      server_(state_.options.port, [this, makeSession = std::move(makeSession)](Link& link) {
        if (state_.options.maxLinks > 0 && server_.CountOpenLinks() >= state_.options.maxLinks) {
          state_.requests.Add("refused a link");
          link.Close();
        }
        return makeSession(state_, link);
      }) {}

void SimulatedCamera::SetFaults(const Faults& faults) {
  server_.SetChunks(faults.chunks);
  // Sessions read the faults without a lock, so the assignment has to run on their thread.
  server_.RunOnServerThread([&] { state_.faults = faults; });
}

void SimulatedCamera::SendLiveFrame(int type, std::string_view data) {
  const MediaFrame frame{type, data, static_cast<int64_t>(base::WallClockMs())};
  server_.ForEachLink([&](Link&, Session& session) { session.SendLiveFrame(frame); });
}

void SimulatedCamera::SendBytes(std::string_view bytes) {
  server_.ForEachLink([&](Link& link, Session&) { link.Send(bytes); });
}

// The session keeps a reference to the camera's state, so it must not outlive the camera.
BubbleCamera::BubbleCamera(CameraOptions options)
    : SimulatedCamera(std::move(options), [](CameraState& state, Link& link) {
        return std::make_unique<BubbleSession>(state, link);
      }) {}

SoupCamera::SoupCamera(CameraOptions options)
    : SimulatedCamera(std::move(options), [](CameraState& state, Link& link) {
        return std::make_unique<SoupSession>(state, link);
      }) {}

RelayCamera::RelayCamera(CameraOptions options)
    : SimulatedCamera(std::move(options), [](CameraState& state, Link& link) {
        return std::make_unique<RelaySession>(state, link);
      }) {}

}  // namespace test_devices
