#include "rux/endpoint/stream.h"

#include <algorithm>
#include <utility>

#include "rux/endpoint/endpoint.h"
#include "rux/library.h"
#include "rux/services/multi_card.h"
#include "rux/tools.h"

namespace rux {
namespace {

using base::Clock;
using base::milliseconds;

constexpr milliseconds kPeriodicInterval{50};

// Removes "const", because the callbacks of applications have parameters without "const".
unsigned char* ToWritableBytes(std::string_view data) {
  return const_cast<unsigned char*>(reinterpret_cast<const unsigned char*>(data.data()));
}

// Copies the settings. Reads each field atomically, because the application may change it at the
// same time.
RuxTcpCfg CopyConfig(RuxTcpCfg& config) {
  constexpr size_t kFields = sizeof(RuxTcpCfg) / sizeof(int);
  RuxTcpCfg copy;
  for (size_t i = 0; i < kFields; ++i) {
    reinterpret_cast<int*>(&copy)[i] =
        std::atomic_ref(reinterpret_cast<int*>(&config)[i]).load(std::memory_order_relaxed);
  }
  return copy;
}

int ToMs(base::Clock::duration span) {
  return static_cast<int>(std::chrono::duration_cast<milliseconds>(span).count());
}

// Returns the counter of existing streams, which is written to the log.
std::atomic<int>& StreamCountOf(Version version) {
  static std::atomic<int> counts[2];
  return counts[version == Version::kTwo];
}

void StoreSetting(int& field, int value) {
  std::atomic_ref(field).store(value, std::memory_order_relaxed);
}

}  // namespace

CRuxTcp::CRuxTcp(EndpointRuntime& runtime, const VersionRules& rules, const StreamSetup& setup)
    : endpointRuntime_(runtime),
      sink_(runtime.endpoint().sink()),
      rules_(rules),
      streamId_(setup.id),
      config_(setup.config),
      isRelayed_(setup.relay.has_value()),
      linkType_(setup.connectInfo.linkType),
      linkIndex_(setup.connectInfo.linkIndex),
      userData_(setup.userData),
      endpoint_(&runtime.endpoint()),
      multiCardStream_(setup.multiCardStream),
      connection_(rules, *this, setup.id, setup.connectionKey, Clock::now()),
      setup_(setup),
      isHalfOpen_(!setup.isInitiator),
      lastUse_(Clock::now()),
      file_(fileOutput_, rules.version,
            [this] { CallSink([this](IRuxTcpSink& sink) { sink.OnFileStreamConnect(this, 0); }); }),
      media_(mediaOutput_, rules.version, [this](int kind, int audioFrames) {
        CallSink([=](IRuxTcpSink& sink) { sink.OnMediaPushFrameEvent(0, kind, audioFrames); });
      }) {
  options_.connectTimeout = setup.connectTimeout;
  options_.sendInterval =
      milliseconds(std::clamp(GetGlobalSettings(rules_.version).timerTick, 1, 50));
  if (setup.to) remoteAddress_ = *setup.to;
  if (setup.relay) relayAddress_ = setup.relay->address;
  Log(rules_.version, "tcp construction ** =>> Count: %d\n", ++StreamCountOf(rules_.version));
}

CRuxTcp::~CRuxTcp() {
  Log(rules_.version, "tcp ~destory ==> Count:%d\n", --StreamCountOf(rules_.version));
}

// --- Called by applications

int CRuxTcp::SendFile(char* path) {
  constexpr int kSendBufferSize = 4 << 20;
  // File transfers need the message channel, because their commands are sent as messages.
  if (!path || !CopyConfig(config_).msgChannelOn) return 0;
  StoreSetting(config_.fileMode, 1);
  SetFloatDataSize(kSendBufferSize);
  return file_.SendFile(path);
}

int CRuxTcp::SendFileW(wchar_t* path) {
  std::string narrow = PathToUtf8(path);
  return !narrow.empty() && SendFile(narrow.data());
}

void CRuxTcp::AddLife() {
  const std::lock_guard lock(mutex_);
  if (lifeCount_++ == 0) self_ = shared_from_this();
}

void CRuxTcp::ReleaseLife() {
  std::shared_ptr<CRuxTcp> last;  // destroyed after mutex_ is unlocked
  {
    const std::lock_guard lock(mutex_);
    if (lifeCount_ == 0) {
      Log(rules_.version, "stream %d is released more often than held\n", streamId_);
    } else if (--lifeCount_ == 0) {
      last = std::move(self_);
    }
    // Only the call that releases the last reference reports the final release. While the endpoint
    // exists, it sends this report itself.
    if (!last || endpoint_) return;
  }
  if (IRuxTcpSink* const sink = *sink_) sink->OnStreamFinalRelease(this);
}

bool CRuxTcp::IsUsedByApplication() {
  const std::lock_guard lock(mutex_);
  return lifeCount_ > 0;
}

void CRuxTcp::Destroy() {
  Close();
  int remaining = 0;
  {
    const std::lock_guard lock(mutex_);
    remaining = std::max(lifeCount_ - 1, 0);
  }
  Log(rules_.version, "Ruxtcp close kernel ref is : %d\n", remaining);
  ReleaseLife();
}

void CRuxTcp::Close() {
  if (isClosed_.exchange(true)) return;
  Log(rules_.version, "*******************tcp close %d-%d ***********\n", streamId_,
      peerStreamId_.load());
  isConnected_ = canStillConnect_ = false;
  file_.SetFSink(nullptr);
  media_.DiscardAllFrames();
  hasFreeSpace_.SetEvent();
  WakeWorker();
}

// Returns how many queued bytes don't fit into the send window.
size_t CRuxTcp::CountQueuedBytesBeyondSendWindow(Channel channel) {
  Options options = options_;
  options.config = CopyConfig(config_);
  size_t freeSpace = options.WindowSizeInPackets(channel) * options.MaxPayloadSize();
  if (channel == kData && rules_.uncountedBufferSizes > 0) {
    freeSpace = std::min(freeSpace, rules_.uncountedBufferSizes * options_.sendBufferSize);
  }
  freeSpace -= std::min(freeSpace, bytesInFlight_[channel]);
  const size_t queued = CountQueuedBytes(channel);
  return queued - std::min(queued, freeSpace);
}

// Returns how many bytes of data count against the size of the send buffer.
size_t CRuxTcp::CountBytesInSendBuffer() {
  return bytesInFlight_[kData] + (rules_.uncountedBufferSizes > 0
                                      ? CountQueuedBytesBeyondSendWindow(kData)
                                      : CountQueuedBytes(kData));
}

bool CRuxTcp::IsSendBufferFull() {
  const bool hasLimit = options_.sendBufferSize > 0 || !rules_.zeroMeansNoLimit;
  return hasLimit && CountBytesInSendBuffer() > options_.sendBufferSize;
}

int CRuxTcp::IsFullBuffs(int channel) {
  if (!isConnected_) return 1;
  const std::lock_guard lock(mutex_);
  return channel == kData && IsSendBufferFull();
}

bool CRuxTcp::QueueMessage(std::string_view message, Channel channel, Source source) {
  if (!isConnected_ || message.size() > kMaxMessageSize) return false;
  if (channel == kData && IsFullBuffs(channel)) return false;
  // Copy the message before locking mutex_, so that the worker isn't delayed.
  std::string frame = AddLengthPrefix(message);
  {
    const std::lock_guard lock(mutex_);
    if (channel == kData && !AcceptsDataFrom(source)) return false;
    newMessages_[channel].bytes += frame.size();
    newMessages_[channel].frames.push_back(std::move(frame));
  }
  info_.AddToCounter(channel == kData ? &IRuxInfo::dataSent : &IRuxInfo::messagesSent);
  WakeWorker();
  return true;
}

// Queues data. Returns false if the stream can't accept it now. The caller can then wait for
// hasFreeSpace_ and try again.
bool CRuxTcp::QueueData(std::string_view data, Source source) {
  if (AcceptsDataFrom(source) && QueueMessage(data, kData, source)) return true;
  hasFreeSpace_.Reset();
  if (isEndpointClosing_) Close();
  if (canStillConnect_ || (isConnected_ && (!AcceptsDataFrom(source) || IsFullBuffs(kData))))
    return false;
  hasFreeSpace_.SetEvent();
  return QueueMessage(data, kData, source);
}

// Returns false if the send buffer is full or contains more than half a second of data. Frames in
// the send buffer can't be discarded any more, so additional frames would arrive late.
bool CRuxTcp::HasFreeSpaceForMedia() {
  constexpr size_t kMinLimit = 100'000;  // in bytes; for slow streams, and until the speed is known
  const int ms = 500 + std::atomic_ref(info_.minRtt).load(std::memory_order_relaxed);
  const size_t limit = std::max<size_t>(kMinLimit, info_.GetCurrentSpeed(true) * ms / 1000);
  return !IsFullBuffs(kData) && GetAppBuffAndRuxWndBuffSize() <= limit;
}

int CRuxTcp::SendBuff(unsigned char* data, int length) {
  return data && length > 0 && QueueData(AsStringView(data, length), Source::kOther);
}

int CRuxTcp::SendMsg(unsigned char* data, int length) {
  if (length < 0 || (!data && length > 0)) return 0;
  return CopyConfig(config_).msgChannelOn && QueueMessage(AsStringView(data, length), kMessages);
}

void CRuxTcp::SetMaxDataWindowSize(int channel, unsigned long packets) {
  if (channel != kMessages && channel != kData) return;
  const int size = static_cast<int>(std::min<unsigned long>(packets, ReceiveChannel::kWindowSize));
  StoreSetting(channel == kData ? config_.dataWindowSize : config_.msgWindowSize, size);
}

int CRuxTcp::__DSendRuxBuff(sockaddr* to, unsigned char* data, int length) {
  IRivaRoz* const endpoint = GetRivaRoz();
  return endpoint ? endpoint->__DSendRuxBuff(to, data, length) : 0;
}

unsigned long CRuxTcp::GetAppBuffAndRuxWndBuffSize() {
  const std::lock_guard lock(mutex_);
  return CountQueuedBytes(kData) + bytesInFlight_[kData];
}

unsigned long CRuxTcp::GetBuffWindow(int channel) {
  if (channel != kMessages && channel != kData) return 0;
  const std::lock_guard lock(mutex_);
  return CountQueuedBytesBeyondSendWindow(static_cast<Channel>(channel));
}

void CRuxTcp::SetTimeOut(int connect, int tick, int link) {
  const std::lock_guard lock(mutex_);
  const auto set = [](milliseconds& limit, int seconds) {
    if (seconds > 0) limit = std::chrono::seconds(seconds);
  };
  set(options_.connectTimeout, connect);
  set(options_.keepAliveInterval, tick);
  set(options_.receiveTimeout, link);
  Log(rules_.version, "SetTimerTimeout %d-%d-%d ms\n", ToMs(options_.connectTimeout),
      ToMs(options_.receiveTimeout), ToMs(options_.keepAliveInterval));
}

void CRuxTcp::SetFloatDataSize(int size) {
  const std::lock_guard lock(mutex_);
  options_.sendBufferSize = std::max(size, 0);
}

int CRuxTcp::GetFloatDataSize() {
  const std::lock_guard lock(mutex_);
  return static_cast<int>(options_.sendBufferSize);
}

void CRuxTcp::DetectReadedBuffSize(long& read, long& written) {
  read = partlyReadBytes_;
  written = partlyWrittenBytes_;
}

IRivaRoz* CRuxTcp::GetRivaRoz() {
  const std::lock_guard lock(mutex_);
  return endpoint_;
}

// --- Called by the endpoint

void CRuxTcp::SetWorker(std::shared_ptr<Worker> worker) {
  {
    const std::lock_guard lock(mutex_);
    if (!worker_) worker_ = std::move(worker);  // a stream must never have two workers
  }
  isWorkerNotified_ = false;
  WakeWorker();
}

void CRuxTcp::WakeWorker() {
  if (isWorkerNotified_.exchange(true)) return;
  QueueReceivedDatagrams({});
}

bool CRuxTcp::CanCurrentThreadWaitForStream() {
  const std::lock_guard lock(mutex_);
  return Worker::CanCurrentThreadWaitFor(worker_.get());
}

void CRuxTcp::WakeThreadsForClosing() {
  isEndpointClosing_ = true;
  hasFreeSpace_.SetEvent();
}

void CRuxTcp::Abort() {
  mustAbort_ = true;
  WakeWorker();
}

void CRuxTcp::QueueReceivedDatagrams(ReceivedDatagrams received) {
  std::shared_ptr<Worker> worker;
  {
    const std::lock_guard lock(mutex_);
    worker = worker_;
  }
  if (worker) worker->QueueStream(shared_from_this(), std::move(received));
}

bool CRuxTcp::DetachAndCheckIfUsed() {
  isClosed_ = true;
  isConnected_ = canStillConnect_ = false;
  connectEnded_.SetEvent();
  hasFreeSpace_.SetEvent();
  const std::lock_guard lock(mutex_);
  endpoint_ = nullptr;
  worker_.reset();
  return lifeCount_ > 0;
}

void CRuxTcp::SetMultiCardStream(std::shared_ptr<CMultCardTcp> multiCardStream) {
  const std::lock_guard lock(mutex_);
  // The previous multi-card stream is released after mutex_ is unlocked.
  multiCardStream_.swap(multiCardStream);
}

std::shared_ptr<CMultCardTcp> CRuxTcp::multiCardStream() {
  const std::lock_guard lock(mutex_);
  return multiCardStream_;
}

// --- On the worker thread

void CRuxTcp::HandleReceivedDatagrams(const ReceivedDatagrams& received, Outbox& outbox) {
  constexpr milliseconds kMaxTimeWithoutFlush{50};
  outbox_ = &outbox;
  Time now = Clock::now();
  const std::string_view datagrams = received.datagrams;
  for (size_t at = 0; at < datagrams.size() && !isClosed_; at += received.datagramSize) {
    const auto packet = DecodePacket(datagrams.substr(at, received.datagramSize), rules_.version);
    if (!packet) continue;
    if (packet->type == Packet::kConnect || !socket_) socket_ = received.socket;
    if (packet->type == Packet::kAck) info_.AddToCounter(&IRuxInfo::acksReceived);
    if (connection_.isMultiCard && packet->type == Packet::kData && packet->channel == kData) {
      const auto members = multiCardStream();
      // If the application doesn't read fast enough, ignore the packet without an ack, so that the
      // peer sends it again later. An ack that reports it as missing would make the peer send it
      // again immediately.
      if (members && members->IsReceiveBufferFull()) continue;
    }
    connection_.OnPacket(*packet, received.from, now);
    // If the event callbacks of the application took a long time, send the collected packets now.
    // Otherwise the peer could consider the connection lost.
    if (const Time later = Clock::now(); later - now >= kMaxTimeWithoutFlush) {
      now = later;
      outbox.Flush();
    }
  }
}

Time CRuxTcp::RunDueTasks(Outbox& outbox) {
  constexpr milliseconds kTimeUntilRemoval{1000};
  constexpr milliseconds kRemovalCheckInterval{300};
  outbox_ = &outbox;
  const Time now = Clock::now();
  if (isWorkerNotified_.exchange(false)) lastUse_ = now;
  // Read isClosed_ before taking the queued messages. Otherwise the application could queue a
  // message and close the stream in between, and the message would be lost.
  const bool isClosed = isClosed_;
  PassMessagesToConnection();
  if (mustAbort_) connection_.Abort(now);
  if (isClosed) {
    connection_.RunTimersAndSendData(now);
    EndStream();
  } else {
    if (setup_) StartConnecting();
    connection_.RunTimersAndSendData(now);
    if (isConnected_ && now - lastPeriodicRun_ >= kPeriodicInterval)
      RequestDataFromApplication(now);
  }
  PublishConnectionState();
  if (connection_.state() != Connection::State::kClosed) return connection_.NextTaskTime();
  if (!isCleanedUp_) EndStream();
  // Applications may still use a stream for a short time after it has ended, so keep it for this
  // time. A half-open stream was never reported to the application, so it can be removed
  // immediately.
  const bool isInUse = now - std::max(lastUse_, connection_.lastReceiveTime()) <= kTimeUntilRemoval;
  if (IsUsedByApplication() || (isInUse && !isHalfOpen_)) return now + kRemovalCheckInterval;
  socket_.reset();
  endpointRuntime_.RemoveStream(*this);
  return Time::max();
}

void CRuxTcp::PassMessagesToConnection() {
  QueuedMessages outgoing[2];
  {
    const std::lock_guard lock(mutex_);
    connection_.options = options_;
    for (const Channel channel : {kMessages, kData}) {
      queuedBytes_[channel] += newMessages_[channel].bytes;
      std::swap(outgoing[channel], newMessages_[channel]);
    }
  }
  connection_.options.config = CopyConfig(config_);
  for (const Channel channel : {kMessages, kData}) {
    for (std::string& frame : outgoing[channel].frames) {
      connection_.QueueMessage(std::move(frame), channel);
    }
  }
}

void CRuxTcp::StartConnecting() {
  const StreamSetup setup = *std::exchange(setup_, std::nullopt);
  if (!setup.isInitiator) return;
  connection_.isMultiCard = setup.multiCardStream != nullptr;
  connection_.linkType = setup.connectInfo.linkType;
  connection_.linkIndex = setup.connectInfo.linkIndex;
  if (setup.to) {
    connection_.StartConnecting(*setup.to, setup.relay, Clock::now());
  } else {
    connection_.Close(Clock::now());
    ReportConnectResult(3);
  }
}

// Closes the connection if it is still open, ends the transfers and wakes all waiting threads. Only
// the first call has an effect.
void CRuxTcp::EndStream() {
  if (std::exchange(isCleanedUp_, true)) return;
  if (rules_.version == Version::kOne && isClosed_) {
    Log(rules_.version, "====local close %d-%d broken event====\n", streamId_,
        peerStreamId_.load());
  }
  connection_.Close(Clock::now());
  isConnected_ = canStillConnect_ = false;
  file_.OnStreamBroken();
  media_.DiscardAllFrames();
  if (const auto members = multiCardStream()) members->OnMemberClosed(*this);
  SetMultiCardStream(nullptr);
  connectEnded_.SetEvent();
  hasFreeSpace_.SetEvent();
  lastUse_ = Clock::now();
}

void CRuxTcp::CloseOnWorkerThread(Outbox& outbox) {
  outbox_ = &outbox;
  Close();
  // Send the messages that the application queued just before the stream was closed.
  PassMessagesToConnection();
  connection_.RunTimersAndSendData(Clock::now());
  EndStream();
  outbox.Flush();
  socket_.reset();
}

void CRuxTcp::RequestDataFromApplication(Time now) {
  lastPeriodicRun_ = now;
  info_.UpDateCurrentSpeed();
  if (const auto members = multiCardStream()) {
    members->OnMemberHasFreeSpace();
  } else {
    CallSink([this](IRuxTcpSink& sink) { sink.OnStreamChancetoFillBuff(this); });
    InvokeApplicationCallback(6, 0);
  }
  const auto limit = connection_.rateControl().RecommendedSendBufferSize();
  if (!limit || !adaptsSendBuffer_) return;
  const std::lock_guard lock(mutex_);
  options_.sendBufferSize = *limit;
}

void CRuxTcp::PublishConnectionState() {
  info_.UpdateFrom(connection_);
  partlyReadBytes_ = static_cast<long>(connection_.receiveChannel(kData).messages.unreadBytes());
  partlyWrittenBytes_ =
      static_cast<long>(connection_.sendChannel(kData).deliveredMessages.unreadBytes());
  if (!connection_.isInitiator()) {
    const auto members = multiCardStream();
    endpointRuntime_.UpdateBufferedBytes(
        *this, connection_.bufferedBytes() +
                   (members ? members->GetMemberShareOfBufferedBytes(*this) : 0));
  }
  const std::lock_guard lock(mutex_);
  for (const Channel channel : {kMessages, kData}) {
    queuedBytes_[channel] = connection_.sendChannel(channel).queuedBytes();
    bytesInFlight_[channel] = connection_.sendChannel(channel).bytesInFlight();
  }
}

void CRuxTcp::SendDatagram(std::string_view datagram, const sockaddr_in& to) {
  if (!socket_) socket_ = endpointRuntime_.FirstSocket();
  if (socket_) outbox_->AddDatagram(socket_, datagram, to);
}

template <typename CallMethod>
void CRuxTcp::CallSink(const CallMethod& callMethod) {
  IRuxTcpSink* const sink = *sink_;
  if (sink && !isClosed_) callMethod(*sink);
}

void CRuxTcp::InvokeApplicationCallback(int event, int code, std::string_view data) {
  if (isClosed_) return;
  endpointRuntime_.endpoint().InvokeApplicationCallback(event, code, this, ToWritableBytes(data),
                                                        static_cast<int>(data.size()));
}

void CRuxTcp::OnConnected() {
  peerStreamId_ = connection_.peerStreamId();
  remoteAddress_ = connection_.peerAddress();
  if (!connection_.isInitiator()) relayAddress_ = connection_.relayAddress();
  isRelayed_ = connection_.relayKey().has_value();
  linkType_ = connection_.linkType;
  linkIndex_ = connection_.linkIndex;
  // Write events must be on, because a multi-card stream keeps each block until such an event
  // reports that the block has arrived.
  if (connection_.isMultiCard) StoreSetting(config_.writeEventsOn, 1);
  isConnected_ = !isClosed_;
  if (std::exchange(isHalfOpen_, false)) endpointRuntime_.OnAcceptedStreamConnected(*this);
  canStillConnect_ = false;
  hasFreeSpace_.SetEvent();
  if (connection_.isInitiator()) GetTools(rules_.version)->TraceAddr(GetRemoteAddr());
  Log(rules_.version, "Rux Stream OnConnected %d\n", streamId_);
  ReportConnectResult(0);
}

// Reports the time-out to the application if this side has opened the stream. The application
// doesn't know about an accepted stream whose handshake wasn't completed.
void CRuxTcp::OnConnectTimedOut() {
  const Time now = Clock::now();
  isRelayed_ = false;
  if (!connection_.isInitiator()) {
    return Log(rules_.version, "%d ** HALF LINK ** TIME OUT %d ms src - des: %d - %d\n", 0,
               ToMs(now - connection_.lastReceiveTime()), streamId_, connection_.peerStreamId());
  }
  Log(rules_.version, "TryConnect timeout %d\n", ToMs(now - connection_.connectStartTime()));
  ReportConnectResult(3);
}

void CRuxTcp::ReportConnectResult(int result) {
  if (const auto members = multiCardStream()) members->OnMemberConnectResult(*this, result == 0);
  CRivaRozImp& endpoint = endpointRuntime_.endpoint();
  if (!isClosed_) {
    endpoint.InvokeApplicationCallback(0, result, this, reinterpret_cast<unsigned char*>(&endpoint),
                                       0);
  }
  if (!*sink_) Log(rules_.version, "Rux OnConnected no callback sink %d\n", streamId_);
  CallSink([=, this](IRuxTcpSink& sink) { sink.OnStreamConnect(this, result); });
  connectEnded_.SetEvent();
}

void CRuxTcp::OnDisconnected(bool hasTimedOut) {
  const bool wasConnected = isConnected_.exchange(false);
  isRelayed_ = false;
  hasFreeSpace_.SetEvent();
  if (hasTimedOut) {
    Log(rules_.version, "%d LINK TIME OUT %d ms src - des: %d - %d\n", connection_.isInitiator(),
        ToMs(Clock::now() - connection_.lastReceiveTime()), streamId_, peerStreamId_.load());
  }
  if (!wasConnected) return;
  if (rules_.version == Version::kOne) {
    Log(rules_.version,
        hasTimedOut ? "====ruxtcp timeout event at stream %d-%d - %d broken event====\n"
                    : "====ruxtcp recv remote close event at stream %d-%d - %d broken event====\n",
        streamId_, peerStreamId_.load(), hasTimedOut);
  }
  file_.OnStreamBroken();
  if (!multiCardStream()) CallSink([this](IRuxTcpSink& sink) { sink.OnStreamBroken(this); });
  InvokeApplicationCallback(5, hasTimedOut);
}

void CRuxTcp::OnMessageReceived(Channel channel, std::string_view message) {
  // One packet can complete many messages, and the application may spend a long time on each. So
  // check before each message whether a keep-alive packet is due.
  if (connection_.SendKeepAliveIfDue(Clock::now())) outbox_->Flush();
  const int length = static_cast<int>(message.size());
  info_.AddToCounter(channel == kData ? &IRuxInfo::dataRead : &IRuxInfo::messagesRead);
  info_.UpdateFrom(connection_);  // the application may read the statistics in its callback
  if (channel == kData && connection_.isMultiCard) {
    // Handle the block even if this stream is closing. The peer won't send the block again, because
    // it already knows that the block has arrived.
    return endpointRuntime_.multiCardStreams().OnMemberMessage(*this, multiCardStream(), message);
  }
  if (isClosed_) return;
  if (channel == kMessages) {
    if (IsFileCommand(message)) {
      file_.OnFileCommand(message);
    } else {
      CallSink(
          [&](IRuxTcpSink& sink) { sink.OnStreamMsgRead(this, ToWritableBytes(message), length); });
    }
    InvokeApplicationCallback(1, 0, message);
  } else if (file_.HasBegunReceivingFiles()) {
    file_.OnFileData(message);
  } else {
    CallSink([&](IRuxTcpSink& sink) { sink.OnStreamRead(this, ToWritableBytes(message), length); });
    InvokeApplicationCallback(3, 0, message);
  }
}

void CRuxTcp::OnMessageDelivered(Channel channel, std::string_view message) {
  const int length = static_cast<int>(message.size());
  info_.AddToCounter(channel == kData ? &IRuxInfo::dataWritten : &IRuxInfo::messagesWritten);
  if (isClosed_) return;
  if (channel == kMessages) {
    if (!IsFileCommand(message)) {
      CallSink([&](IRuxTcpSink& sink) {
        sink.OnStreamMsgWrite(this, ToWritableBytes(message), length);
      });
    }
    InvokeApplicationCallback(2, 0, message);
  } else if (connection_.isMultiCard) {
    if (const auto members = multiCardStream()) members->OnBlockDelivered(message);
  } else if (file_.IsInFileMode()) {
    file_.OnDataDelivered(message.size());
  } else {
    CallSink(
        [&](IRuxTcpSink& sink) { sink.OnStreamWrite(this, ToWritableBytes(message), length); });
    InvokeApplicationCallback(4, 0, message);
  }
}

void CRuxTcp::OnDataAcknowledged() {
  PublishConnectionState();
  if (!IsFullBuffs(kData)) hasFreeSpace_.SetEvent();
  if (isClosed_) return;
  media_.SendFrames();
  file_.OnStreamHasFreeSpace();
  int freeSpace;
  {
    const std::lock_guard lock(mutex_);
    const size_t usedSpace =
        rules_.uncountedBufferSizes > 0 ? bytesInFlight_[kData] : CountBytesInSendBuffer();
    freeSpace = static_cast<int>(options_.sendBufferSize) - static_cast<int>(usedSpace);
  }
  CallSink([=, this](IRuxTcpSink& sink) { sink.OnStreamNeedMoreData(this, freeSpace); });
  if (const auto members = multiCardStream()) members->OnMemberHasFreeSpace();
}

void CRuxTcp::OnKeepAlive() {
  CallSink([this](IRuxTcpSink& sink) { sink.OnStreamLinkIdle(this); });
}

void CRuxTcp::OnRelayRegistrationUnneeded(uint32_t relayKey) {
  if (rules_.closesRelayChannel) endpointRuntime_.endpoint().relayChannels().CloseChannel(relayKey);
}

}  // namespace rux
