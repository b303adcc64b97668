// Searches for the recordings on a device, and plays them.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "roza.h"
#include "uidl_devices/online_devices.h"

namespace uidl {

struct RecordingFilter {
  std::vector<uint8_t> channels;
  long start = 0;  // seconds since 1970
  long end = 0;
  uint8_t type = 15;  // 15: all types
};

// Lists the recordings of several channels, page by page. All functions are thread-safe.
class RecordSearch {
 public:
  RecordSearch(std::shared_ptr<OnlineDevice> device, RecordingFilter filter)
      : device_(std::move(device)), filter_(std::move(filter)) {}

  // Asks the device for the number of recordings on all selected channels together.
  int CountRecordings();
  // Returns the next page of recordings, which is valid until the next call. Returns null if there
  // are no more pages, or if the device doesn't answer.
  roza_rec_file_list* RequestNextRecordings();

 private:
  std::optional<IOCtrl> RequestRecordings(uint8_t channel, uint32_t page, uint8_t type,
                                          int maxAttempts = 1);
  void ReadRecordings(const IOCtrl& answer);

  const std::shared_ptr<OnlineDevice> device_;
  const RecordingFilter filter_;

  std::mutex mutex_;
  // Guarded by mutex_:
  size_t channelIndex_ = 0;  // index in filter_.channels
  uint32_t page_ = 0;
  roza_rec_file_list files_{};
};

// Plays recordings of one or more channels. First start all channels on the same thread.
// Afterwards, any thread can pause and continue the playback.
class Playback {
 public:
  using OnFrame = std::function<void(int channel, const MediaFrame& frame)>;

  // StartPlaying logs in to the device separately for each channel, with this account. Each log-in
  // may take as long as loginTimeout.
  Playback(Account account, milliseconds loginTimeout, OnFrame onFrame)
      : account_(std::move(account)), loginTimeout_(loginTimeout), onFrame_(std::move(onFrame)) {}
  ~Playback();  // stops all channels

  enum class StartResult { kPlaying, kRefused, kLoginFailed };
  StartResult StartPlaying(const OnlineDevice& device, int channel, long startTime);
  // Pauses all channels, or continues them if they are paused.
  void TogglePause();

 private:
  struct Channel {
    int number;
    std::shared_ptr<DeviceChannel> control;
    std::shared_ptr<AvClient> client;
    std::unique_ptr<MediaReader> reader;
  };

  const Account account_;
  const milliseconds loginTimeout_;
  const OnFrame onFrame_;
  std::vector<Channel> channels_;
};

}  // namespace uidl
