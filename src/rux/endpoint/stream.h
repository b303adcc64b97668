// Implements IRuxTcp: a stream as applications use it. Only the stream's worker thread uses its
// Connection. Other threads leave messages and requests in the stream and wake the worker.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/text_format.h"
#include "rux.h"
#include "rux/core/connection.h"
#include "rux/endpoint/event.h"
#include "rux/endpoint/stream_statistics.h"
#include "rux/endpoint/worker.h"
#include "rux/services/file_transfer.h"
#include "rux/services/media_push.h"
#include "rux/services/stream_output.h"

namespace rux {

class CMultCardTcp;
class CRivaRozImp;
class EndpointRuntime;

// The pointer to an endpoint's sink, which the application can change. The endpoint and its streams
// share the pointer, because an application can use a stream for longer than the endpoint.
using SharedSink = std::atomic<IRuxTcpSink*>;

// The settings with which an endpoint creates a stream.
struct StreamSetup {
  uint16_t id = 0;
  // The number of the attempt to connect or, for an accepted stream, a secret random number. The
  // constructor of Connection explains how it is used.
  uint32_t connectionKey = 0;
  RuxTcpCfg config{};
  base::milliseconds connectTimeout{10'000};
  // The address to connect to. Empty if the stream was accepted, or if connecting must fail, for
  // example because the host is unknown.
  std::optional<sockaddr_in> to;
  std::optional<RelayRoute> relay;
  bool isInitiator = false;
  RuxConnectInfo connectInfo{};
  std::shared_ptr<CMultCardTcp> multiCardStream;
  long long userData = 0;
};

class CRuxTcp final : public IRuxTcp,
                      private ConnectionOwner,
                      public std::enable_shared_from_this<CRuxTcp> {
 public:
  CRuxTcp(EndpointRuntime& runtime, const VersionRules& rules, const StreamSetup& setup);
  ~CRuxTcp();

  // --- Called by applications, from any thread

  float GetPercent(int isSend) override { return file_.GetPercent(isSend); }
  int SendFile(char* path) override;
  int IsDone(int isSend) override { return file_.IsDone(isSend); }
  void SetSaveFileDir(char* folder) override { file_.SetSaveFileDir(base::TextOrEmpty(folder)); }
  void SetSaveFileName(char* path) override { file_.SetSaveFileName(base::TextOrEmpty(path)); }
  void SetFSink(IRuxFSink* sink) override { file_.SetFSink(sink); }
  void Cancel(int isSend) override { file_.Cancel(isSend); }
  long long GetTotalSendfileLen() override { return file_.GetFileLength(true); }
  long long GetTotalReadfileLen() override { return file_.GetFileLength(false); }
  void SetBPLength(long length) override { file_.SetBPLength(length); }
  long GetBPLength() override { return file_.GetBPLength(); }
  const char* GetSendFileName() override { return file_.GetFilePath(true); }
  const char* GetReadFileName() override { return file_.GetFilePath(false); }
  int SendFileW(wchar_t* path) override;

  void AddLife() override;
  void Destroy() override;
  int IsConnected() override { return isConnected_; }
  int IsFullBuffs(int channel) override;
  void SetBuffWindow(int, unsigned long) override {}  // has no effect in this protocol
  void SetMaxDataWindowSize(int channel, unsigned long packets) override;
  int SendBuff(unsigned char* data, int length) override;
  int SendMsg(unsigned char* data, int length) override;
  IRuxInfo* GetRuxInfo() override { return &info_; }
  RuxTcpCfg* GetRuxCfg() override { return &config_; }
  unsigned short GetStreamID() override { return streamId_; }
  unsigned short GetDesStreamID() override { return peerStreamId_; }
  long long GetUserData() override { return userData_; }
  void SetUserData(long long data) override { userData_ = data; }
  IWaitEvent* GetWaitEvent() override { return &hasFreeSpace_; }
  sockaddr* GetRemoteAddr() override { return reinterpret_cast<sockaddr*>(&remoteAddress_); }
  int __DSendRuxBuff(sockaddr* to, unsigned char* data, int length) override;
  unsigned long GetAppBuffAndRuxWndBuffSize() override;
  unsigned long GetBuffWindow(int channel) override;
  void SetTimeOut(int connect, int tick, int link) override;
  unsigned char* GetRuxTrackData() override { return trackData_; }
  void SetFloatDataSize(int size) override;
  int GetFloatDataSize() override;
  void Close() override;
  void ReleaseLife() override;
  void DetectReadedBuffSize(long& read, long& written) override;
  IMediaPush* GetMediaPush() override { return &media_; }
  IRivaRoz* GetRivaRoz() override;
  int IsTransLink() override { return isRelayed_; }
  sockaddr* GetTransServerAddr() override { return reinterpret_cast<sockaddr*>(&relayAddress_); }
  unsigned short GetLinkType() override { return linkType_; }
  unsigned short GetLinkIndex() override { return linkIndex_; }
  void EnableAutoAjustBuffs(int isOn) override { adaptsSendBuffer_ = isOn != 0; }

  // --- Called by the endpoint

  void SetWorker(std::shared_ptr<Worker> worker);
  void QueueReceivedDatagrams(ReceivedDatagrams received);
  // Waits until the attempt to connect has succeeded or failed.
  void WaitForConnectResult(base::milliseconds timeout) { connectEnded_.Wait(timeout.count()); }
  // Returns whether the calling thread may wait for this stream. A worker can't wait for its own
  // streams.
  bool CanCurrentThreadWaitForStream();
  // Wakes the threads that wait for free space in the send buffer. Called when the endpoint begins
  // to close, because such a thread can be inside an event callback, which must return first.
  void WakeThreadsForClosing();
  // Closes the stream because the peer sends more data than can be stored.
  void Abort();
  // How much memory the incomplete messages of this stream use. The endpoint limits this memory.
  std::atomic<size_t> bufferedBytes = 0;
  // The memory that incomplete messages use, for all streams from the peer's IP address together.
  // These streams share the counter.
  std::shared_ptr<std::atomic<size_t>> bufferedBytesOfHost =
      std::make_shared<std::atomic<size_t>>(0);
  bool IsUsedByApplication();
  // Called when the endpoint has been closed. Returns whether the application still uses the
  // stream. If so, the last call of ReleaseLife will notify the application's sink with
  // OnStreamFinalRelease.
  bool DetachAndCheckIfUsed();

  // --- Called for multi-card streams, which consist of several streams on different network cards

  // Makes this stream a member of a multi-card stream, which from then on receives the data of this
  // stream. Null ends the membership.
  void SetMultiCardStream(std::shared_ptr<CMultCardTcp> multiCardStream);

  // --- Called by the worker

  void HandleReceivedDatagrams(const ReceivedDatagrams& received, Outbox& outbox);
  // Runs the stream's timers and sends its queued data. Returns the time at which this function
  // must be called again, or Time::max() if the stream has ended.
  Time RunDueTasks(Outbox& outbox);
  // Closes the stream and sends its last packets, because the worker is about to stop.
  void CloseOnWorkerThread(Outbox& outbox);
  Time nextTaskTime;

 private:
  // Which part of the program sends data. After the first file transfer has begun, the stream
  // accepts data only from kFile.
  enum class Source { kFile, kOther };

  // The file transfer and the media push use this class to send data over the stream.
  class StreamOutputAdapter final : public StreamOutput {
   public:
    StreamOutputAdapter(CRuxTcp& stream, Source source) : stream_(stream), source_(source) {}
    bool IsConnected() override { return stream_.isConnected_ && stream_.AcceptsDataFrom(source_); }
    bool CanSendData() override {
      return source_ == Source::kFile ? !stream_.IsFullBuffs(kData)
                                      : stream_.HasFreeSpaceForMedia();
    }
    bool HasUndeliveredData() override { return stream_.GetAppBuffAndRuxWndBuffSize() > 0; }
    bool SendData(std::string_view data) override { return stream_.QueueData(data, source_); }
    void SendMessage(std::string_view message) override {
      stream_.QueueMessage(message, kMessages);
    }

   private:
    CRuxTcp& stream_;
    const Source source_;
  };

  struct QueuedMessages {
    std::vector<std::string> frames;
    size_t bytes = 0;
  };

  // Implementation of ConnectionOwner, called on the worker thread:
  void SendDatagram(std::string_view datagram, const sockaddr_in& to) override;
  void OnConnected() override;
  void OnConnectTimedOut() override;
  void OnDisconnected(bool hasTimedOut) override;
  void OnMessageReceived(Channel channel, std::string_view message) override;
  void OnMessageDelivered(Channel channel, std::string_view message) override;
  void OnDataAcknowledged() override;
  void OnKeepAlive() override;
  void OnRelayRegistrationUnneeded(uint32_t relayKey) override;

  void WakeWorker();
  bool AcceptsDataFrom(Source source) const {
    return source == Source::kFile || !file_.IsInFileMode();
  }
  bool QueueMessage(std::string_view message, Channel channel, Source source = Source::kOther);
  bool QueueData(std::string_view data, Source source);
  bool HasFreeSpaceForMedia();
  // Call these functions only while mutex_ is locked:
  size_t CountQueuedBytes(Channel channel) const {
    return newMessages_[channel].bytes + queuedBytes_[channel];
  }
  size_t CountQueuedBytesBeyondSendWindow(Channel channel);
  size_t CountBytesInSendBuffer();
  bool IsSendBufferFull();

  void ReportConnectResult(int result);
  template <typename CallMethod>
  void CallSink(const CallMethod& callMethod);
  void InvokeApplicationCallback(int event, int code, std::string_view data = {});
  void PassMessagesToConnection();
  void StartConnecting();
  void EndStream();
  void RequestDataFromApplication(Time now);
  void PublishConnectionState();
  std::shared_ptr<CMultCardTcp> multiCardStream();

  EndpointRuntime& endpointRuntime_;  // used only on the endpoint's threads
  const std::shared_ptr<const SharedSink> sink_;
  const VersionRules& rules_;
  const uint16_t streamId_;
  RuxTcpCfg config_;  // the application can change it at any time
  CRuxInfo info_;
  unsigned char trackData_[240] = {};

  std::atomic<bool> isConnected_ = false;
  std::atomic<bool> canStillConnect_ = true;
  // True if this side has closed the stream, not if the peer has.
  std::atomic<bool> isClosed_ = false;
  std::atomic<bool> mustAbort_ = false;
  std::atomic<bool> isEndpointClosing_ = false;
  std::atomic<bool> isWorkerNotified_ = false;  // the worker will call RunDueTasks soon
  std::atomic<bool> adaptsSendBuffer_ = true;
  std::atomic<bool> isRelayed_ = false;
  std::atomic<uint16_t> peerStreamId_ = 0, linkType_ = 0, linkIndex_ = 0;
  std::atomic<long long> userData_ = 0;
  std::atomic<long> partlyReadBytes_ = 0, partlyWrittenBytes_ = 0;
  Event connectEnded_, hasFreeSpace_{[this] { return CanCurrentThreadWaitForStream(); }};

  std::mutex mutex_;
  // Guarded by mutex_:
  CRivaRozImp* endpoint_;  // null after the endpoint has been closed
  std::shared_ptr<Worker> worker_;
  // These three arrays have one element for each channel:
  QueuedMessages newMessages_[2];  // messages that haven't been passed to connection_ yet
  size_t queuedBytes_[2] = {};     // how many bytes connection_ has queued, but not sent yet
  size_t bytesInFlight_[2] = {};   // how many bytes were sent, but not acknowledged yet
  Options options_;
  int lifeCount_ = 0;
  std::shared_ptr<CRuxTcp> self_;  // keeps the stream alive while an application uses it
  std::shared_ptr<CMultCardTcp> multiCardStream_;

  // Used only by the worker thread:
  Connection connection_;
  // Empty after StartConnecting has been called.
  std::optional<StreamSetup> setup_;
  std::shared_ptr<UdpSocket> socket_;
  Outbox* outbox_ = nullptr;
  bool isHalfOpen_ = false;  // accepted, but the handshake isn't complete
  bool isCleanedUp_ = false;
  Time lastUse_;
  Time lastPeriodicRun_;
  sockaddr_in remoteAddress_{}, relayAddress_{};

  StreamOutputAdapter fileOutput_{*this, Source::kFile};
  StreamOutputAdapter mediaOutput_{*this, Source::kOther};
  CFileBase file_;
  CMediaPush media_;
};

}  // namespace rux
