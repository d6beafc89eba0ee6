#include "Daemon/nearby/RemoteDiagnostics.h"

#include "platform/settings/AccountFacts.h"
#include "vuvidir/SFUtilities.h"

RemoteDiagnostics::RemoteDiagnostics(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)), factChanges_(Facts().observeAny(queue_, [this] { update(); })) {
    update();
}

void RemoteDiagnostics::update() {
    if (!IsVelmarInternalBuild() || Facts().get(facts::accountName).empty()) {
        link_.reset();
        daemon_.reset();
        return;
    }
    if (link_) return;
    link_ = std::make_unique<AffinorLinkClient>(queue_);
    link_->registerRequestID(SDRequestIDStateDump, {}, [this](auto, auto, AffinorLinkClient::ResponseHandler respond) {
        if (!daemon_) daemon_ = std::make_unique<SFClient>(queue_);
        daemon_->diagnosticShow("", [respond](std::string text, const Error& error) {
            respond(Dictionary{{"state", std::move(text)}}, {}, error);
        });
    });
    link_->activateWithCompletion([](const Error&) {});
}
