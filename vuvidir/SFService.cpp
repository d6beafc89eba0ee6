#include "vuvidir/SFService.h"

void SFService::setAction(Dictionary fields) {
    settings_.action = std::move(fields);
    update();
}

void SFService::setPINPolicy(std::optional<SFPINPolicy> policy) {
    settings_.pinPolicy = std::move(policy);
    update();
}

void SFService::update() {
    if (!isActivationAsked()) return;
    request([this](SFSessionRequests& agent) {
        if (isActive()) agent.serviceUpdate(settings_, reportingFailure());
    });
}

// What an interruption has cut short is stated again anyway.
SFSessionRequests::Done SFService::reportingFailure() {
    return guard([this](const Error& error) {
        if (error && !kondu::isFailure(error, kondu::Failure::interrupted)) tell(errorHandler, error);
    });
}

void SFService::activateWithCompletion(Completion completion) {
    activate(
        [this](auto& agent, auto listener, auto done) { agent.serviceActivate(identifier, settings_, listener, done); },
        std::move(completion));
}

void SFService::interrupted() {
    if (!isActive()) return;
    request([this](auto& agent) { agent.serviceActivate(identifier, settings_, listener(), reportingFailure()); });
    if (std::exchange(showsPIN_, false) && !tell(hidePINHandler)) return;
    while (!sessions_.empty())
        if (!end(sessions_.begin()->first, kondu::makeError(kondu::Failure::interrupted))) return;
}

std::optional<SFSessionInfo> SFService::session(std::uint64_t sessionID) const {
    const auto found = sessions_.find(sessionID);
    return found == sessions_.end() ? std::nullopt : std::optional(found->second);
}

void SFService::endSession(std::uint64_t sessionID, std::int32_t status) {
    request([=](SFSessionRequests& agent) { agent.serviceEndSession(sessionID, status); });
}

void SFService::sessionBegan(SFSessionInfo info) {
    sessions_[info.sessionID] = info;
    tell(sessionStartedHandler, info);
}

void SFService::sessionSecured(SFSessionInfo info) {
    sessions_[info.sessionID] = info;
    tell(sessionSecuredHandler, info);
}

// False: a handler has invalidated or destroyed the service.
bool SFService::end(std::uint64_t sessionID, const Error& error) {
    const auto ended = sessions_.extract(sessionID);
    return !ended || (tell(sessionEndedHandler, ended.mapped(), error) && (!error || tell(errorHandler, error)));
}

void SFService::showPIN(std::string pin) {
    showsPIN_ = true;
    tell(showPINHandler, pin);
}

void SFService::hidePIN() {
    showsPIN_ = false;
    tell(hidePINHandler);
}
