#include "event_log.h"

#include <algorithm>

#include "test_support/test_video.h"

using std::to_string;

namespace {

constexpr std::chrono::seconds kTimeout{60};

int ReadPaintedNumber(const connection::Picture& picture) {
  test_support::Picture copy(picture.width, picture.height);
  std::copy_n(picture.rgba.get(), copy.rgba.size(), copy.rgba.begin());
  return test_support::ReadFrameNumber(copy);
}

}  // namespace

template <class Condition>
bool EventLog::WaitUntil(Condition condition) const {
  std::unique_lock lock(mutex_);
  return eventAdded_.wait_for(lock, kTimeout, condition);
}

std::vector<std::string> EventLog::Texts() const {
  const std::lock_guard lock(mutex_);
  return texts_;
}

std::vector<int> EventLog::Statuses() const {
  const std::lock_guard lock(mutex_);
  return statuses_;
}

bool EventLog::WaitFor(std::string_view text, size_t count) const {
  return WaitUntil([&] {
    const auto contains = [&](const std::string& t) { return t.find(text) != std::string::npos; };
    return static_cast<size_t>(std::ranges::count_if(texts_, contains)) >= count;
  });
}

std::vector<EventLog::ShownPicture> EventLog::ShownPictures() const {
  const std::lock_guard lock(mutex_);
  return pictures_;
}

bool EventLog::WaitForPictures(size_t count) const {
  return WaitUntil([&] { return pictures_.size() >= count; });
}

bool EventLog::WaitForPicture(int window, int width) const {
  return WaitUntil([&] {
    return std::ranges::any_of(pictures_, [&](const ShownPicture& picture) {
      return picture.window == window && picture.width == width;
    });
  });
}

connection::Picture EventLog::LastPicture() const {
  const std::lock_guard lock(mutex_);
  return lastPicture_;
}

std::vector<int16_t> EventLog::ReceivedSound() const {
  const std::lock_guard lock(mutex_);
  return sound_;
}

bool EventLog::WaitForSound(size_t samples) const {
  return WaitUntil([&] { return sound_.size() >= samples; });
}

void EventLog::OnPicture(long conn, int window, const connection::Picture& picture) {
  const ShownPicture shown{.conn = conn,
                           .window = window,
                           .isFirstOfStream = picture.isFirstOfStream,
                           .width = picture.width,
                           .height = picture.height,
                           .frameNumber = ReadPaintedNumber(picture),
                           .time = base::Clock::now()};
  {
    const std::lock_guard lock(mutex_);
    pictures_.push_back(shown);
    lastPicture_ = picture;
  }
  eventAdded_.notify_all();
}

void EventLog::OnStatus(long, int window, connection::Status status, int code) {
  {
    const std::lock_guard lock(mutex_);
    statuses_.push_back(status);
  }
  AddText("status " + to_string(status) + " code " + to_string(code) + " window " +
          to_string(window));
}

void EventLog::OnSearchRecData(long, const connection::Recording& recording, bool last) {
  AddText(last ? "recordings end"
               : "recording " + to_string(recording.start) + " to " + to_string(recording.end) +
                     " type " + to_string(recording.type));
}

void EventLog::OnPlaybackTimeUpdate(long, uint64_t ms, long seconds) {
  AddText("time " + to_string(ms) + " " + to_string(seconds));
}

void EventLog::OnLoadDownProgressUpdate(long, uint64_t ms, long progress) {
  AddText("progress " + to_string(ms) + " " + to_string(progress));
}

void EventLog::OnVconData(long, std::string_view data) {
  AddText("data " + std::string(data));
}

void EventLog::OnVconFileData(long, std::string_view data) {
  AddText("file data " + std::string(data));
}

void EventLog::OnImageCapture(long, bool written, const std::string& path) {
  AddText("picture " + std::to_string(written) + " " + path);
}

void EventLog::OnVideoRecord(long, bool written, const std::string& path) {
  AddText("recorded " + std::to_string(written) + " " + path);
}

void EventLog::OnAudioData(long, std::span<const int16_t> pcm) {
  {
    const std::lock_guard lock(mutex_);
    sound_.insert(sound_.end(), pcm.begin(), pcm.end());
  }
  eventAdded_.notify_all();
}

void EventLog::OnPullAlarmmsg(long, const connection::AlarmPicture& alarm) {
  AddText("alarm " + to_string(alarm.ticket) + " " +
          std::string(alarm.data.begin(), alarm.data.end()));
}

void EventLog::AddText(std::string text) {
  {
    const std::lock_guard lock(mutex_);
    texts_.push_back(std::move(text));
  }
  eventAdded_.notify_all();
}
