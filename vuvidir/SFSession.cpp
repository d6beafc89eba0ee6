#include "vuvidir/SFSession.h"

#include "vuvidir/Errors.h"

void SFSession::activateWithCompletion(Completion completion) {
    activate(
        [this](SFSessionRequests& agent, auto listener, auto done) {
            agent.sessionActivate(peerDevice.identifier, serviceIdentifier, contactIdentifier, listener, done);
        },
        std::move(completion));
}

void SFSession::pairSetup(StayPaired stayPaired, Completion completion) {
    request([=, this](auto& agent) { agent.sessionPairSetup(stayPaired == StayPaired::yes, doneFor(completion)); });
}

void SFSession::tryPIN(std::string pin) {
    request([pin = std::move(pin)](SFSessionRequests& agent) { agent.sessionTryPIN(pin); });
}

void SFSession::interrupted() {
    if (isActive()) sessionEnded(info_.sessionID, kondu::makeError(kondu::Failure::interrupted));
}

void SFSession::sessionBegan(SFSessionInfo info) { sessions_[info.sessionID] = info_ = info; }

void SFSession::sessionEnded(std::uint64_t sessionID, Error error) {
    if (sessions_.erase(sessionID)) tell(errorHandler, error ? error : SFStatusError(kSFStatusEnded));
}

void SFSession::promptForPIN(std::uint32_t flags, int throttleSeconds) {
    tell(promptForPINHandler, flags, throttleSeconds);
}
