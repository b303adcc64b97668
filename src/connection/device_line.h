// Between a device and the connection that shows it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>

#include "connection/answer_joiner.h"
#include "connection/connector.h"
#include "connection/decode_thread.h"

namespace connection {

// Everything that a device does to its connection goes over this line, on whatever thread. Once it
// is cut, it leads nowhere: the connection may be gone.
class DeviceLine : public DeviceEvents {
 public:
  // "answered" is called for each answer on a data channel, on a thread of the device library. Long
  // ones come in pieces, which are joined first.
  DeviceLine(FrameIntake& frames, DecodeThread& decode, std::function<void(void* vcon)> answered);

  // Waits for calls under way. One that brings a recording's frame may wait for room itself, for some
  // seconds or until the connection accepts no frames any more.
  void Cut();
  // The connection goes on to another device: what is still on its way to the page is dropped, too.
  void Leave();

  // Hands over the connection's side, unless the line is cut.
  template <class User>
  void Use(User use) {
    const std::shared_lock lock(mutex_);
    if (!cut_) use(frames_, decode_);
  }
  void Report(DecodeThread::Task news);

  // The data channel for file operations, whose answers are told apart.
  void SetFileVcon(void* vcon) { fileVcon_ = vcon; }
  void ForgetAnswer(void* vcon) { answers_.End(vcon); }  // the data channel is gone
  void ReportUnfinishedAnswers();                        // whose next piece doesn't come

  void OnDisconnect(int reason) override;
  void OnRecvFrame(const DeviceFrame& frame) override;
  void OnRecvRecFrame(const DeviceFrame& frame) override;
  void OnVconRecv(void* vcon, std::string_view data) override;
  void OnVconClosed(void* vcon) override;
  void OnRecvAlarmMsg(const AlarmPicture& piece, size_t total) override;

 private:
  void TakeInformation(std::span<const uint8_t> record);
  void PostNews(DecodeThread::Task news);
  void ReportAnswer(void* vcon, std::string answer);

  FrameIntake& frames_;
  DecodeThread& decode_;
  const std::function<void(void* vcon)> answered_;
  std::atomic<void*> fileVcon_ = nullptr;
  AnswerJoiner answers_;
  const std::shared_ptr<std::atomic<bool>> isLeft_ = std::make_shared<std::atomic<bool>>(false);

  std::shared_mutex mutex_;  // held shared by every call, exclusively to cut
  bool cut_ = false;

  std::mutex alarmMutex_;
  // Guarded by alarmMutex_:
  AlarmPicture alarm_;  // as far as it has arrived
  size_t alarmTotal_ = 0;
};

}  // namespace connection
