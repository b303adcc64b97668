// The device connections of one embed, and the way of their news to its windows and its page.
#pragma once

#include <atomic>
#include <memory>

#include "connection/events.h"
#include "connection/manager.h"
#include "display_api.h"

// Hears the connections' events on their own threads.
class Delivery : public connection::Events {
 public:
  Delivery(const GLES_Callback& page, GLES_ConnectorManager* holder)
      : page_(page), holder_(*holder), handle_(reinterpret_cast<long>(holder)) {}

  // Null while there are no windows. It outlives every connection.
  void SetRenderState(GLES_STRUCT* state) { renderState_ = state; }
  GLES_STRUCT* RenderState() const { return renderState_; }

  void OnPicture(long conn, int window, const connection::Picture& picture) override;
  void OnStatus(long conn, int window, connection::Status status, int code) override;
  void OnSearchRecData(long conn, const connection::Recording& found, bool last) override;
  void OnPlaybackTimeUpdate(long conn, uint64_t ms, long seconds) override;
  void OnLoadDownProgressUpdate(long conn, uint64_t ms, long progress) override;
  void OnVconData(long conn, std::string_view data) override;
  void OnAudioData(long conn, std::span<const int16_t> pcm) override;
  void OnFisheyeNotify(long conn, int installMode);
  bool TakesUnseenPictures() const override { return page_.onRawFrame != nullptr; }

 private:
  const GLES_Callback page_;
  GLES_ConnectorManager& holder_;
  const long handle_;
  std::atomic<GLES_STRUCT*> renderState_{nullptr};
};

struct GLES_ConnectorManager {
  explicit GLES_ConnectorManager(const GLES_Callback& page)
      : manager(nullptr), delivery(page, this), connections(delivery) {
    manager = &connections;
  }

  ConnectManager2* manager;  // first: some exported functions take the holder's address for it
  Delivery delivery;
  ConnectManager2 connections;  // ends before what it reports to
};
