// Receives the data and events of a device, and passes them to the connection.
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

// Receives everything that a device sends, and passes it to the connection. The device library
// calls the functions of DeviceEvents on its own threads. After StopForwardingEvents, all further
// data and events are ignored, because the connection may already be destroyed.
class DeviceEventForwarder : public DeviceEvents {
 public:
  // Calls onAnswer when the device has sent a complete answer on the data channel "vcon". This
  // usually happens on a thread of the device library.
  DeviceEventForwarder(FrameIntake& frames, DecodeThread& decodeThread,
                       std::function<void(void* vcon)> onAnswer);

  // Ignores everything that the device sends from now on, and waits until running calls of
  // DeviceEvents have returned. Call FrameIntake::AcceptOnlyFramesOf first, because such a call can
  // be waiting for free space in the frame buffer.
  void StopForwardingEvents();
  // Does the same as StopForwardingEvents, and also cancels the reports that haven't been sent to
  // the page yet. Called when the page disconnects from the device.
  void StopAndCancelReports();

  // Calls the function with the connection's frame buffer and decode thread, unless
  // StopForwardingEvents was called.
  template <class Function>
  void RunUnlessStopped(Function function) {
    const std::shared_lock lock(mutex_);
    if (!isStopped_) function(frames_, decodeThread_);
  }
  // Queues a task that reports an event to the page. The task runs on the decode thread. PostReport
  // does nothing after StopForwardingEvents.
  void PostReport(DecodeThread::Task report);

  // Sets the data channel for requests about files on the device. Its answers are reported through
  // OnVconFileData instead of OnVconData.
  void SetFileDataChannel(void* dataChannel) { fileVcon_ = dataChannel; }
  // Discards the incomplete answer of a data channel that has been closed.
  void DiscardPartialAnswer(void* dataChannel) { answers_.TakePartialAnswer(dataChannel); }
  // Reports the incomplete answers whose next fragment hasn't arrived in time.
  void ReportOverduePartialAnswers();

  void OnDisconnect(int reason) override;
  void OnRecvFrame(const DeviceFrame& frame) override;
  void OnRecvRecFrame(const DeviceFrame& frame) override;
  void OnVconRecv(void* vcon, std::string_view data) override;
  void OnVconClosed(void* vcon) override;
  void OnRecvAlarmMsg(const AlarmPicture& fragment, size_t totalSize) override;

 private:
  void ForwardLensCircle(std::span<const uint8_t> deviceInformation);
  void PostReportUnderLock(DecodeThread::Task report);
  void ReportDeviceAnswer(void* dataChannel, std::string answer);

  FrameIntake& frames_;
  DecodeThread& decodeThread_;
  const std::function<void(void* vcon)> onAnswer_;
  std::atomic<void*> fileVcon_ = nullptr;
  AnswerJoiner answers_;
  const std::shared_ptr<std::atomic<bool>> reportsCancelled_ =
      std::make_shared<std::atomic<bool>>(false);

  // Calls from the device library hold a shared lock. StopForwardingEvents takes an exclusive lock,
  // so it waits for these calls.
  std::shared_mutex mutex_;
  bool isStopped_ = false;

  std::mutex alarmMutex_;
  // Guarded by alarmMutex_:
  AlarmPicture partialAlarm_;  // an alarm picture of which some fragments have arrived
  size_t alarmTotalSize_ = 0;
};

}  // namespace connection
