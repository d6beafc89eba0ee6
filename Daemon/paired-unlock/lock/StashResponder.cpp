/*
 * Answers the two messages with which a phone sets up a stash bag. The key exchange request opens
 * a session and is answered with its key; the token steps that session once more, and the result
 * goes back as a confirmation. The session is kept only between the two, and a timeout or a failed
 * send drops it.
 */
#include "Daemon/paired-unlock/lock/StashResponder.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "vuvidir/Logs.h"

StashResponder::StashResponder(SDUnlockSessionManager& manager)
    : manager_(manager), sessionTimer_(manager.queue, [this] { reset(); }) {}

void StashResponder::handleStashKeyExchangeRequest(ByteView data) {
    const auto request = manager_.parseOrEmpty<SDUnlockStashKeyExchangeRequest>(data);
    SDUnlockStashKeyExchangeResponse response;
    response.sessionID = request.sessionID;
    if (request.key.has()) {
        stashBagSession_ =
            manager_.securityManager()->stashBagSessionAsOriginator(SDUnlockSecurityManager::Role::responder);
        if (const auto key = stashBagSession_.stepSessionWithData(request.key.value())) response.key = *key;
    } else {
        paired_unlock_log.error("Stash: No key is exchange request = %@", request);
    }

    if (response.key.has()) {
        sessionTimer_.arm(SDUnlockRoundTripTimeout);
    } else {
        response.errorCode = kSFUnlockErrorGeneric;
        // Has to come before the send below, since reset() forgets the last send and would lose
        // the failure handler set there.
        reset();
    }
    manager_.send(SDUnlockMessageType::stashKeyExchangeResponse, response,
                  lastSend_.onFailure([this](const Error&) { reset(); }));
}

void StashResponder::handleStashToken(ByteView data) {
    const auto message = manager_.parseOrEmpty<SDUnlockStashToken>(data);
    SDUnlockStashConfirmation confirmation;
    confirmation.sessionID = message.sessionID;
    confirmation.success = message.stashToken.has() && stashBagSession_.stepSessionWithData(message.stashToken.value());
    // The outcome is already in the confirmation, so the session can go before that is sent.
    reset();
    manager_.send(SDUnlockMessageType::stashConfirmation, confirmation,
                  [](const Error& error) { paired_unlock_log.error("Failed to send stash confirmation: %@", error); });
}

void StashResponder::reset() {
    lastSend_.forget();
    sessionTimer_.cancel();
    stashBagSession_ = {};
}
