#include "Daemon/paired-unlock/key/StashRequest.h"

#include "vuvidir/Logs.h"

namespace {
constexpr Duration stashAnswerTimeout = 20s;
}

StashRequest::StashRequest(SDUnlockSessionManager& manager)
    : manager_(manager), stashTimer_(manager.queue, [this] {
          notifyStashStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorNoResponse, "Other side never responded"));
      }) {}

void StashRequest::establishStashBag(SFUnlockProtocol::FlagReply reply) {
    stashHandlers_.push_back(std::move(reply));
    if (stashHandlers_.size() == 1 && !initiateStashBagCreation())
        notifyStashStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorGeneric, "Could not initiate stash creation"));
}

bool StashRequest::initiateStashBagCreation() {
    const auto security = manager_.securityManager();
    const SecureBytes secret = security->secret.escrowData();
    if (secret.empty()) return false;
    stashBagSession_ = security->stashBagSessionAsOriginator(SDUnlockSecurityManager::Role::originator, secret);
    const auto key = stashBagSession_.stepSessionWithData();
    if (!key) return false;

    SDUnlockStashKeyExchangeRequest request;
    request.sessionID = manager_.generateSessionID();
    request.key = *key;
    manager_.send(SDUnlockMessageType::stashKeyExchangeRequest, request, restartStashTimer());
    return true;
}

void StashRequest::handleStashKeyExchangeResponse(ByteView data) {
    const auto response = manager_.parseOrEmpty<SDUnlockStashKeyExchangeResponse>(data);
    if (!response.key.has()) {
        const std::uint32_t code = response.errorCode.has() ? response.errorCode.value() : kSFUnlockErrorBadMessage;
        paired_unlock_log.error("Error in stash key response = %d", code);
        return notifyStashStateWithError(SFUnlockErrorWithCode(code, "Error getting repsonse key"));
    }
    const auto token = stashBagSession_.stepSessionWithData(response.key.value());
    if (!token) {
        paired_unlock_log.error("Failed to create stash token");
        return notifyStashStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorGeneric, "Error creating stash token"));
    }
    SDUnlockStashToken message;
    message.sessionID = response.sessionID;
    message.stashToken = *token;
    manager_.send(SDUnlockMessageType::stashToken, message, restartStashTimer());
}

void StashRequest::handleStashConfirmation(ByteView data) {
    if (manager_.parseOrEmpty<SDUnlockStashConfirmation>(data).success) return notifyStashStateWithError({});
    notifyStashStateWithError(
        SFUnlockErrorWithCode(kSFUnlockErrorGeneric, "Other device failed to confirm stash setup"));
}

SDUnlockSessionManager::ErrorHandler StashRequest::restartStashTimer() {
    stashTimer_.arm(stashAnswerTimeout);
    return lastSend_.onFailure([this](const Error&) {
        notifyStashStateWithError(SFUnlockErrorWithCode(kSFUnlockErrorBadMessage, "Message failed to send"));
    });
}

void StashRequest::notifyStashStateWithError(const Error& error) {
    paired_unlock_log.notice("Calling stash handler with error = %@", error);
    reset();
    for (const auto& handler : std::exchange(stashHandlers_, {})) handler(!error, error);
}

void StashRequest::reset() {
    lastSend_.forget();
    stashTimer_.cancel();
    stashBagSession_ = {};
}
