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
class DeviceEventForwarder : public DeviceEvents {
 public:
  // Calls onAnswer for each complete answer on a data channel, usually on a thread of the device
  // library. The fragments of a long answer are joined first.
  DeviceEventForwarder(FrameIntake& frames, DecodeThread& decodeThread,
                       std::function<void(void* vcon)> onAnswer);

  // Ignores everything that the device sends from now on. Waits until running calls have returned.
  // A call that delivers a frame of a recording can take some seconds, because it waits for free
  // space in the buffer. It returns at once when the connection stops accepting frames.
  void Stop();
  // Stops, and also cancels the reports that haven't reached the page yet. Called when the
  // connection disconnects from the device.
  void StopAndCancelReports();

  // Calls the function with the connection's frame buffer and decode thread, unless Stop was
  // called.
  template <class Function>
  void RunUnlessStopped(Function function) {
    const std::shared_lock lock(mutex_);
    if (!isStopped_) function(frames_, decodeThread_);
  }
  // Runs the report on the decode thread, unless Stop was called.
  void PostReport(DecodeThread::Task report);

  // Sets the data channel for file operations. Its answers are reported through OnVconFileData.
  void SetFileVcon(void* vcon) { fileVcon_ = vcon; }
  // Discards the incomplete answer of a data channel that has been closed.
  void DiscardAnswer(void* vcon) { answers_.RemoveAnswer(vcon); }
  // Reports the incomplete answers whose next fragment hasn't arrived in time.
  void ReportTimedOutAnswers();

  void OnDisconnect(int reason) override;
  void OnRecvFrame(const DeviceFrame& frame) override;
  void OnRecvRecFrame(const DeviceFrame& frame) override;
  void OnVconRecv(void* vcon, std::string_view data) override;
  void OnVconClosed(void* vcon) override;
  void OnRecvAlarmMsg(const AlarmPicture& fragment, size_t totalSize) override;

 private:
  void HandleDeviceInformation(std::span<const uint8_t> record);
  void PostReportUnderLock(DecodeThread::Task report);
  void ReportAnswer(void* vcon, std::string answer);

  FrameIntake& frames_;
  DecodeThread& decodeThread_;
  const std::function<void(void* vcon)> onAnswer_;
  std::atomic<void*> fileVcon_ = nullptr;
  AnswerJoiner answers_;
  const std::shared_ptr<std::atomic<bool>> reportsCancelled_ =
      std::make_shared<std::atomic<bool>>(false);

  std::shared_mutex mutex_;  // locked shared by every call, exclusively by Stop
  bool isStopped_ = false;

  std::mutex alarmMutex_;
  // Guarded by alarmMutex_:
  AlarmPicture partialAlarm_;  // joined from the fragments that have arrived
  size_t alarmTotalSize_ = 0;
};

}  // namespace connection
