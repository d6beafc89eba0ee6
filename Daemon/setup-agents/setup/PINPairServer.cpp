#include "Daemon/setup-agents/setup/PINPairServer.h"

#include "Daemon/setup-agents/setup/SetupLog.h"
#include "vuvidir/Errors.h"

void PINPairServer::ensureServerStarted() {
    if (pinPairService_) return;
    setupLog.info("PINPair start");
    pinPairService_ = std::make_shared<SFService>();
    pinPairService_->dispatchQueue = queue_;
    pinPairService_->identifier = SFServiceIdentifierPINPair;
    pinPairService_->errorHandler = [this](const Error& error) {
        if (pinPairSession_) setupLog.info("PINPair ending session on error: %@", error);
        endSession();
    };
    pinPairService_->invalidationHandler = [] { setupLog.info("PINPair invalidated"); };
    pinPairService_->requestMessageHandler = [this](const SFRequestMessage& request) { pinPairHandleRequest(request); };
    pinPairService_->activateWithCompletion([this](const Error& error) {
        if (!error) return setupLog.info("PINPair activated");
        setupLog.error("### PINPair activate failed: %{public}@", error);
        std::exchange(pinPairService_, nullptr)->invalidate();
    });
}

void PINPairServer::ensureServerStopped() {
    if (pinPairSession_) setupLog.info("PINPair session stop");
    endSession();
    if (!pinPairService_) return;
    setupLog.info("PINPair service stop");
    std::exchange(pinPairService_, nullptr)->invalidate();
}

void PINPairServer::pinPairHandleRequest(const SFRequestMessage& request) {
    setupLog.debug("Received request: %{public}@", request.identifier);
    const Uuid* identifier = request.headerFields.find<Uuid>(SFPINPairSession::sessionKey);
    if (!identifier) return setupLog.error("### PINPair request no UUID: %d", kSFStatusNotFound);
    if (pinPairSession_ && *identifier != pinPairUUID_) {
        setupLog.info("PINPair session %{public}@ ending for %{public}@", pinPairUUID_, *identifier);
        endSession();
    }
    if (!pinPairSession_) startSession(*identifier);
    pinPairSession_->handleServerRequest(request);
}

void PINPairServer::startSession(const Uuid& identifier) {
    setupLog.info("PINPair session create %{public}@", identifier);
    pinPairUUID_ = identifier;
    pinPairSession_.emplace();
    pinPairSession_->dispatchQueue = queue_;
    pinPairSession_->sfService = pinPairService_;
    pinPairSession_->completionHandler = [this](const Error& error) {
        setupLog.info("PINPair session %{public}@ completed %@", pinPairUUID_, error);
        endSession();
    };
    pinPairSession_->activate();
}

void PINPairServer::endSession() {
    if (pinPairSession_) pinPairSession_->invalidate();
    pinPairSession_.reset();
}

std::string PINPairServer::state() const {
    std::string text = pinPairService_ ? formatText("PINPair service: %@\n", pinPairService_->identifier) : "";
    return pinPairSession_ ? text + formatText("PINPair session: running, UUID %@\n", pinPairUUID_) : text;
}
