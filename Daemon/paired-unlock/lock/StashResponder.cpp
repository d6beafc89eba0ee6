#include "Daemon/paired-unlock/lock/StashResponder.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "vuvidir/Logs.h"

StashResponder::StashResponder(SDUnlockSessionManager& manager)
    : manager_(manager), sessionTimer_(manager.queue, [this] { finish(); }) {}

void StashResponder::handleStashKeyExchangeRequest(ByteView data) {
    const auto request = manager_.parseOrEmpty<SDUnlockStashKeyExchangeRequest>(data);
    SDUnlockStashKeyExchangeResponse response;
    response.sessionID = request.sessionID;
    if (request.key.has()) {
        manager_.stashBagSession =
            manager_.securityManager()->stashBagSessionAsOriginator(SDUnlockSecurityManager::Role::responder);
        if (const auto key = manager_.stashBagSession.stepSessionWithData(request.key.value())) response.key = *key;
    } else {
        paired_unlock_log.error("Stash: No key is exchange request = %@", request);
    }

    if (response.key.has()) {
        sessionTimer_.arm(SDUnlockRoundTripTimeout);
    } else {
        response.errorCode = kSFUnlockErrorGeneric;
        finish();
    }
    manager_.send(SDUnlockMessageType::stashKeyExchangeResponse, response,
                  lastSend_.onFailure([this](const Error&) { finish(); }));
}

void StashResponder::handleStashToken(ByteView data) {
    const auto message = manager_.parseOrEmpty<SDUnlockStashToken>(data);
    SDUnlockStashConfirmation confirmation;
    confirmation.sessionID = message.sessionID;
    confirmation.success =
        message.stashToken.has() && manager_.stashBagSession.stepSessionWithData(message.stashToken.value());
    finish();
    manager_.send(SDUnlockMessageType::stashConfirmation, confirmation,
                  [](const Error& error) { paired_unlock_log.error("Failed to send stash confirmation: %@", error); });
}

void StashResponder::finish() {
    lastSend_.forget();
    sessionTimer_.cancel();
    manager_.resetStashState();
}
