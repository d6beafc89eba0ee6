#include "Daemon/setup-agents/setup/PINPairServer.h"

#include "Daemon/setup-agents/setup/SetupLog.h"
#include "vuvidir/Errors.h"

void PINPairServer::ensureStarted() {
    if (service_) return;
    setupLog.info("PINPair start");
    service_ = std::make_shared<SFService>();
    service_->dispatchQueue = queue_;
    service_->identifier = SFServiceIdentifierPINPair;
    service_->errorHandler = [this](const Error& error) {
        if (session_) setupLog.info("PINPair ending session on error: %@", error);
        endSession();
    };
    service_->invalidationHandler = [] { setupLog.info("PINPair invalidated"); };
    service_->requestMessageHandler = [this](const SFRequestMessage& request) { handleRequest(request); };
    service_->activateWithCompletion([this](const Error& error) {
        if (!error) return setupLog.info("PINPair activated");
        setupLog.error("### PINPair activate failed: %{public}@", error);
        std::exchange(service_, nullptr)->invalidate();
    });
}

void PINPairServer::ensureStopped() {
    if (session_) setupLog.info("PINPair session stop");
    endSession();
    if (!service_) return;
    setupLog.info("PINPair service stop");
    std::exchange(service_, nullptr)->invalidate();
}

void PINPairServer::handleRequest(const SFRequestMessage& request) {
    setupLog.debug("Received request: %{public}@", request.identifier);
    const Uuid* identifier = request.headerFields.find<Uuid>(SFPINPairSession::sessionKey);
    if (!identifier) return setupLog.error("### PINPair request no UUID: %d", kSFStatusNotFound);
    if (session_ && *identifier != sessionIdentifier_) {
        setupLog.info("PINPair session %{public}@ ending for %{public}@", sessionIdentifier_, *identifier);
        endSession();
    }
    if (!session_) startSession(*identifier);
    session_->handleServerRequest(request);
}

void PINPairServer::startSession(const Uuid& identifier) {
    setupLog.info("PINPair session create %{public}@", identifier);
    sessionIdentifier_ = identifier;
    session_.emplace();
    session_->dispatchQueue = queue_;
    session_->sfService = service_;
    session_->completionHandler = [this](const Error& error) {
        setupLog.info("PINPair session %{public}@ completed %@", sessionIdentifier_, error);
        endSession();
    };
    session_->activate();
}

void PINPairServer::endSession() {
    if (session_) session_->invalidate();
    session_.reset();
}

std::string PINPairServer::state() const {
    std::string text = service_ ? formatText("PINPair service: %@\n", service_->identifier) : "";
    return session_ ? text + formatText("PINPair session: running, UUID %@\n", sessionIdentifier_) : text;
}
