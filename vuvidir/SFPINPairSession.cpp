/*
 * Runs either end of a PIN pairing. The client end opens a session, sends one request with a fresh
 * Uuid and, once that is answered with status 0, starts the pair setup that prompts for the PIN.
 * The server end is handed a request by the service's owner, shows a PIN unless the peer has
 * proof, and waits for that session to be secured or ended. Both ends finish in complete(), which
 * counts only once and lets go of the session or the service through stopped().
 */
#include "vuvidir/SFPINPairSession.h"

#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"

void SFPINPairSession::activate() {
    // The server end has nothing to start: it waits for handleServerRequest().
    if (!sfService) activateClient();
}

void SFPINPairSession::activateClient() {
    session_.dispatchQueue = dispatchQueue;
    session_.peerDevice = peerDevice;
    session_.serviceIdentifier = SFServiceIdentifierPINPair;
    session_.promptForPINHandler = [this](std::uint32_t flags, int seconds) {
        tell(promptForPINHandler, flags, seconds);
    };
    session_.errorHandler = [this](const Error& error) { complete(error); };
    session_.activateWithCompletion([this](const Error& error) {
        if (error) complete(error);
    });
    SFRequestMessage request;
    request.headerFields[sessionKey] = dispatchQueue->program.device.random.uuid();
    session_.sendRequest(request, [this](const Result<SFResponseMessage>& response) {
        // A refusal ends the try like a lost session: a busy server's kSFStatusInUse becomes the
        // completion's error.
        if (!response || response->status != 0)
            return complete(response ? SFStatusError(response->status) : response.error());
        session_.pairSetup(SFSession::StayPaired::yes,
                           [this](const Error& error) { error ? complete(error) : completeIfPaired(session_.info()); });
    });
}

void SFPINPairSession::handleServerRequest(const SFRequestMessage& request) {
    if (invalidated() || completed_) return;
    SFResponseMessage response(request);
    // 0 means that no session is served. A further request is turned away without disturbing the
    // one that runs.
    if (servedSession_ != 0) {
        response.status = kSFStatusInUse;
        return sfService->sendResponse(response);
    }
    servedSession_ = request.sessionID;
    sfService->sessionSecuredHandler = guard([this](const SFSessionInfo& session) {
        if (session.sessionID == servedSession_) completeIfPaired(session);
    });
    sfService->sessionEndedHandler = guard([this](const SFSessionInfo& session, const Error& error) {
        if (session.sessionID == servedSession_) complete(error ? error : SFStatusError(kSFStatusEnded));
    });
    // Completing directly would tell the client before the response below has been sent.
    if (request.proof == SFProof::none)
        showPIN();
    else
        later([this, peer = request.peerDevice] { completeIfPaired({.peerDevice = peer}); });
    sfService->sendResponse(response);
}

void SFPINPairSession::showPIN() {
    // Leading zeros are kept, so 7 is shown as "0007".
    const std::string pin = formatText("%04d", dispatchQueue->program.device.random.below(10'000));
    sfService->setPINPolicy(SFPINPolicy{.pin = pin, .stayPaired = true});
    later([this, pin] {
        // If the try has completed meanwhile, nothing would hide the PIN again, so it is not
        // shown.
        showsPIN_ = !completed_;
        if (showsPIN_) tell(showPINHandler, 0, pin);
    });
}

void SFPINPairSession::completeIfPaired(const SFSessionInfo& session) {
    complete(session.peerDevice.paired ? Error() : SFStatusError(kSFStatusNotProven));
}

void SFPINPairSession::complete(const Error& error) {
    // Set before stopped(), which ends the served session only while this is false.
    if (std::exchange(completed_, true)) return;
    stopped();
    if (std::exchange(showsPIN_, false) && !tell(hidePINHandler)) return;
    tell(completionHandler, error.is(osStatusDomain, kSFStatusEnded) ? SFStatusError(kSFStatusPeerCancelled) : error);
}

// A session that has completed is the client's to end. One that is given up ends in order: an error would reach the
// service's owner, who would take it for that of the next.
void SFPINPairSession::stopped() {
    session_.invalidate();
    const std::uint64_t served = std::exchange(servedSession_, 0);
    if (served == 0 || dispatchQueue->program.ended()) return;
    // Cleared first, so that ending the session below cannot report back here.
    sfService->sessionSecuredHandler = nullptr;
    sfService->sessionEndedHandler = nullptr;
    sfService->setPINPolicy({});
    if (!completed_) sfService->endSession(served);
}
