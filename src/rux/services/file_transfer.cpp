#include "rux/services/file_transfer.h"

#include <utility>

namespace rux {

CFileBase::CFileBase(Carrier& stream, Version version, std::function<void()> onFirstOffer)
    : onFirstOffer_(std::move(onFirstOffer)),
      sender_(stream, version, events_),
      receiver_(stream, version, events_) {}

void CFileBase::OnCommand(std::string_view message) {
  const auto command = ReadFileCommand(message);
  if (!command) return;
  switch (command->type) {
    case FileCommand::kOffer:
      if (const auto offer = ReadFileOffer(command->payload)) {
        receiver_.BeginOffer();
        if (!IsInFileMode()) onFirstOffer_();
        receiver_.OnOffer(*offer);
      }
      break;
    case FileCommand::kCancelSend:
      receiver_.OnSendCancelled();
      break;
    case FileCommand::kReceiveCancelled:
      events_.Tell({[](IRuxFSink& sink) { sink.OnFileCancelAck(0); }});
      break;
    default:
      sender_.OnCommand(*command);
  }
}

// Stops both directions before the application is notified.
void CFileBase::OnBroken() {
  FileEvents::Reports reports;
  receiver_.OnBroken(reports);
  sender_.OnBroken(reports);
  events_.Tell(reports);
}

}  // namespace rux
