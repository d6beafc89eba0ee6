/*
 * Answers a phone that wants to unlock this device, in two steps that share one session. A key
 * exchange request is checked for lost mode, wrist and motion and answered with a key; the auth
 * token that follows is checked afresh and steps the session again, and the outcome goes back as a
 * confirmation. unlockSessionID_ marks an exchange under way, and waitingForAuthToken_ that its
 * key step succeeded. A failed check goes through giveUp(), which tells the phone the reason.
 */
#include "Daemon/paired-unlock/lock/UnlockResponder.h"

#include "Daemon/paired-unlock/SDUnlockTimeouts.h"
#include "platform/queues/Engine.h"
#include "platform/sensors/WearerFacts.h"
#include "vuvidir/Logs.h"

namespace {

bool lostModeEnabled() {
    const bool isLost = Facts().get(facts::lostMode);
    paired_unlock_log.notice("lostModeEnabled = %@", isLost);
    return isLost;
}

// On the wrist and with motion, only the request itself can be at fault: its key or its
// usingRecord is missing. The other three reasons win over an incomplete request.
std::uint32_t reasonForRefusing(bool onWrist, bool motion) {
    using namespace SDUnlockResetReason;
    if (onWrist) return motion ? requestIncomplete : onWristWithoutMotion;
    return motion ? offWristWithMotion : offWristWithoutMotion;
}

}  // namespace

UnlockResponder::UnlockResponder(SDUnlockSessionManager& manager, const Wrist& wrist)
    : manager_(manager), wrist_(wrist), unlockTimer_(manager.queue, [this] { reset(); }) {}

void UnlockResponder::handleSessionKeyExchangeRequest(ByteView data) {
    const auto request = manager_.parseOrEmpty<SDUnlockSessionKeyExchangeRequest>(data);
    if (!request.sessionID.has()) {
        paired_unlock_log.error("No session ID in request");
        // With no ID to answer to, 0 is sent in its place.
        return giveUp(0, SDUnlockResetReason::requestWithoutSessionID);
    }
    // Starting over for a repeated request would replace the session that the running exchange
    // still needs.
    if (unlockSessionID_ == request.sessionID.value())
        return paired_unlock_log.notice("Received request for session in progress");
    if (lostModeEnabled()) {
        paired_unlock_log.notice("Lost mode = %@; not unlocking.", true);
        return giveUp(request.sessionID, SDUnlockResetReason::lostMode);
    }

    // Set before the wrist is asked, because the answer may come later and a repeat of the request
    // has to be recognised meanwhile. The handler keeps its own copy of the request for the same
    // reason.
    unlockSessionID_ = request.sessionID.value();
    wrist_.getWristAndMotionStateWithCompletionHandler([this, request](bool onWrist, bool motion) {
        if (onWrist && motion && request.key.has() && request.usingRecord.has()) return answerKey(request);
        paired_unlock_log.notice("Resetting (on wrist = %@, motion detected = %@, exchange request = %@)", onWrist,
                                 motion, request);
        giveUp(request.sessionID, reasonForRefusing(onWrist, motion));
    });
}

void UnlockResponder::answerKey(const SDUnlockSessionKeyExchangeRequest& request) {
    using UsingEscrow = SDUnlockSecurityManager::UsingEscrow;
    unlockAuthSession_ = manager_.securityManager()->unlockSessionAsOriginator(
        SDUnlockSecurityManager::Role::responder, request.usingRecord ? UsingEscrow::yes : UsingEscrow::no);
    const auto stepData = unlockAuthSession_.stepSessionWithData(request.key.value());
    if (!stepData)
        paired_unlock_log.error(unlockAuthSession_.recordExists() ? "Could not step for ephemeral key response"
                                                                  : "Could not create unlock session");
    waitingForAuthToken_ = static_cast<bool>(stepData);
    sendKeyExchangeResponse(stepData, request.sessionID);
    // A failed step is still answered, with keyFailed. The reset has to follow that send, which
    // starts the timer.
    if (!stepData) reset();
}

void UnlockResponder::sendKeyExchangeResponse(const std::optional<Bytes>& stepData, std::uint32_t sessionID) {
    SDUnlockSessionKeyExchangeResponse response;
    response.sessionID = sessionID;
    if (stepData)
        response.key = *stepData;
    else
        response.keyFailed = true;
    // One deadline covers both timeouts added together. When it passes, reset() runs and sends the
    // phone nothing.
    unlockTimer_.restartUnlockTimer(manager_.queue->engine.now() + SDUnlockSessionResponseTimeout +
                                    SDUnlockWristAndMotionDetectionTimeout);
    manager_.send(SDUnlockMessageType::sessionKeyExchangeResponse, response,
                  lastSend_.onFailure([this](const Error&) { reset(); }));
}

void UnlockResponder::handleSessionAuthToken(ByteView data) {
    using namespace SDUnlockResetReason;
    const auto message = manager_.parseOrEmpty<SDUnlockSessionAuthToken>(data);
    if (!unlockSessionID_) {  // phones know this reason for an idle watch
        paired_unlock_log.notice("Device went off wrist waiting for auth token");
        return giveUp(message.sessionID, leftWristWhileWaiting);
    }
    // Asked again, since lost mode may have been turned on after the key exchange.
    if (lostModeEnabled()) return giveUp(message.sessionID, lostMode);
    const bool inPosition = wrist_.inPosition();
    if (!inPosition || !waitingForAuthToken_ || !message.authToken.has()) {
        paired_unlock_log.notice("Resetting (position = %@, waiting on auth = %@, sesssion auth token = %@)",
                                 inPosition, waitingForAuthToken_, message);
        // Position is judged first, then whether a token was due, then whether it is there. A
        // device in position that was not waiting and gets a message without a token answers
        // unexpectedAuthToken.
        const auto reasonInPosition = waitingForAuthToken_ ? authTokenMissing : unexpectedAuthToken;
        return giveUp(message.sessionID, inPosition ? reasonInPosition : authTokenOutOfPosition);
    }

    // The monitor hears of the open bag in a later turn, so the lock report cannot pass the confirmation.
    const bool success = unlockAuthSession_.stepSessionWithData(message.authToken.value()).has_value();
    // A token that the session rejects is answered with success = false, not with a reset message.
    sendSessionUnlockConfirmation(success, message.sessionID);
    if (success) paired_unlock_log.notice("UNLOCK SUCCEEDED");
    reset();
}

// It ends the exchange, so its failure has nothing left to reset.
void UnlockResponder::sendSessionUnlockConfirmation(bool success, std::uint32_t sessionID) {
    SDUnlockSessionConfirmation confirmation;
    confirmation.sessionID = sessionID;
    confirmation.success = success;
    manager_.send(SDUnlockMessageType::sessionConfirmation, confirmation,
                  [](const Error& error) { paired_unlock_log.error("Failed to send confirmation: %@", error); });
}

// The ID comes from the message, as there may be no exchange here to take it from.
void UnlockResponder::giveUp(std::uint32_t sessionID, std::uint32_t resetReason) {
    manager_.sendResetMessage(sessionID, resetReason);
    reset();
}

// Makes the responder idle from any point of an exchange. A leftover unlockSessionID_ would have
// the next request with that ID ignored as already in progress.
void UnlockResponder::reset() {
    lastSend_.forget();
    unlockSessionID_.reset();
    waitingForAuthToken_ = false;
    unlockAuthSession_ = {};
    unlockTimer_.invalidateUnlockTimer();
}
