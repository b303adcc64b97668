// Passes the data and events of a device on to its connection.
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

// Passes everything that a device sends on to its connection. The device library calls these
// functions on its own threads. After Stop, all further data and events are ignored, because the
// connection may already be destroyed.
class DeviceLine : public DeviceEvents {
 public:
  // Calls onAnswer for each complete answer on a data channel, usually on a thread of the device
  // library. The fragments of a long answer are joined first.
  DeviceLine(FrameIntake& frames, DecodeThread& decode, std::function<void(void* vcon)> answered);

  // Ignores everything that the device sends from now on. Waits until running calls have returned.
  // A call that delivers a frame of a recording can take some seconds, because it waits for free
  // space in the buffer. It returns at once when the connection stops accepting frames.
  void Cut();
  // Stops, and also cancels the reports that haven't reached the page yet. Called when the
  // connection disconnects from the device.
  void Leave();

  // Calls the function with the connection's frame buffer and decode thread, unless Stop was
  // called.
  template <class User>
  void Use(User use) {
    const std::shared_lock lock(mutex_);
    if (!cut_) use(frames_, decode_);
  }
  // Runs the report on the decode thread, unless Stop was called.
  void Report(DecodeThread::Task news);

  // Sets the data channel for file operations. Its answers are reported through OnVconFileData.
  void SetFileVcon(void* vcon) { fileVcon_ = vcon; }
  // Discards the incomplete answer of a data channel that has been closed.
  void ForgetAnswer(void* vcon) { answers_.End(vcon); }
  // Reports the incomplete answers whose next fragment hasn't arrived in time.
  void ReportUnfinishedAnswers();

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

  std::shared_mutex mutex_;  // locked shared by every call, exclusively by Stop
  bool cut_ = false;

  std::mutex alarmMutex_;
  // Guarded by alarmMutex_:
  AlarmPicture alarm_;  // joined from the fragments that have arrived
  size_t alarmTotal_ = 0;
};

}  // namespace connection
