#include "connection/connectors/p2p_link_connector.h"

#include <span>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"
#include "base/verify_token.h"
#include "p2p_link/device_requests.h"

namespace connection {
namespace {

constexpr int kNoDevice = -1;
constexpr int kNoSession = 100;
constexpr int kAnyRecordType = 15;
// A search ends after this many recordings, no matter how many the device reports.
constexpr int kMaxRecords = 100'000;

}  // namespace

// --- The base class LinkConnector

LinkConnector::LinkConnector(std::shared_ptr<DeviceEvents> events)
    : subscriber_{.events = std::move(events)} {}

LinkConnector::~LinkConnector() {
  playBackStop();
  if (session_) session_->RemoveSubscriber(subscriber_);
}

int LinkConnector::connect2(const std::string& id, const std::string& address, uint16_t port,
                            const std::string& token) {
  const auto login = base::VerifyDecode(token, VLNK_LONGEST_NAME);
  if (!login) return p2p_link::kInvalidCall;
  const int result = connect3(id, address, port);
  return result == 0 ? loginP2P(login->user, login->password) : result;
}

int LinkConnector::LogInToSession(const std::string& user, const std::string& password,
                                  base::milliseconds timeout) {
  const int result =
      p2p_link::LogIn(session_->clientSession(), user, password, timeout, stopSource_.get_token());
  if (result != 0) return result;
  return session_->AddSubscriber(subscriber_) ? 0 : p2p_link::kNoReply;
}

int LinkConnector::openChannel(int channel, int stream, bool open) {
  if (!session_) return kNoDevice;
  return open ? session_->OpenChannel(subscriber_, channel, stream)
              : session_->CloseChannel(subscriber_);
}

int LinkConnector::ptzCtrl(int channel, int action, bool, int speedOrPreset, int extraParameter) {
  if (!session_) return kNoDevice;
  return p2p_link::MoveCamera(session_->clientSession(), channel, action, speedOrPreset,
                              extraParameter);
}

void* LinkConnector::vconCreate(const char*) {
  // The SDK needs no data channels. Return any pointer except null, which would mean a failure.
  return &subscriber_;
}

int LinkConnector::vconSend(void*, std::string_view data) {
  return session_ ? session_->SendSetupRequest(subscriber_, data, stopSource_.get_token())
                  : kNoDevice;
}

void LinkConnector::vconDestroy(void*) {}

int LinkConnector::call(int channel) {
  return session_
             ? p2p_link::StartVoiceCall(session_->clientSession(), channel, stopSource_.get_token())
             : kNoDevice;
}

int LinkConnector::hangup() {
  return session_ ? p2p_link::EndVoiceCall(session_->clientSession()) : kNoDevice;
}

int LinkConnector::talkSend(const DeviceFrame& sound) {
  return session_ ? p2p_link::SendVoice(session_->clientSession(), sound) : kNoDevice;
}

std::optional<int> LinkConnector::findFiles(
    int channel, int start, int end, const std::function<void(const Recording&)>& onRecording) {
  const uint8_t channels[] = {static_cast<uint8_t>(channel)};
  const auto selection = p2p_link::MakeRecordingSelection(channels, start, end, kAnyRecordType);
  const std::stop_token stop = stopSource_.get_token();
  if (!session_ || !selection || !session_->AcquireSearchSlot(stop)) return std::nullopt;

  p2p_link::RecordSearch search(session_->clientSession().shared_from_this(), *selection);
  int count = 0;
  while (const replay_page_t* page = search.FetchNextPage(stop)) {
    for (const replay_record& record : std::span(page->records, page->count)) {
      if (stop.stop_requested()) break;
      onRecording({.start = record.begin_time,
                   .end = record.end_time,
                   .type = static_cast<uint8_t>(record.type)});
    }
    count += page->count;
    // If the device hasn't sent the total number of recordings, stop here. It would answer the next
    // request with the first page again.
    if (page->count == 0 || search.totalRecords() == 0 || count >= kMaxRecords) break;
  }
  session_->ReleaseSearchSlot();
  return end;
}

bool LinkConnector::playBackStart(int channel, int start, int end) {
  playBackStop();
  const uint8_t channels[] = {static_cast<uint8_t>(channel)};
  const auto selection = p2p_link::MakeRecordingSelection(channels, start, end, kAnyRecordType);
  playbackSession_ = selection ? OpenPlaybackSession() : nullptr;
  if (!playbackSession_) return false;
  playbackSession_->SetPlaybackReceiver(subscriber_.events);
  playback_ =
      p2p_link::Playback::Start(playbackSession_->clientSession().shared_from_this(), *selection);
  if (!playback_) playBackStop();
  return playback_ != nullptr;
}

int LinkConnector::playBackPause() {
  return playback_ ? playback_->Pause() : kNoDevice;
}

int LinkConnector::playBackContinue() {
  return playback_ ? playback_->Resume() : kNoDevice;
}

void LinkConnector::playBackStop() {
  if (!playbackSession_) return;
  playbackSession_->SetPlaybackReceiver(nullptr);
  if (playback_) playback_->Stop();
  playback_ = nullptr;
  playbackSession_ = nullptr;
}

// --- The connector with a shared session

RUV2OVonnectorVLNKSDK::RUV2OVonnectorVLNKSDK(std::shared_ptr<DeviceEvents> events)
    : LinkConnector(std::move(events)) {}

RUV2OVonnectorVLNKSDK::~RUV2OVonnectorVLNKSDK() {
  LeaveSession();
}

int RUV2OVonnectorVLNKSDK::connect3(const std::string& id, const std::string& address,
                                    uint16_t port) {
  LeaveSession();
  target_ = {id, address, port};
  return JoinSession();
}

int RUV2OVonnectorVLNKSDK::JoinSession() {
  session_ = sessionPool_->AcquireSession(target_);
  wasSessionOpen_ = session_->isConnected();
  const int result = session_->WaitUntilConnected(stopSource_.get_token());
  if (result != 0) {
    LeaveSession();
    return result;
  }
  base::pluginLog(base::kLogResult, "## Vlnk %s device ID:%s IP:%s",
                  wasSessionOpen_ ? "find" : "add", target_.id.c_str(), target_.address.c_str());
  return 0;
}

void RUV2OVonnectorVLNKSDK::LeaveSession() {
  if (!session_) return;
  session_->RemoveSubscriber(subscriber_);
  sessionPool_->ReleaseSession(session_);
  session_ = nullptr;
}

int RUV2OVonnectorVLNKSDK::loginP2P(const std::string& user, const std::string& password) {
  user_ = user;
  password_ = password;
  if (!session_) return kNoSession;
  if (!wasSessionOpen_) return LogInToSession(user, password, p2p_link::kLoginTimeout);

  // The session was opened some time ago, and the device may have become unreachable since then. So
  // try a short timeout first.
  constexpr std::chrono::seconds kSharedLoginTimeout{2};
  const auto start = base::Clock::now();
  int result = LogInToSession(user, password, kSharedLoginTimeout);
  if (result == p2p_link::kNoReply && session_->HasReceivedDataSince(start)) {
    // The device has sent other data, so it is only busy. Try again with the normal timeout.
    result = LogInToSession(user, password, p2p_link::kLoginTimeout);
  }
  const bool isDead = result == p2p_link::kInvalidCall || result == p2p_link::kNoReply ||
                      result == p2p_link::kNotSent;
  if (!isDead || stopSource_.stop_requested()) return result;
  sessionPool_->RemoveSession(session_);
  session_->ReportDeviceLost(VLNK_LOST);
  LeaveSession();
  result = JoinSession();
  return result == 0 ? LogInToSession(user, password, p2p_link::kLoginTimeout) : result;
}

std::shared_ptr<LinkSession> RUV2OVonnectorVLNKSDK::OpenPlaybackSession() {
  const std::stop_token stop = stopSource_.get_token();
  std::shared_ptr<LinkSession> session = sessionPool_->OpenSession(target_);
  int result = session->WaitUntilConnected(stop);
  if (result == 0) {
    result =
        p2p_link::LogIn(session->clientSession(), user_, password_, p2p_link::kLoginTimeout, stop);
  }
  if (result == 0) return session;
  base::pluginLog(base::kLogResult, "[connection] no session for the playback: %d", result);
  return nullptr;
}

// --- The connector with its own session

RUV2OVonnector2::RUV2OVonnector2(std::shared_ptr<DeviceEvents> events)
    : LinkConnector(std::move(events)) {}

int RUV2OVonnector2::connect3(const std::string& id, const std::string& address, uint16_t port) {
  constexpr uint16_t kLinkPort = 10000;
  if (port != 0 && port != kLinkPort) return kNoDevice;
  session_ = sessionPool_->OpenSession({id, address, port});
  const int result = session_->WaitUntilConnected(stopSource_.get_token());
  if (result != 0) session_ = nullptr;
  return result;
}

int RUV2OVonnector2::loginP2P(const std::string& user, const std::string& password) {
  return session_ ? LogInToSession(user, password, p2p_link::kLoginTimeout) : kNoSession;
}

}  // namespace connection
