// Recordings on a device: which there are, and playing them.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "roza.h"
#include "uidl_devices/online_devices.h"

namespace uidl {

struct Selection {
  std::vector<uint8_t> channels;
  long start = 0;  // seconds since 1970
  long end = 0;
  uint8_t type = 15;  // all
};

// Any thread may call: one waits for the other.
class RecordSearch {
 public:
  RecordSearch(std::shared_ptr<OnlineDevice> device, Selection selection)
      : device_(std::move(device)), selection_(std::move(selection)) {}

  // Over all channels.
  int Count();
  // The next page; null when there is none.
  roza_rec_file_list* Next();

 private:
  std::optional<IOCtrl> Ask(uint8_t channel, uint32_t page, uint8_t type, int attempts = 1);
  void Read(const IOCtrl& answer);

  const std::shared_ptr<OnlineDevice> device_;
  const Selection selection_;

  std::mutex mutex_;
  // Guarded by mutex_:
  size_t cursor_ = 0;  // of the channels
  uint32_t page_ = 0;
  roza_rec_file_list files_{};
};

// Each channel plays for itself. Once it has started, any thread may call.
class Playback {
 public:
  using OnFrame = std::function<void(int channel, const MediaFrame& frame)>;

  // A device that plays may take loginLimit to let the account in.
  Playback(Account account, milliseconds loginLimit, OnFrame onFrame)
      : account_(std::move(account)), loginLimit_(loginLimit), onFrame_(std::move(onFrame)) {}
  ~Playback();  // stops

  enum class Started { kPlays, kRefused, kNotLoggedIn };
  Started Start(const OnlineDevice& device, int channel, long time);
  // Pauses, and goes on.
  void Pause();

 private:
  struct Channel {
    int number;
    std::shared_ptr<DeviceChannel> control;
    std::shared_ptr<AvClient> client;
    std::unique_ptr<MediaReader> reader;
  };

  const Account account_;
  const milliseconds loginLimit_;
  const OnFrame onFrame_;
  std::vector<Channel> channels_;
};

}  // namespace uidl
