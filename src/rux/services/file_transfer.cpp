#include "rux/services/file_transfer.h"

#include <utility>

namespace rux {

CFileBase::CFileBase(StreamOutput& stream, Version version, std::function<void()> onFirstOffer)
    : onFirstOffer_(std::move(onFirstOffer)),
      sender_(stream, version, events_),
      receiver_(stream, version, events_) {}

void CFileBase::OnFileCommand(std::string_view message) {
  const auto command = ReadFileCommand(message);
  if (!command) return;
  switch (command->type) {
    case FileCommand::kOffer:
      if (const auto offer = ReadFileOffer(command->payload)) {
        receiver_.PrepareForFileOffer();
        if (!IsInFileMode()) onFirstOffer_();
        receiver_.OnOffer(*offer);
      }
      break;
    case FileCommand::kCancelSend:
      receiver_.OnSenderCancelled();
      break;
    case FileCommand::kReceiveCancelled:
      events_.Deliver({[](IRuxFSink& sink) { sink.OnFileCancelAck(0); }});
      break;
    default:
      sender_.OnCommand(*command);
  }
}

// Stops both directions before the application is notified.
void CFileBase::OnStreamBroken() {
  FileEvents::PendingEvents pendingEvents;
  receiver_.OnStreamBroken(pendingEvents);
  sender_.OnStreamBroken(pendingEvents);
  events_.Deliver(pendingEvents);
}

}  // namespace rux
