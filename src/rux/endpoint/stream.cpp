#include "rux/endpoint/stream.h"

#include <algorithm>
#include <utility>

#include "rux/endpoint/endpoint.h"
#include "rux/kit.h"
#include "rux/services/multi_card.h"
#include "rux/tools.h"

namespace rux {
namespace {

using base::Clock;
using base::milliseconds;

constexpr milliseconds kChance{50};

// Removes "const", because the applications' callbacks have parameters without it.
unsigned char* Bytes(std::string_view data) {
  return const_cast<unsigned char*>(reinterpret_cast<const unsigned char*>(data.data()));
}

// Copies the settings. The application may change them at the same time.
RuxTcpCfg Copy(RuxTcpCfg& config) {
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

// Returns how many streams of a version exist.
std::atomic<int>& CountOf(Version version) {
  static std::atomic<int> counts[2];
  return counts[version == Version::kTwo];
}

void Assign(int& field, int value) {
  std::atomic_ref(field).store(value, std::memory_order_relaxed);
}

}  // namespace

CRuxTcp::CRuxTcp(Opening& opening, const Rules& rules, const StreamPlan& plan)
    : opening_(opening),
      sink_(opening.endpoint().sink()),
      rules_(rules),
      id_(plan.id),
      config_(plan.config),
      isRelayed_(plan.relay.has_value()),
      linkType_(plan.link.linkType),
      linkIndex_(plan.link.linkIndex),
      userData_(plan.userData),
      home_(&opening.endpoint()),
      card_(plan.card),
      connection_(rules, *this, plan.id, plan.key, Clock::now()),
      plan_(plan),
      isHalfOpen_(!plan.isDialling),
      lastWork_(Clock::now()),
      file_(fileCargo_, rules.version,
            [this] { Tell([this](IRuxTcpSink& sink) { sink.OnFileStreamConnect(this, 0); }); }),
      media_(mediaCargo_, rules.version, [this](int kind, int audioFrames) {
        Tell([=](IRuxTcpSink& sink) { sink.OnMediaPushFrameEvent(0, kind, audioFrames); });
      }) {
  options_.connect = plan.connect;
  options_.pause = milliseconds(std::clamp(Settings(rules_.version).timerTick, 1, 50));
  if (plan.to) remote_ = *plan.to;
  if (plan.relay) relay_ = plan.relay->address;
  Log(rules_.version, "tcp construction ** =>> Count: %d\n", ++CountOf(rules_.version));
}

CRuxTcp::~CRuxTcp() {
  Log(rules_.version, "tcp ~destory ==> Count:%d\n", --CountOf(rules_.version));
}

// --- Called by applications

int CRuxTcp::SendFile(char* path) {
  constexpr int kLimit = 4 << 20;
  // File transfers are negotiated over the message channel.
  if (!path || !Copy(config_).msgChannelOn) return 0;
  Assign(config_.fileMode, 1);
  SetFloatDataSize(kLimit);
  return file_.SendFile(path);
}

int CRuxTcp::SendFileW(wchar_t* path) {
  std::string narrow = NarrowPath(path);
  return !narrow.empty() && SendFile(narrow.data());
}

void CRuxTcp::AddLife() {
  const std::lock_guard lock(mutex_);
  if (lives_++ == 0) self_ = shared_from_this();
}

void CRuxTcp::ReleaseLife() {
  std::shared_ptr<CRuxTcp> last;  // destroyed after mutex_ is unlocked
  {
    const std::lock_guard lock(mutex_);
    if (lives_ == 0) {
      Log(rules_.version, "stream %d is released more often than held\n", id_);
    } else if (--lives_ == 0) {
      last = std::move(self_);
    }
    // Once mutex_ is unlocked, other threads may destroy the stream, unless this call has released
    // the last life. As long as the endpoint exists, it reports the final release itself.
    if (!last || home_) return;
  }
  if (IRuxTcpSink* const sink = *sink_) sink->OnStreamFinalRelease(this);
}

bool CRuxTcp::HasLife() {
  const std::lock_guard lock(mutex_);
  return lives_ > 0;
}

void CRuxTcp::Destroy() {
  Close();
  int left = 0;
  {
    const std::lock_guard lock(mutex_);
    left = std::max(lives_ - 1, 0);
  }
  Log(rules_.version, "Ruxtcp close kernel ref is : %d\n", left);
  ReleaseLife();
}

void CRuxTcp::Close() {
  if (isClosed_.exchange(true)) return;
  Log(rules_.version, "*******************tcp close %d-%d ***********\n", id_, peerId_.load());
  isConnected_ = mayConnect_ = false;
  file_.SetFSink(nullptr);
  media_.Clear();
  hasRoom_.SetEvent();
  Wake();
}

// Returns how many queued bytes don't fit into the send window.
size_t CRuxTcp::CountBeyondWindow(Channel channel) {
  Options options = options_;
  options.config = Copy(config_);
  size_t room = options.Window(channel) * options.LargestPayload();
  if (channel == kData && rules_.reserve > 0) {
    room = std::min(room, rules_.reserve * options_.limit);
  }
  room -= std::min(room, onItsWay_[channel]);
  const size_t queued = CountQueued(channel);
  return queued - std::min(queued, room);
}

// Returns how many bytes of data count against the size of the send buffer.
size_t CRuxTcp::CountWaiting() {
  return onItsWay_[kData] + (rules_.reserve > 0 ? CountBeyondWindow(kData) : CountQueued(kData));
}

bool CRuxTcp::IsFull() {
  const bool hasLimit = options_.limit > 0 || !rules_.zeroIsNoLimit;
  return hasLimit && CountWaiting() > options_.limit;
}

int CRuxTcp::IsFullBuffs(int channel) {
  if (!isConnected_) return 1;
  const std::lock_guard lock(mutex_);
  return channel == kData && IsFull();
}

bool CRuxTcp::Queue(std::string_view message, Channel channel, Source source) {
  if (!isConnected_ || message.size() > kLongestMessage) return false;
  if (channel == kData && IsFullBuffs(channel)) return false;
  std::string frame = Frame(message);  // copied before locking, so that the worker isn't delayed
  {
    const std::lock_guard lock(mutex_);
    if (channel == kData && !Takes(source)) return false;
    outgoing_[channel].bytes += frame.size();
    outgoing_[channel].frames.push_back(std::move(frame));
  }
  info_.Add(channel == kData ? &IRuxInfo::dataSent : &IRuxInfo::messagesSent);
  Wake();
  return true;
}

// Queues data. If the stream can't accept it now, the caller can wait for the wait event. To make
// sure that no change is missed, the event is reset first, and then the state is checked again. A
// change before the reset is noticed by this check, and a change after the reset sets the event.
bool CRuxTcp::QueueData(std::string_view data, Source source) {
  if (Takes(source) && Queue(data, kData, source)) return true;
  hasRoom_.Reset();
  if (expectsNoRoom_) Close();
  if (mayConnect_ || (isConnected_ && (!Takes(source) || IsFullBuffs(kData)))) return false;
  hasRoom_.SetEvent();
  return Queue(data, kData, source);
}

// Returns false if the queue is full or contains more than half a second of data. Frames in this
// queue can't be discarded any more, so additional frames would arrive late.
bool CRuxTcp::HasRoomForMedia() {
  constexpr size_t kLeast = 100'000;  // used until the speed is known
  const int ms = 500 + std::atomic_ref(info_.minRtt).load(std::memory_order_relaxed);
  const size_t most = std::max<size_t>(kLeast, info_.GetCurrentSpeed(true) * ms / 1000);
  return !IsFullBuffs(kData) && GetAppBuffAndRuxWndBuffSize() <= most;
}

int CRuxTcp::SendBuff(unsigned char* data, int length) {
  return data && length > 0 && QueueData(Text(data, length), Source::kOther);
}

int CRuxTcp::SendMsg(unsigned char* data, int length) {
  if (length < 0 || (!data && length > 0)) return 0;
  return Copy(config_).msgChannelOn && Queue(Text(data, length), kMessages);
}

void CRuxTcp::SetMaxDataWindowSize(int channel, unsigned long packets) {
  if (channel != kMessages && channel != kData) return;
  const int size = static_cast<int>(std::min<unsigned long>(packets, ReceiveChannel::kWindow));
  Assign(channel == kData ? config_.dataWindowSize : config_.msgWindowSize, size);
}

int CRuxTcp::__DSendRuxBuff(sockaddr* to, unsigned char* data, int length) {
  IRivaRoz* const endpoint = GetRivaRoz();
  return endpoint ? endpoint->__DSendRuxBuff(to, data, length) : 0;
}

unsigned long CRuxTcp::GetAppBuffAndRuxWndBuffSize() {
  const std::lock_guard lock(mutex_);
  return CountQueued(kData) + onItsWay_[kData];
}

unsigned long CRuxTcp::GetBuffWindow(int channel) {
  if (channel != kMessages && channel != kData) return 0;
  const std::lock_guard lock(mutex_);
  return CountBeyondWindow(static_cast<Channel>(channel));
}

void CRuxTcp::SetTimeOut(int connect, int tick, int link) {
  const std::lock_guard lock(mutex_);
  const auto set = [](milliseconds& limit, int seconds) {
    if (seconds > 0) limit = std::chrono::seconds(seconds);
  };
  set(options_.connect, connect);
  set(options_.tick, tick);
  set(options_.silence, link);
  Log(rules_.version, "SetTimerTimeout %d-%d-%d ms\n", ToMs(options_.connect),
      ToMs(options_.silence), ToMs(options_.tick));
}

void CRuxTcp::SetFloatDataSize(int size) {
  const std::lock_guard lock(mutex_);
  options_.limit = std::max(size, 0);
}

int CRuxTcp::GetFloatDataSize() {
  const std::lock_guard lock(mutex_);
  return static_cast<int>(options_.limit);
}

void CRuxTcp::DetectReadedBuffSize(long& read, long& written) {
  read = partlyRead_;
  written = partlyWritten_;
}

IRivaRoz* CRuxTcp::GetRivaRoz() {
  const std::lock_guard lock(mutex_);
  return home_;
}

// --- Called by the endpoint

void CRuxTcp::SetWorker(std::shared_ptr<Worker> worker) {
  {
    const std::lock_guard lock(mutex_);
    if (!worker_) worker_ = std::move(worker);  // a stream must never have two workers
  }
  hasWork_ = false;
  Wake();
}

void CRuxTcp::Wake() {
  if (hasWork_.exchange(true)) return;
  Post({});
}

bool CRuxTcp::MayWait() {
  const std::lock_guard lock(mutex_);
  return Worker::MayWaitFor(worker_.get());
}

void CRuxTcp::ExpectNoRoom() {
  expectsNoRoom_ = true;
  hasRoom_.SetEvent();
}

void CRuxTcp::Refuse() {
  isRefused_ = true;
  Wake();
}

void CRuxTcp::Post(Arrival arrival) {
  std::shared_ptr<Worker> worker;
  {
    const std::lock_guard lock(mutex_);
    worker = worker_;
  }
  if (worker) worker->Post(shared_from_this(), std::move(arrival));
}

bool CRuxTcp::Leave() {
  isClosed_ = true;
  isConnected_ = mayConnect_ = false;
  connectEnded_.SetEvent();
  hasRoom_.SetEvent();
  const std::lock_guard lock(mutex_);
  home_ = nullptr;
  worker_.reset();
  return lives_ > 0;
}

void CRuxTcp::SetCard(std::shared_ptr<CMultCardTcp> card) {
  const std::lock_guard lock(mutex_);
  card_.swap(card);  // the previous one is destroyed after mutex_ is unlocked
}

std::shared_ptr<CMultCardTcp> CRuxTcp::card() {
  const std::lock_guard lock(mutex_);
  return card_;
}

// --- On the worker thread

void CRuxTcp::OnArrival(const Arrival& arrival, Outbox& outbox) {
  constexpr milliseconds kMostSilence{50};
  outbox_ = &outbox;
  Time now = Clock::now();
  const std::string_view datagrams = arrival.datagrams;
  for (size_t at = 0; at < datagrams.size() && !isClosed_; at += arrival.each) {
    const auto packet = ReadPacket(datagrams.substr(at, arrival.each), rules_.version);
    if (!packet) continue;
    if (packet->type == Packet::kConnect || !socket_) socket_ = arrival.socket;
    if (packet->type == Packet::kAck) info_.Add(&IRuxInfo::acksReceived);
    if (connection_.isMultiCard && packet->type == Packet::kData && packet->channel == kData) {
      const auto members = card();
      // The application doesn't read fast enough. Ignore the packet without an ack; the peer will
      // send it again later. An ack that reports the packet as missing would make the peer send it
      // again immediately, and reduce its rate.
      if (members && members->IsFull()) continue;
    }
    connection_.OnPacket(*packet, arrival.from, now);
    // The application may have spent a long time in its events. Send the collected packets now, or
    // the peer could consider the connection lost.
    if (const Time later = Clock::now(); later - now >= kMostSilence) {
      now = later;
      outbox.Flush();
    }
  }
}

Time CRuxTcp::Run(Outbox& outbox) {
  constexpr milliseconds kUntilDropped{1000};
  constexpr milliseconds kHousekeeping{300};
  outbox_ = &outbox;
  const Time now = Clock::now();
  if (hasWork_.exchange(false)) lastWork_ = now;
  // Read isClosed_ before taking the queued messages, so that the last messages aren't missed.
  const bool isClosed = isClosed_;
  TakeWork();
  if (isRefused_) connection_.Refuse(now);
  if (isClosed) {
    connection_.OnTime(now);
    EndCleanly();
  } else {
    if (plan_) Dial();
    connection_.OnTime(now);
    if (isConnected_ && now - lastChance_ >= kChance) OnFiftyMilliseconds(now);
  }
  Publish();
  if (connection_.state() != Connection::State::kOver) return connection_.NextTime();
  if (!hasEnded_) EndCleanly();
  // Applications may use the stream for some time after its end. A half-open stream was never
  // reported to them, so it is removed at once.
  const bool isInUse = now - std::max(lastWork_, connection_.lastReceive()) <= kUntilDropped;
  if (HasLife() || (isInUse && !isHalfOpen_)) return now + kHousekeeping;
  socket_.reset();
  opening_.Drop(*this);
  return Time::max();
}

void CRuxTcp::TakeWork() {
  Outgoing outgoing[2];
  {
    const std::lock_guard lock(mutex_);
    connection_.options = options_;
    for (const Channel channel : {kMessages, kData}) {
      queued_[channel] += outgoing_[channel].bytes;
      std::swap(outgoing[channel], outgoing_[channel]);
    }
  }
  connection_.options.config = Copy(config_);
  for (const Channel channel : {kMessages, kData}) {
    for (std::string& frame : outgoing[channel].frames) {
      connection_.Queue(std::move(frame), channel);
    }
  }
}

void CRuxTcp::Dial() {
  const StreamPlan plan = *std::exchange(plan_, std::nullopt);
  if (!plan.isDialling) return;
  connection_.isMultiCard = plan.card != nullptr;
  connection_.linkType = plan.link.linkType;
  connection_.linkIndex = plan.link.linkIndex;
  if (plan.to) {
    connection_.Dial(*plan.to, plan.relay, Clock::now());
  } else {
    connection_.Close(Clock::now());
    ReportConnect(3);
  }
}

// Closes the connection if it is still open, ends the transfers and wakes all waiting threads. Only
// the first call has an effect.
void CRuxTcp::EndCleanly() {
  if (std::exchange(hasEnded_, true)) return;
  if (rules_.version == Version::kOne && isClosed_) {
    Log(rules_.version, "====local close %d-%d broken event====\n", id_, peerId_.load());
  }
  connection_.Close(Clock::now());
  isConnected_ = mayConnect_ = false;
  file_.OnBroken();
  media_.Clear();
  if (const auto members = card()) members->OnGone(*this);
  SetCard(nullptr);
  connectEnded_.SetEvent();
  hasRoom_.SetEvent();
  lastWork_ = Clock::now();
}

void CRuxTcp::End(Outbox& outbox) {
  outbox_ = &outbox;
  Close();
  // Send the messages that the application has queued just before.
  TakeWork();
  connection_.OnTime(Clock::now());
  EndCleanly();
  outbox.Flush();
  socket_.reset();
}

void CRuxTcp::OnFiftyMilliseconds(Time now) {
  lastChance_ = now;
  info_.UpDateCurrentSpeed();
  if (const auto members = card()) {
    members->OnRoom();
  } else {
    Tell([this](IRuxTcpSink& sink) { sink.OnStreamChancetoFillBuff(this); });
    CallBack(6, 0);
  }
  const auto limit = connection_.rate().Limit();
  if (!limit || !followsRate_) return;
  const std::lock_guard lock(mutex_);
  options_.limit = *limit;
}

void CRuxTcp::Publish() {
  info_.Take(connection_);
  partlyRead_ = static_cast<long>(connection_.receiving(kData).messages.waiting());
  partlyWritten_ = static_cast<long>(connection_.sending(kData).arrived.waiting());
  if (!connection_.isDialling()) {
    const auto members = card();
    opening_.OnHeld(*this, connection_.held() + (members ? members->CountHeld(*this) : 0));
  }
  const std::lock_guard lock(mutex_);
  for (const Channel channel : {kMessages, kData}) {
    queued_[channel] = connection_.sending(channel).queued();
    onItsWay_[channel] = connection_.sending(channel).onItsWay();
  }
}

void CRuxTcp::SendDatagram(std::string_view datagram, const sockaddr_in& to) {
  if (!socket_) socket_ = opening_.FirstSocket();
  if (socket_) outbox_->Add(socket_, datagram, to);
}

template <typename Report>
void CRuxTcp::Tell(const Report& report) {
  IRuxTcpSink* const sink = *sink_;
  if (sink && !isClosed_) report(*sink);
}

void CRuxTcp::CallBack(int event, int code, std::string_view data) {
  if (isClosed_) return;
  opening_.endpoint().CallBack(event, code, this, Bytes(data), static_cast<int>(data.size()));
}

void CRuxTcp::OnConnected() {
  peerId_ = connection_.peerId();
  remote_ = connection_.peer();
  if (!connection_.isDialling()) relay_ = connection_.relay();
  isRelayed_ = connection_.relayKey().has_value();
  linkType_ = connection_.linkType;
  linkIndex_ = connection_.linkIndex;
  // A multi-card stream keeps its fragments until a write event reports that they have arrived.
  if (connection_.isMultiCard) Assign(config_.writeEventsOn, 1);
  isConnected_ = !isClosed_;
  if (std::exchange(isHalfOpen_, false)) opening_.OnAccepted(*this);
  mayConnect_ = false;
  hasRoom_.SetEvent();
  if (connection_.isDialling()) Tools(rules_.version)->TraceAddr(GetRemoteAddr());
  Log(rules_.version, "Rux Stream OnConnected %d\n", id_);
  ReportConnect(0);
}

// Reports the time-out to the application if this side has opened the stream. The application
// doesn't know about an accepted stream whose handshake wasn't completed.
void CRuxTcp::OnTimedOut() {
  const Time now = Clock::now();
  isRelayed_ = false;
  if (!connection_.isDialling()) {
    return Log(rules_.version, "%d ** HALF LINK ** TIME OUT %d ms src - des: %d - %d\n", 0,
               ToMs(now - connection_.lastReceive()), id_, connection_.peerId());
  }
  Log(rules_.version, "TryConnect timeout %d\n", ToMs(now - connection_.start()));
  ReportConnect(3);
}

void CRuxTcp::ReportConnect(int result) {
  if (const auto members = card()) members->OnMemberConnected(*this, result == 0);
  CRivaRozImp& endpoint = opening_.endpoint();
  if (!isClosed_) {
    endpoint.CallBack(0, result, this, reinterpret_cast<unsigned char*>(&endpoint), 0);
  }
  if (!*sink_) Log(rules_.version, "Rux OnConnected no callback sink %d\n", id_);
  Tell([=, this](IRuxTcpSink& sink) { sink.OnStreamConnect(this, result); });
  connectEnded_.SetEvent();
}

void CRuxTcp::OnBroken(bool isSilent) {
  const bool wasConnected = isConnected_.exchange(false);
  isRelayed_ = false;
  hasRoom_.SetEvent();
  if (isSilent) {
    Log(rules_.version, "%d LINK TIME OUT %d ms src - des: %d - %d\n", connection_.isDialling(),
        ToMs(Clock::now() - connection_.lastReceive()), id_, peerId_.load());
  }
  if (!wasConnected) return;
  if (rules_.version == Version::kOne) {
    Log(rules_.version,
        isSilent ? "====ruxtcp timeout event at stream %d-%d - %d broken event====\n"
                 : "====ruxtcp recv remote close event at stream %d-%d - %d broken event====\n",
        id_, peerId_.load(), isSilent);
  }
  file_.OnBroken();
  if (!card()) Tell([this](IRuxTcpSink& sink) { sink.OnStreamBroken(this); });
  CallBack(5, isSilent);
}

void CRuxTcp::OnRead(Channel channel, std::string_view message) {
  // One packet can complete many messages, and the application may spend a long time on each. So
  // check before each message whether a keep-alive packet is due.
  if (connection_.ShowLife(Clock::now())) outbox_->Flush();
  const int length = static_cast<int>(message.size());
  info_.Add(channel == kData ? &IRuxInfo::dataRead : &IRuxInfo::messagesRead);
  info_.Take(connection_);  // the application may read the statistics in this event
  if (channel == kData && connection_.isMultiCard) {
    // Handle the fragment even if this stream is closing. The peer already knows that it has
    // arrived, and won't send it again.
    return opening_.cards().OnRead(*this, card(), message);
  }
  if (isClosed_) return;
  if (channel == kMessages) {
    if (IsCommand(message)) {
      file_.OnCommand(message);
    } else {
      Tell([&](IRuxTcpSink& sink) { sink.OnStreamMsgRead(this, Bytes(message), length); });
    }
    CallBack(1, 0, message);
  } else if (file_.IsOffered()) {
    file_.OnData(message);
  } else {
    Tell([&](IRuxTcpSink& sink) { sink.OnStreamRead(this, Bytes(message), length); });
    CallBack(3, 0, message);
  }
}

void CRuxTcp::OnWritten(Channel channel, std::string_view message) {
  const int length = static_cast<int>(message.size());
  info_.Add(channel == kData ? &IRuxInfo::dataWritten : &IRuxInfo::messagesWritten);
  if (isClosed_) return;
  if (channel == kMessages) {
    if (!IsCommand(message)) {
      Tell([&](IRuxTcpSink& sink) { sink.OnStreamMsgWrite(this, Bytes(message), length); });
    }
    CallBack(2, 0, message);
  } else if (connection_.isMultiCard) {
    if (const auto members = card()) members->OnMemberWritten(message);
  } else if (file_.IsInFileMode()) {
    file_.OnWritten(message.size());
  } else {
    Tell([&](IRuxTcpSink& sink) { sink.OnStreamWrite(this, Bytes(message), length); });
    CallBack(4, 0, message);
  }
}

void CRuxTcp::OnRoom() {
  Publish();
  if (!IsFullBuffs(kData)) hasRoom_.SetEvent();
  if (isClosed_) return;
  media_.SendFrames();
  file_.OnRoom();
  int room;
  {
    const std::lock_guard lock(mutex_);
    const size_t taken = rules_.reserve > 0 ? onItsWay_[kData] : CountWaiting();
    room = static_cast<int>(options_.limit) - static_cast<int>(taken);
  }
  Tell([=, this](IRuxTcpSink& sink) { sink.OnStreamNeedMoreData(this, room); });
  if (const auto members = card()) members->OnRoom();
}

void CRuxTcp::OnTick() {
  Tell([this](IRuxTcpSink& sink) { sink.OnStreamLinkIdle(this); });
}

void CRuxTcp::OnRelayDone(uint32_t key) {
  if (rules_.closesRelayChannel) opening_.endpoint().relayChannels().CloseChannel(key);
}

}  // namespace rux
