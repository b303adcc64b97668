// The requests that a client can send to its device, except for those about recordings. Functions
// with an int result return a code from client_session.h or the device's status.
#pragma once

#include <stop_token>
#include <string>

#include "p2p_link/client_session.h"

namespace p2p_link {

constexpr std::chrono::seconds kLoginTimeout{10};

int LogIn(ClientSession& session, const std::string& user, const std::string& password,
          base::milliseconds timeout = kLoginTimeout, std::stop_token stop = {});
// Sends a log-in request without waiting for the reply. ClientEvents::OnRequestResult receives the
// result.
int SendLoginRequest(ClientSession& session, const std::string& user, const std::string& password);
// Requests a nonce from the device: a string of up to 63 bytes. The caller must sign it and pass
// the signature to LogInWithSignature. Returns nullopt if the device sends no nonce.
std::optional<std::string> GetNonce(ClientSession& session);
int LogInWithSignature(ClientSession& session, std::string_view authInfo,
                       std::string_view signature);

int CloseStream(ClientSession& session, uint32_t channel, uint32_t stream);
int MoveCamera(ClientSession& session, uint32_t channel, uint32_t action, uint32_t speedOrPreset,
               uint32_t extraParameter);
int SendSetupRequest(ClientSession& session, std::string_view data, std::stop_token stop = {});
int SendVconData(ClientSession& session, uint32_t channel, std::string_view data);

int StartVoiceCall(ClientSession& session, uint32_t channel, std::stop_token stop = {});
int EndVoiceCall(ClientSession& session);
int SendVoice(ClientSession& session, const base::DeviceFrame& voice);

}  // namespace p2p_link
